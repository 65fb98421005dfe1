import type { EvolutionCandidate } from '@halvek/shared/domain/evolution/candidate';
import { NO_GAIN } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAgentView } from '@halvek/shared/domain/evolution/views';
import { Hourglass, Pause, TrendingDown } from 'lucide-react';
import { Button } from '../../kit/index.ts';
import { selectVersion } from '../data/store.ts';
import { useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { formatScore } from '../vocabulary/format.ts';
import { isRollbackTarget, labelOf, parentOf, totalOf } from '../vocabulary/versions.ts';
import { BusyDot } from '../widgets/Badges.tsx';
import { CompareButton, RequestAnalysisButton, RollbackButton } from '../widgets/Buttons.tsx';
import { ScoreDeltaView } from '../widgets/Delta.tsx';

const BANNER = 'banner wrap rounded-8 py-2';
const TEXT = 'min-w-48 flex-1';

/** What calls for attention. */
export function AgentBanners({ view, pauseAfter }: { view: EvolutionAgentView; pauseAfter: number }) {
  const t = useText();
  const { relative } = useDates();
  const { summary, lineage, candidates, insights } = view;
  const regression = insights.find(({ kind }) => kind === 'regression');
  const parent = parentOf(view, lineage.activeVersionId);
  // The engine's own reason says less than our sentence, and only in English.
  const reason = lineage.pauseReason === NO_GAIN ? null : lineage.pauseReason;
  const pause = { count: pauseAfter, label: summary.activeVersion.label, when: relative(lineage.pausedUntil) };

  return (
    <div className="grid gap-2 empty:hidden">
      {summary.state === 'paused' && (
        <div className={BANNER}>
          <Pause className="icon" aria-hidden />
          <div className={TEXT}>
            <strong>{t('evolution.paused.title')}</strong>
            <p className="dim text-11">{reason ?? t('evolution.paused.sub', pause)}</p>
          </div>
          <RequestAnalysisButton agentId={summary.agentId} paused />
        </div>
      )}
      {candidates
        .filter(({ status }) => status === 'REVIEW')
        .map((candidate) => (
          <ReviewBanner key={candidate.id} view={view} candidate={candidate} />
        ))}
      {candidates
        .filter(({ status }) => status === 'TESTING' || status === 'BENCHMARKING')
        .map(({ id, versionId, status }) => (
          <div key={id} className={`${BANNER} ink bg-busy/10`}>
            <BusyDot />
            {t('evolution.running.title', { label: labelOf(view, versionId) })} · {t(`evolution.status.${status}`)}
          </div>
        ))}
      {regression && (
        <div className={`${BANNER} banner-error`}>
          <TrendingDown className="icon" aria-hidden />
          <p className={TEXT}>{regression.message}</p>
          {parent && (
            <CompareButton from={parent.id} to={lineage.activeVersionId} text={t('evolution.action.compare')} />
          )}
          {parent && isRollbackTarget(parent, lineage) && (
            <RollbackButton to={parent} text={t('evolution.action.rollback')} />
          )}
        </div>
      )}
    </div>
  );
}

function ReviewBanner({ view, candidate }: { view: EvolutionAgentView; candidate: EvolutionCandidate }) {
  const t = useText();
  const { versionId, parentVersionId } = candidate;
  const total = totalOf(view, versionId);
  return (
    <div className={`${BANNER} banner-warn`}>
      <Hourglass className="icon" aria-hidden />
      <p className={`${TEXT} row wrap`}>
        {t('evolution.review.title', { label: labelOf(view, versionId) })}
        {total !== null && (
          <span className="row text-muted">
            {t('evolution.review.fitness', { value: formatScore(total) })}
            <ScoreDeltaView before={totalOf(view, parentVersionId)} after={total} />
            {t('evolution.header.vs', { label: labelOf(view, parentVersionId) })}
          </span>
        )}
      </p>
      <Button variant="outline" onClick={() => selectVersion(versionId)}>
        {t('evolution.review.action')}
      </Button>
    </div>
  );
}
