import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { Settings } from '@halvek/shared/ipc/settings';
import { Section } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { ChoiceRow } from './fields.tsx';
import { isAdapterInstalled } from './maestro/maestroChoice.ts';
import { useKnownClis } from './knownClis.ts';
import { save } from '../store/settings.ts';

const ADAPTERS: readonly (readonly [AdapterId, string])[] = [
  ['claude', 'Claude'],
  ['codex', 'Codex'],
  ['gemini', 'Gemini'],
  ['grok', 'Grok'],
  ['cursor', 'Cursor'],
  ['shell', 'Shell'],
];

/** What new panes begin with. */
export function PaneDefaultsSection({ settings }: { settings: Settings }) {
  const t = useText();
  const clis = useKnownClis();
  return (
    <Section title={t('settings.defaults')}>
      <ChoiceRow
        label={t('settings.adapter')}
        options={[
          ...ADAPTERS.map(([value, label]) =>
            isAdapterInstalled(value, clis)
              ? { value, label }
              : { value, label, disabled: true, title: t('settings.cliUnavailableTooltip') },
          ),
          // The badge tells that these panes spend credits, not the quota of an account.
          {
            value: 'evu',
            label: `Evu Agent · ${t('settings.evuProvider.badge')}`,
            disabled: !isAdapterInstalled('evu', clis),
            title: t(isAdapterInstalled('evu', clis) ? 'settings.evuProvider.hint' : 'settings.evuProvider.absent'),
          },
        ]}
        value={settings.defaultAdapter}
        onChange={(defaultAdapter) => save({ defaultAdapter })}
      />
      <ChoiceRow
        label={t('settings.effort')}
        options={(['low', 'medium', 'high'] as const).map((value) => ({ value, label: value }))}
        value={settings.defaultEffort}
        onChange={(defaultEffort) => save({ defaultEffort })}
      />
      <ChoiceRow
        label={t('settings.engine')}
        hint={t('settings.engineHint')}
        options={[
          { value: 'real', label: t('settings.engineReal') },
          { value: 'mock', label: t('settings.engineMock') },
        ]}
        value={settings.defaultEngine}
        onChange={(defaultEngine) => save({ defaultEngine })}
      />
      <ChoiceRow
        label={t('settings.paneContextLimit')}
        hint={t('settings.paneContextLimitHint')}
        options={[
          { value: 60_000, label: '60k' },
          { value: 120_000, label: '120k' },
          { value: 200_000, label: '200k' },
          { value: null, label: t('settings.paneContextLimitOff') },
        ]}
        value={settings.paneContextLimit}
        onChange={(paneContextLimit) => save({ paneContextLimit })}
      />
    </Section>
  );
}
