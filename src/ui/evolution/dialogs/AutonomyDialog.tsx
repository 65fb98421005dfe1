import {
  applyEvolutionSettingsPatch,
  EvolutionAutonomy,
  type EvolutionSettings,
  type EvolutionSettingsPatch,
} from '@halvek/shared/domain/evolution/settings';
import { useState } from 'react';
import { Button, Dialog, Switch, useAction, useQuery } from '../../kit/index.ts';
import { bump, closeDialog } from '../data/store.ts';
import { useText } from '../texts.ts';
import { formatScore, NONE, SUB_SCORES } from '../vocabulary/format.ts';
import { MODE_ICON } from '../vocabulary/styles.ts';
import { Alert, LoadError } from '../widgets/Messages.tsx';
import { NumberInput } from './NumberInput.tsx';
import { settingsPatch } from './settingsPatch.ts';

const USUAL_COST_PCT = 10;

interface SectionProps {
  settings: EvolutionSettings;
  change: (patch: EvolutionSettingsPatch) => void;
}

export function AutonomyDialog() {
  const t = useText();
  const { data: loaded, error: loadError } = useQuery('settings', () => evu.evolution.settingsGet());
  const [edited, setEdited] = useState<EvolutionSettings | null>(null);
  const { busy, error, run } = useAction();
  const settings = edited ?? loaded;
  const goesAutonomous = settings?.autonomy === 'autonomous' && loaded?.autonomy !== 'autonomous';

  const save = async () => {
    const patch = loaded && edited ? settingsPatch(loaded, edited) : {};
    if (Object.keys(patch).length === 0) return closeDialog();
    if (!(await run(() => evu.evolution.settingsSet(patch)))) return;
    bump(null);
    closeDialog();
  };

  const body = () => {
    if (loadError) return <LoadError />;
    if (!settings) {
      return (
        <p className="row dim">
          <i className="spinner" aria-hidden />
          {t('evolution.settings.loading')}
        </p>
      );
    }
    const change: SectionProps['change'] = (patch) => setEdited(applyEvolutionSettingsPatch(settings, patch));
    const isAutonomous = settings.autonomy === 'autonomous';
    return (
      <div className="-m-4 grid max-h-[65vh] gap-5 overflow-auto p-4 text-12">
        <Toggle
          label={t('evolution.settings.enabled')}
          hint={t('evolution.settings.enabledHint')}
          checked={settings.enabled}
          onChange={(enabled) => change({ enabled })}
        />
        <div className={`grid gap-5 ${settings.enabled ? '' : 'opacity-50'}`} inert={!settings.enabled}>
          <Modes settings={settings} change={change} />
          <Toggle
            label={t('evolution.settings.autoPromote')}
            hint={t(isAutonomous ? 'evolution.settings.autoPromoteHint' : 'evolution.settings.autoPromoteIgnored')}
            checked={settings.autoPromote}
            disabled={!isAutonomous}
            onChange={(autoPromote) => change({ autoPromote })}
          />
          <Approvals settings={settings} change={change} />
          <Advanced settings={settings} change={change} />
          {goesAutonomous && <p className="warn">{t('evolution.settings.autonomousWarn')}</p>}
        </div>
        <Alert text={error} />
      </div>
    );
  };

  const footer = (
    <>
      <Button disabled={busy} onClick={closeDialog}>
        {t('evolution.cancel')}
      </Button>
      <Button variant="primary" disabled={busy || !settings} onClick={save}>
        {busy && <i className="spinner" aria-hidden />}
        {t(goesAutonomous ? 'evolution.settings.enableAutonomous' : 'evolution.settings.save')}
      </Button>
    </>
  );
  return (
    <Dialog title={t('evolution.settings.title')} width={560} busy={busy} onClose={closeDialog} footer={footer}>
      {body()}
    </Dialog>
  );
}

function Toggle({ hint, ...props }: Parameters<typeof Switch>[0] & { hint: string }) {
  return (
    <div className="row gap-4">
      <div className="grow">
        <p className="field-label">{props.label}</p>
        <p className="field-hint">{hint}</p>
      </div>
      <Switch {...props} />
    </div>
  );
}

function Modes({ settings, change }: SectionProps) {
  const t = useText();
  return (
    <fieldset className="grid gap-1.5">
      <legend className="field-label mb-2">{t('evolution.settings.question')}</legend>
      {EvolutionAutonomy.options.map((autonomy) => {
        const Icon = MODE_ICON[autonomy];
        const isChosen = autonomy === settings.autonomy;
        return (
          <label
            key={autonomy}
            className={`relative flex cursor-pointer gap-3 rounded-8 border px-3 py-2 outline-accent has-focus-visible:outline-2 ${isChosen ? 'border-accent bg-accent/5' : 'border-line hover:bg-hover'}`}
          >
            <input
              type="radio"
              name="autonomy"
              className="hidden-text"
              checked={isChosen}
              onChange={() => change({ autonomy })}
            />
            <Icon className={`icon mt-0.5 ${isChosen ? 'accent' : 'dim'}`} aria-hidden />
            <span className="grid">
              <span className={`font-medium ${isChosen ? 'ink' : ''}`}>
                {t(`evolution.mode.${autonomy}`)}{' '}
                {autonomy === 'suggest' && (
                  <span className="dim font-normal">{t('evolution.settings.recommended')}</span>
                )}
              </span>
              <span className="field-hint">{t(`evolution.settings.modeBody.${autonomy}`)}</span>
            </span>
          </label>
        );
      })}
    </fieldset>
  );
}

function Approvals({ settings: { requireApprovalFor: asked }, change }: SectionProps) {
  const t = useText();
  const [lastPct, setLastPct] = useState(asked.costIncreasePct ?? USUAL_COST_PCT);
  const setPct = (costIncreasePct: number | null) => {
    setLastPct(costIncreasePct ?? lastPct);
    change({ requireApprovalFor: { costIncreasePct } });
  };
  const checkbox = (
    name: 'security' | 'production' | 'permissions' | 'tools' | 'cost',
    checked: boolean,
    set: (on: boolean) => void,
  ) => (
    <label key={name} className="row cursor-pointer">
      <input type="checkbox" checked={checked} onChange={({ target }) => set(target.checked)} />
      {t(`evolution.settings.approval.${name}`)}
    </label>
  );
  const asksForCost = asked.costIncreasePct !== null;
  return (
    <fieldset className="grid grid-cols-2 gap-2">
      <legend className="field-label mb-2">{t('evolution.settings.alwaysAsk')}</legend>
      {(['security', 'production', 'permissions', 'tools'] as const).map((name) =>
        checkbox(name, asked[name], (on) => change({ requireApprovalFor: { [name]: on } })),
      )}
      <div className="row col-span-2">
        {checkbox('cost', asksForCost, (on) => setPct(on ? lastPct : null))}
        <NumberInput
          label={t('evolution.settings.approval.cost')}
          min={0}
          max={1000}
          disabled={!asksForCost}
          value={lastPct}
          onChange={setPct}
        />
        %
      </div>
    </fieldset>
  );
}

function Advanced({ settings, change }: SectionProps) {
  const t = useText();
  const { scoreWeights: weights } = settings;
  const sum = SUB_SCORES.reduce((total, key) => total + weights[key], 0);
  const whole = (key: 'minExecutions' | 'pauseAfterFailedAttempts' | 'pauseDays', max: number, label: string) => (
    <NumberInput
      label={label}
      min={1}
      max={max}
      value={settings[key]}
      onChange={(value) => change({ [key]: Math.round(value) })}
    />
  );
  return (
    <details>
      <summary tabIndex={0} className="field-label">
        {t('evolution.settings.advanced')}
      </summary>
      <div className="mt-3 grid gap-3">
        <div className="row">
          {t('evolution.settings.minExecutions')}
          {whole('minExecutions', 1000, t('evolution.settings.minExecutions'))}
        </div>
        <div className="row wrap">
          <span>{t('evolution.settings.pauseA')}</span>
          {whole('pauseAfterFailedAttempts', 50, t('evolution.settings.pauseAttempts'))}
          <span>{t('evolution.settings.pauseB')}</span>
          {whole('pauseDays', 365, t('evolution.settings.pauseDays'))}
          <span>{t('evolution.settings.pauseC')}</span>
        </div>
        <fieldset className="grid gap-1.5">
          <legend className="field-label mb-2">{t('evolution.settings.weights')}</legend>
          {SUB_SCORES.map((key) => (
            <div key={key} className="row">
              <span className="w-28">{t(`evolution.sub.${key}`)}</span>
              <NumberInput
                label={t(`evolution.sub.${key}`)}
                min={0}
                max={1}
                step={0.05}
                value={weights[key]}
                onChange={(weight) => change({ scoreWeights: { [key]: weight } })}
              />
              <span className="num dim w-10 text-right">
                {sum > 0 ? `${formatScore((weights[key] / sum) * 100)}%` : NONE}
              </span>
            </div>
          ))}
          <p className="field-hint">{t('evolution.settings.weightsNote')}</p>
        </fieldset>
      </div>
    </details>
  );
}
