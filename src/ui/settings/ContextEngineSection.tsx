import type { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import { Section, Toggle } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { ChoiceRow } from './fields.tsx';
import { createSequence, save } from '../store/settings.ts';

const inSequence = createSequence();

/** The record is stored as a whole: what this page doesn't show goes back unchanged. */
const change = (fields: Partial<ContextEngineSettings>) =>
  inSequence(() => save({ contextEngine: { ...useApp.getState().settings!.contextEngine, ...fields } }));

export function ContextEngineSection({ engine }: { engine: ContextEngineSettings }) {
  const t = useText();
  return (
    <Section title={t('settings.contextEngine')} hint={t('settings.contextEngineHint')}>
      <Toggle
        label={t('settings.contextEngineEnabled')}
        hint={t('settings.contextEngineEnabledHint')}
        checked={engine.enabled}
        onChange={(enabled) => change({ enabled })}
      />
      <ChoiceRow
        label={t('settings.contextEngineMaestroLimit')}
        options={[
          ...[80_000, 120_000, 160_000, 240_000].map((value) => ({ value, label: `${value / 1000}k` })),
          { value: null, label: t('settings.contextEngineMaestroLimitOff') },
        ]}
        value={engine.maestroContextLimit}
        onChange={(maestroContextLimit) => change({ maestroContextLimit })}
      />
      <ChoiceRow
        label={t('settings.contextEngineBriefingBudget')}
        options={[
          { value: 800, label: '800' },
          { value: 1500, label: '1.5k' },
          { value: 2500, label: '2.5k' },
        ]}
        value={engine.briefingBudgetTokens}
        onChange={(briefingBudgetTokens) => change({ briefingBudgetTokens })}
      />
      <Toggle
        label={t('settings.contextEngineCheckpointNudge')}
        hint={t('settings.contextEngineCheckpointNudgeHint')}
        checked={engine.checkpointNudge === true}
        onChange={(checkpointNudge) => change({ checkpointNudge })}
      />
      <p className="field-hint">{t('settings.contextEngineTakesEffect')}</p>
    </Section>
  );
}
