import { isOpen } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAgentView } from '@halvek/shared/domain/evolution/views';
import { ArrowRight, X } from 'lucide-react';
import { Button, IconButton, Skeleton } from '../../kit/index.ts';
import { DiffSummary } from '../compare/Diff.tsx';
import { openDetail } from '../data/store.ts';
import { useAgentQuery, useComparison } from '../data/agentQueries.ts';
import { useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { formatScore } from '../vocabulary/format.ts';
import {
  candidateOfVersion,
  fitnessOf,
  isRollbackTarget,
  parentOf,
  standingOf,
  versionOf,
} from '../vocabulary/versions.ts';
import { VersionStatusBadge } from '../widgets/Badges.tsx';
import { CompareButton, RollbackButton } from '../widgets/Buttons.tsx';
import { ScoreDeltaView } from '../widgets/Delta.tsx';
import { FitnessBar } from '../widgets/FitnessBar.tsx';
import { ButtonIcon, LoadError } from '../widgets/Messages.tsx';
import { SubScoreStack } from '../widgets/SubScores.tsx';
import { CandidateActions } from './CandidateActions.tsx';
import { PanelSection } from './PanelSection.tsx';
import { Runs } from './Runs.tsx';

interface VersionPanelProps {
  view: EvolutionAgentView;
  versionId: string;
  onClose?: (() => void) | undefined;
}

export function VersionPanel({ view, versionId, onClose }: VersionPanelProps) {
  const t = useText();
  const { day } = useDates();
  const { data, loading } = useAgentQuery(`version:${versionId}`, () => evu.evolution.version({ versionId }));
  const parent = parentOf(view, versionId);
  const comparison = useComparison(parent?.id, versionId);
  const version = versionOf(view, versionId);
  if (!version) return <p className="empty">{t('evolution.notice.notFound')}</p>;

  const candidate = candidateOfVersion(view, versionId);
  const standing = standingOf(view, version);
  const own = fitnessOf(view, versionId);
  const total = own?.fitness.total ?? null;
  const before = fitnessOf(view, parent?.id)?.fitness;
  const target = standing.active ? parent : version;
  const origin = parent ? t('evolution.version.from', { label: parent.label }) : t('evolution.origin.root');

  return (
    <>
      <header className="panel-head h-12">
        <h2 className="font-mono">{version.label}</h2>
        <VersionStatusBadge {...standing} />
        {onClose && (
          <IconButton label={t('common.close')} className="ml-auto" onClick={onClose}>
            <X className="icon" />
          </IconButton>
        )}
      </header>
      <div className="panel-body relative grid grid-cols-1 content-start gap-5 pt-0">
        <p className="dim text-11">
          {[origin, day(version.createdAt), t(`evolution.origin.${version.origin}`)].join(' · ')}
        </p>
        <PanelSection title={t('evolution.version.fitness')} aside={own && `n=${own.metrics.sampleSize}`}>
          <div className="grid grid-cols-[1fr_28px_52px] items-center gap-2">
            <FitnessBar value={total} prev={before?.total} size="md" />
            <span className="num ink text-right">{formatScore(total)}</span>
            {parent && <ScoreDeltaView before={before?.total} after={total} />}
          </div>
          <SubScoreStack scores={own?.fitness} prev={before} />
          {total === null && <p className="dim text-11">{t('evolution.fitness.notEnough')}</p>}
        </PanelSection>
        {parent && <Changes {...comparison} />}
        <Runs versionId={versionId} data={data} loading={loading} />
        {/* Not before all above them is there: they would move away under the pointer. */}
        {!loading && !comparison.loading && (
          <div className="row wrap">
            {candidate && (
              <Button variant="outline" onClick={() => openDetail(candidate.id)}>
                {t('evolution.version.openEvolution')}
                <ButtonIcon Icon={ArrowRight} />
              </Button>
            )}
            {parent && (
              <CompareButton
                from={parent.id}
                to={versionId}
                text={t('evolution.version.compareWith', { label: parent.label })}
              />
            )}
          </div>
        )}
      </div>
      <footer className="panel-foot relative grid gap-2 empty:hidden">
        {candidate && isOpen(candidate) && (
          <CandidateActions key={candidate.id} candidate={candidate} label={version.label} />
        )}
        {target && isRollbackTarget(target, view.lineage) && (
          <RollbackButton
            to={target}
            text={
              standing.active
                ? t('evolution.action.rollbackTo', { label: target.label })
                : t('evolution.action.restore')
            }
          />
        )}
      </footer>
    </>
  );
}

function Changes({ data, error }: Pick<ReturnType<typeof useComparison>, 'data' | 'error'>) {
  const t = useText();
  const body = () => {
    if (!data) return error ? <LoadError /> : <Skeleton className="h-10" />;
    return data.diff.length > 0 ? <DiffSummary diff={data.diff} /> : <p className="dim">{t('evolution.diff.none')}</p>;
  };
  return (
    <PanelSection
      title={t('evolution.version.whatChanged')}
      aside={data && t('evolution.version.fields', { count: data.diff.length })}
    >
      {body()}
    </PanelSection>
  );
}
