import { Choice } from '../kit/index.ts';
import { useText } from '../texts.ts';
import type { Brief } from './briefs.ts';
import { Group } from './Group.tsx';
import { CAPS, E2E_OPTIONS, EFFORT_OPTIONS, MODES } from './missionChoices.ts';

interface MissionOptionsProps {
  brief: Brief;
  /** Somebody in the squad can try it. */
  hasQa: boolean;
  onChange: (change: Partial<Brief>) => void;
}

/** What holds for the whole mission: its mode and cap, whether it is tried in a browser to watch, and its agents' effort. */
export function MissionOptions({ brief: { mode, cap, e2e, effort }, hasQa, onChange }: MissionOptionsProps) {
  const t = useText();
  return (
    <div className="columns">
      <Group label={t('squads.mode')} hint={t(`squads.modeHint.${mode}`)}>
        <Choice
          label={t('squads.mode')}
          options={MODES.map((value) => ({ value, label: t(`missions.mode.${value}`) }))}
          value={mode}
          onChange={(value) => onChange({ mode: value })}
        />
      </Group>
      <Group label={t('squads.budget')} hint={t('squads.budgetHint')}>
        <Choice
          label={t('squads.budget')}
          options={CAPS.map((usd) => ({
            value: String(usd),
            label: usd === null ? t('squads.noBudget') : `$${usd}`,
          }))}
          value={String(cap)}
          onChange={(value) => onChange({ cap: CAPS.find((usd) => String(usd) === value) ?? null })}
        />
      </Group>
      <Group label={t('squads.e2e')} hint={hasQa ? t('squads.e2eHint') : t('squads.e2eNeedsReviewer')}>
        <Choice
          label={t('squads.e2e')}
          options={E2E_OPTIONS.map((on) => ({
            value: String(on),
            label: on ? t('squads.e2eOn') : t('squads.e2eOff'),
            disabled: !hasQa,
          }))}
          value={hasQa ? String(e2e) : null}
          onChange={(value) => onChange({ e2e: value === 'true' })}
        />
      </Group>
      <Group label={t('squads.effort')} hint={t('squads.effortHint')}>
        <Choice
          label={t('squads.effort')}
          options={EFFORT_OPTIONS.map((level) => ({
            value: String(level),
            label: level ?? t('squads.effortInherit'),
          }))}
          value={String(effort)}
          onChange={(value) => onChange({ effort: EFFORT_OPTIONS.find((level) => level === value) ?? null })}
        />
      </Group>
    </div>
  );
}
