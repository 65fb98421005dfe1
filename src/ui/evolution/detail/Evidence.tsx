import type { AgentExecution, ExecutionFeedback } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionDetailView } from '@halvek/shared/domain/evolution/views';
import { CircleCheck, CircleDashed, CircleX, ThumbsDown, ThumbsUp } from 'lucide-react';
import { useState } from 'react';
import { Badge, FIELD_COMPACT, IconButton, RequestButton, Skeleton } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { showMission } from '../../store/missions.ts';
import { textOr } from '../../texts.ts';
import { runAction } from '../data/actions.ts';
import { useAgentQuery } from '../data/agentQueries.ts';
import { useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { References } from '../widgets/Messages.tsx';

const SHOWN_AT_FIRST = 10;

const FILTERS = {
  All: () => true,
  Failures: (run?: AgentExecution) => run?.outcome === 'failure' || run?.outcome === 'partial',
  Successes: (run?: AgentExecution) => run?.outcome === 'success',
};
type Filter = keyof typeof FILTERS;

/** The runs that a hypothesis cites, as far as they are among the agent's last 200. */
export function Evidence({ detail: { candidate, hypothesis } }: { detail: EvolutionDetailView }) {
  const t = useText();
  const [filter, setFilter] = useState<Filter>('All');
  const [limit, setLimit] = useState(SHOWN_AT_FIRST);
  const cited = hypothesis.evidence.filter(({ kind }) => kind === 'execution');
  const { data, loading } = useAgentQuery(cited.length > 0 ? `evidence:${candidate.id}` : null, () =>
    evu.evolution.executions({ agentId: candidate.agentId, limit: 200 }),
  );
  const byId = new Map(data?.executions.map((run) => [run.id, run]));
  const found = cited.flatMap(({ id }) => byId.get(id) ?? []);
  const passing = loading ? [] : cited.filter(({ id }) => FILTERS[filter](byId.get(id)));
  const sum = (key: 'qaFailed' | 'rework') => found.reduce((total, run) => total + run[key], 0);
  const failures = found.filter(({ outcome }) => outcome === 'failure').length;

  return (
    <>
      <div className="row wrap justify-between">
        <p>
          {t('evolution.detail.evidenceSummary', {
            runs: cited.length,
            failures,
            qa: sum('qaFailed'),
            rework: sum('rework'),
          })}
        </p>
        <select
          className={`${FIELD_COMPACT} py-1 text-11`}
          aria-label={t('evolution.detail.filter')}
          value={filter}
          onChange={({ target }) => setFilter(target.value as Filter)}
        >
          {(Object.keys(FILTERS) as Filter[]).map((one) => (
            <option key={one} value={one}>
              {t(`evolution.detail.filter${one}`)}
            </option>
          ))}
        </select>
      </div>
      {hypothesis.evidence.length === 0 && <p className="dim">{t('evolution.detail.noEvidence')}</p>}
      {loading && <Skeleton className="h-24" />}
      <ul className="evo-card divide-y divide-line text-12 empty:hidden">
        {passing.slice(0, limit).map(({ id, note }) => (
          <li key={id} className="row h-8 pr-1 pl-3">
            {byId.has(id) ? (
              <EvidenceRow run={byId.get(id)!} />
            ) : (
              <span className="row dim">
                <CircleDashed className="icon icon-12" aria-hidden />
                {textOr(t, `evolution.failure.${note}`, note ?? t('evolution.detail.evidenceGone'))}
              </span>
            )}
          </li>
        ))}
      </ul>
      {passing.length > limit && (
        <button type="button" className="evo-link justify-self-start" onClick={() => setLimit(Infinity)}>
          {t('evolution.detail.showAll', { count: passing.length })}
        </button>
      )}
      <References references={hypothesis.evidence.filter(({ kind }) => kind !== 'execution')} />
    </>
  );
}

function EvidenceRow({ run }: { run: AgentExecution }) {
  const t = useText();
  const { day } = useDates();
  const { id: executionId, outcome, missionId, cardId, failureCategory } = run;
  const missionName = useApp(({ missions }) => missions.find(({ id }) => id === missionId)?.name);
  const [rating, setRating] = useState(run.feedback?.rating);
  const [Icon, look] =
    outcome === 'success'
      ? [CircleCheck, 'accent']
      : outcome === 'failure'
        ? [CircleX, 'error']
        : [CircleDashed, 'warn'];

  const rate = async (next: ExecutionFeedback['rating']) => {
    const { ok } = await runAction('feedback', () => evu.evolution.feedback({ executionId, rating: next }));
    if (ok) setRating(next);
  };

  return (
    <>
      <Icon className={`icon icon-12 ${look}`} role="img" aria-label={t(`evolution.outcome.${outcome ?? 'open'}`)} />
      <span className="cut grow" title={missionName}>
        <span className="ink">{missionName ?? missionId}</span>
        {missionId && cardId && ' · '}
        <span className="mono">{cardId?.slice(0, 8)}</span>
      </span>
      {failureCategory && <Badge>{t(`evolution.failure.${failureCategory}`)}</Badge>}
      <span className="dim text-11 whitespace-nowrap">{day(run.startedAt)}</span>
      {missionId && missionName !== undefined && (
        <RequestButton size="xs" request={() => showMission(missionId)}>
          {t('evolution.detail.open')} ›
        </RequestButton>
      )}
      <span className="flex">
        <IconButton label={t('evolution.detail.thumbUp')} aria-pressed={rating === 'up'} onClick={() => rate('up')}>
          <ThumbsUp className="icon icon-12" />
        </IconButton>
        <IconButton
          label={t('evolution.detail.thumbDown')}
          className="aria-pressed:bg-error/10 aria-pressed:text-error"
          aria-pressed={rating === 'down'}
          onClick={() => rate('down')}
        >
          <ThumbsDown className="icon icon-12" />
        </IconButton>
      </span>
    </>
  );
}
