import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAgentView, VersionFitness } from '@halvek/shared/domain/evolution/views';
import { ArrowLeftRight } from 'lucide-react';
import { BackButton, FIELD_COMPACT, IconButton, Skeleton } from '../../kit/index.ts';
import { back, openCompare, useEvolution } from '../data/store.ts';
import { useComparison } from '../data/agentQueries.ts';
import { useText } from '../texts.ts';
import { formatScore } from '../vocabulary/format.ts';
import { lineageIds, standingOf } from '../vocabulary/versions.ts';
import { VersionStatusBadge } from '../widgets/Badges.tsx';
import { ScoreDeltaView } from '../widgets/Delta.tsx';
import { FitnessBar } from '../widgets/FitnessBar.tsx';
import { LoadError } from '../widgets/Messages.tsx';
import { SCORE_LINE, SubScoreStack } from '../widgets/SubScores.tsx';
import { ComparedMetrics } from './BeforeAfter.tsx';
import { DiffBlock } from './Diff.tsx';

export function CompareView({ view }: { view: EvolutionAgentView }) {
  const t = useText();
  const { baselineVersionId, activeVersionId } = view.lineage;
  const [from, to] = useEvolution(({ compare }) => compare) ?? [baselineVersionId, activeVersionId];
  const { data, error } = useComparison(from, to);

  const body = () => {
    if (from === to) return <p className="empty">{t('evolution.compare.same')}</p>;
    if (error) return <LoadError />;
    if (!data) return <Skeleton className="h-60" />;
    return (
      <>
        <div className="grid gap-4 @4xl:grid-cols-2">
          <Side view={view} version={data.from} own={data.fromFitness} />
          <Side view={view} version={data.to} own={data.toFitness} prev={data.fromFitness} />
        </div>
        <ComparedMetrics comparison={data} title={t('evolution.compare.metrics')} />
        <DiffBlock diff={data.diff} />
      </>
    );
  };

  return (
    <div className="page relative min-w-0">
      <div className="mx-auto grid max-w-268 grid-cols-1 gap-4 px-6 pt-4 pb-6">
        <header className="row justify-between">
          <BackButton label={t('evolution.compare.back', { name: view.summary.name })} onClick={back} />
          <h2 className="text-18">{t('evolution.compare.title')}</h2>
        </header>
        <div className="row wrap">
          <Picker view={view} label={t('evolution.compare.from')} value={from} onChange={(id) => openCompare(id, to)} />
          <IconButton label={t('evolution.compare.swap')} onClick={() => openCompare(to, from)}>
            <ArrowLeftRight className="icon" />
          </IconButton>
          <Picker view={view} label={t('evolution.compare.to')} value={to} onChange={(id) => openCompare(from, id)} />
          {data && (
            <span className="dim ml-auto text-11">
              {t('evolution.compare.n', {
                from: data.fromFitness.metrics.sampleSize,
                to: data.toFitness.metrics.sampleSize,
              })}
            </span>
          )}
        </div>
        {body()}
      </div>
    </div>
  );
}

interface PickerProps {
  view: EvolutionAgentView;
  label: string;
  value: string;
  onChange: (versionId: string) => void;
}

function Picker({ view: { versions, lineage }, label, value, onChange }: PickerProps) {
  const t = useText();
  const own = lineageIds(versions, lineage.activeVersionId);
  const groups = Object.groupBy(versions, ({ id }) => (own.has(id) ? 'lineage' : 'other'));
  return (
    <select
      className={`${FIELD_COMPACT} text-12`}
      aria-label={label}
      value={value}
      onChange={({ target }) => onChange(target.value)}
    >
      {(['lineage', 'other'] as const).map(
        (group) =>
          groups[group] && (
            <optgroup key={group} label={t(`evolution.compare.${group}`)}>
              {groups[group].map((version) => (
                <option key={version.id} value={version.id}>
                  {version.label} · {t(`evolution.status.${version.status}`)}
                </option>
              ))}
            </optgroup>
          ),
      )}
    </select>
  );
}

interface SideProps {
  view: EvolutionAgentView;
  version: AgentVersion;
  own: VersionFitness;
  prev?: VersionFitness;
}

function Side({ view, version, own: { fitness, metrics }, prev }: SideProps) {
  const t = useText();
  return (
    <section className="evo-card grid gap-3 p-3">
      <header className="row">
        <h2 className="font-mono">{version.label}</h2>
        <VersionStatusBadge {...standingOf(view, version)} />
        <span className="num dim ml-auto">n={metrics.sampleSize}</span>
      </header>
      <div className={SCORE_LINE}>
        <strong>{t('evolution.table.fitness')}</strong>
        <FitnessBar value={fitness.total} prev={prev?.fitness.total} size="md" />
        <span className="num ink text-right">{formatScore(fitness.total)}</span>
        {prev && <ScoreDeltaView before={prev.fitness.total} after={fitness.total} />}
      </div>
      <SubScoreStack scores={fitness} prev={prev?.fitness} />
    </section>
  );
}
