import type { EvolutionAgentView, EvolutionOverview } from '@halvek/shared/domain/evolution/views';
import { Tabs } from '../../kit/index.ts';
import { setTab, useEvolution } from '../data/store.ts';
import { useText } from '../texts.ts';
import { formatScore } from '../vocabulary/format.ts';
import { fitnessOf, isRollbackTarget, parentOf } from '../vocabulary/versions.ts';
import { AgentBadge } from '../widgets/Badges.tsx';
import { CompareButton, RequestAnalysisButton, RollbackButton } from '../widgets/Buttons.tsx';
import { ScoreDeltaView } from '../widgets/Delta.tsx';
import { FitnessBar } from '../widgets/FitnessBar.tsx';
import { SubScoreRow } from '../widgets/SubScores.tsx';
import { AgentPicker } from './AgentPicker.tsx';

interface AgentHeaderProps {
  view: EvolutionAgentView;
  overview: EvolutionOverview;
  narrow: boolean;
}

export function AgentHeader({ view, overview, narrow }: AgentHeaderProps) {
  const t = useText();
  const tab = useEvolution((state) => state.tab);
  const { summary, lineage } = view;
  const { fitness, agentId, activeVersion } = summary;
  const parent = parentOf(view, activeVersion.id);
  const before = fitnessOf(view, parent?.id)?.fitness;
  const sampleSize = fitnessOf(view, activeVersion.id)?.metrics.sampleSize ?? 0;
  const mode = t(overview.enabled ? `evolution.mode.${overview.autonomy}Mode` : 'evolution.mode.off');

  return (
    <header className="grid grid-cols-1 gap-3 border-b border-line px-6 pt-4 pb-2">
      <div className="row wrap">
        {narrow ? <AgentPicker agents={overview.agents} value={agentId} /> : <AgentBadge agent={summary} />}
        <h2 className="cut text-18">{summary.name}</h2>
        <span className="dim ml-auto text-11">
          {t('evolution.header.activeLine', { label: activeVersion.label })} · {mode}
        </span>
      </div>
      <div className="row gap-3">
        <FitnessBar value={fitness.total} prev={before?.total} size="md" className="max-w-112" />
        <span className="dim whitespace-nowrap">
          <span className="num ink text-18">{formatScore(fitness.total)}</span> / 100
        </span>
        {parent && (
          <>
            <ScoreDeltaView before={before?.total} after={fitness.total} />
            <span className="dim text-11 whitespace-nowrap">
              {t('evolution.header.vs', { label: parent.label })} · n={sampleSize}
            </span>
          </>
        )}
      </div>
      {fitness.total === null && (
        <p className="dim text-11">{t('evolution.fitness.notEnoughCount', { count: summary.executionCount })}</p>
      )}
      <SubScoreRow scores={fitness} prev={before} />
      <div className="row wrap items-start justify-between">
        <Tabs
          label={summary.name}
          className="-ml-2.5"
          value={tab}
          onChange={setTab}
          options={(['lineage', 'timeline'] as const).map((value) => ({ value, label: t(`evolution.tab.${value}`) }))}
        />
        <div className="row wrap items-start">
          {parent && <CompareButton from={parent.id} to={activeVersion.id} text={t('evolution.action.compare')} />}
          <RequestAnalysisButton agentId={agentId} paused={summary.state === 'paused'} />
          {parent && isRollbackTarget(parent, lineage) && (
            <RollbackButton to={parent} text={t('evolution.action.rollback')} />
          )}
        </div>
      </div>
    </header>
  );
}
