import type { Settings } from '@halvek/shared/ipc/settings';
import { Section, Toggle } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { ChoiceRow } from '../fields.tsx';
import { save } from '../../store/settings.ts';

const MAESTRO_VOICE_OPTIONS = [
  'alloy',
  'ash',
  'ballad',
  'coral',
  'echo',
  'fable',
  'nova',
  'onyx',
  'sage',
  'shimmer',
  'verse',
  'marin',
  'cedar',
];
const HALVEK_REALTIME_MODEL_OPTIONS = ['gpt-realtime-2.1', 'gpt-realtime-2.1-mini'];

/** Whether and how the maestro speaks, and how the assistant does. */
export function MaestroVoiceSection({ settings }: { settings: Settings }) {
  const t = useText();
  return (
    <Section title={t('settings.maestroVoice')} hint={t('settings.maestroVoiceHint')}>
      <Toggle
        label={t('settings.maestroVoiceEnabled')}
        checked={settings.maestroVoiceEnabled}
        onChange={(maestroVoiceEnabled) => save({ maestroVoiceEnabled })}
      />
      <ChoiceRow
        label={t('settings.maestroVoiceName')}
        options={MAESTRO_VOICE_OPTIONS.map((value) => ({ value, label: <span className="capitalize">{value}</span> }))}
        value={settings.maestroVoiceName}
        onChange={(maestroVoiceName) => save({ maestroVoiceName })}
      />
      <ChoiceRow
        label={t('settings.halvekVoiceMode')}
        hint={t('settings.halvekVoiceModeHint')}
        options={[
          { value: 'classic', label: t('settings.halvekVoiceModeClassic') },
          { value: 'realtime', label: t('settings.halvekVoiceModeRealtime') },
        ]}
        value={settings.halvekVoiceMode}
        onChange={(halvekVoiceMode) => save({ halvekVoiceMode })}
      />
      <ChoiceRow
        label={t('settings.halvekRealtimeModel')}
        hint={t('settings.halvekRealtimeModelHint')}
        options={HALVEK_REALTIME_MODEL_OPTIONS.map((value) => ({ value, label: value }))}
        value={settings.halvekRealtimeModel}
        onChange={(halvekRealtimeModel) => save({ halvekRealtimeModel })}
      />
    </Section>
  );
}
