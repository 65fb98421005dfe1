import type { Mission, MissionUsageWindow } from '@halvek/shared/domain/mission';
import { useText } from '../../texts.ts';

/** What the mission took of the person's Claude subscription. */
export function MissionUsageSection({ mission }: { mission: Mission }) {
  const t = useText();
  const find = (wanted: MissionUsageWindow['kind']) =>
    mission.missionUsage.find(({ adapter, kind }) => adapter === 'claude' && kind === wanted);
  const session = find('session');
  const weekly = find('weekly');
  if (!session && !weekly) return null;
  return (
    <section className="section">
      <h3 className="label">{t('missions.usage.title')}</h3>
      <div className="grid gap-1.5">
        {session && <MissionUsageRow label={t('missions.usage.session')} usage={session} />}
        {weekly && <MissionUsageRow label={t('missions.usage.weekly')} usage={weekly} />}
      </div>
      <p className="field-hint mt-2">{t('missions.usage.hint')}</p>
    </section>
  );
}

function MissionUsageRow({ label, usage }: { label: string; usage: MissionUsageWindow }) {
  const t = useText();
  const { consumedPct, resets } = usage;
  return (
    <div>
      {label}
      <p className="dim">
        {t('missions.usage.consumed', { pct: consumedPct.toFixed(1) })}
        {resets > 0 && ` (${t('missions.usage.resets', { count: resets })})`}
      </p>
    </div>
  );
}
