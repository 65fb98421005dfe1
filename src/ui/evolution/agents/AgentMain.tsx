import { EVOLUTION_ERROR_CODES, type EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { EvolutionAgentView, EvolutionOverview } from '@halvek/shared/domain/evolution/views';
import { useEffect, useMemo } from 'react';
import { Skeleton } from '../../kit/index.ts';
import { ComparedMetrics } from '../compare/BeforeAfter.tsx';
import { CompareView } from '../compare/CompareView.tsx';
import { Insights } from '../compare/Insights.tsx';
import { leaveVanishedAgent } from '../data/actions.ts';
import { openDetail, selectVersion, useEvolution } from '../data/store.ts';
import { useAgentQuery, useComparison } from '../data/agentQueries.ts';
import { EvolutionDetail } from '../detail/EvolutionDetail.tsx';
import { EvolutionGraph } from '../graph/EvolutionGraph.tsx';
import { rollbackArcs } from '../graph/layout.ts';
import { EvolutionTimeline } from '../timeline/EvolutionTimeline.tsx';
import { VersionPanel } from '../version/VersionPanel.tsx';
import { candidateOfVersion, parentOf, versionOf } from '../vocabulary/versions.ts';
import { LoadError } from '../widgets/Messages.tsx';
import { W_4XL, W_6XL, W_LIST, W_TWO_COLUMNS } from '../widths.ts';
import { AgentBanners } from './AgentBanners.tsx';
import { AgentHeader } from './AgentHeader.tsx';
import { NotEvolvedYet } from './Empty.tsx';

interface AgentMainProps {
  agentId: string;
  overview: EvolutionOverview;
  settings: EvolutionSettings | null;
  width: number;
}

const panelWidthAt = (width: number) => (width >= W_6XL ? 340 : width >= W_4XL ? 300 : 0);

export function AgentMain({ agentId, overview, settings, width }: AgentMainProps) {
  const { view: page, tab, versionId, candidateId } = useEvolution();
  const { data: view, error, reload } = useAgentQuery(`agent:${agentId}`, () => evu.evolution.agent({ agentId }));
  useEffect(() => {
    if (error?.code === EVOLUTION_ERROR_CODES.NOT_FOUND) leaveVanishedAgent();
  }, [error]);

  if (!view && error) return <LoadError retry={reload} />;
  if (!view) {
    return (
      <div className="grid flex-1 content-start gap-4 p-6">
        <Skeleton className="h-28" />
        <Skeleton className="h-60" />
      </div>
    );
  }
  const minExecutions = settings?.minExecutions;
  if (page === 'compare') return <CompareView view={view} />;
  if (page === 'detail' && candidateId) {
    return <EvolutionDetail key={candidateId} view={view} candidateId={candidateId} minExecutions={minExecutions} />;
  }

  const panelWidth = panelWidthAt(width);
  const narrow = panelWidth === 0;
  const { activeVersionId } = view.lineage;
  const shownId = versionOf(view, versionId)?.id ?? activeVersionId;
  const onClose = narrow || shownId !== activeVersionId ? () => selectVersion(null) : undefined;
  const content = () => {
    if (tab === 'timeline') return <EvolutionTimeline view={view} />;
    if (view.versions.length > 1) return <Lineage view={view} shownId={shownId} width={width} />;
    const isObserving = overview.enabled && overview.autonomy === 'observe';
    const { summary, insights } = view;
    return (
      <>
        <NotEvolvedYet
          agent={summary}
          minExecutions={minExecutions}
          isObserving={isObserving}
          isWaiting={insights.length === 0}
        />
        <Insights insights={insights} />
      </>
    );
  };

  return (
    <div className="relative flex min-w-0 flex-1">
      <div className="relative min-w-0 flex-1 overflow-auto">
        <AgentHeader view={view} overview={overview} narrow={narrow} />
        <div className="grid grid-cols-1 gap-4 px-6 pt-4 pb-6">
          <AgentBanners view={view} pauseAfter={settings?.pauseAfterFailedAttempts ?? 0} />
          {content()}
        </div>
      </div>
      {(!narrow || versionId) && (
        <aside
          className={`panel ${narrow ? 'evo-rise absolute inset-y-0 right-0 z-20 max-w-[90%] shadow-menu' : 'flex-none'}`}
          style={{ width: panelWidth || 340 }}
        >
          <VersionPanel view={view} versionId={shownId} onClose={onClose} />
        </aside>
      )}
    </div>
  );
}

function Lineage({ view, shownId, width }: { view: EvolutionAgentView; shownId: string; width: number }) {
  const { agentId, activeVersionId } = view.lineage;
  const { data: recent } = useAgentQuery(`arcs:${agentId}`, () => evu.evolution.timeline({ agentId, limit: 200 }));
  const rollbacks = useMemo(() => rollbackArcs(recent?.events ?? []), [recent]);
  const comparison = useComparison(parentOf(view, activeVersionId)?.id, activeVersionId);
  const panelWidth = panelWidthAt(width);
  const sideBySide = view.insights.length > 0 && width - panelWidth >= W_TWO_COLUMNS;
  const open = (versionId: string) => {
    const candidate = candidateOfVersion(view, versionId);
    if (candidate) openDetail(candidate.id);
  };
  return (
    <>
      <EvolutionGraph
        view={view}
        rollbacks={rollbacks}
        selectedId={shownId}
        // Without a side panel, the active version too is seen only when it is chosen.
        onSelect={(id) => selectVersion(id === activeVersionId && panelWidth > 0 ? null : id)}
        onOpen={open}
        height={width >= W_6XL ? 240 : 200}
        narrow={width < W_LIST}
      />
      <div className={`grid items-start gap-4 ${sideBySide ? 'grid-cols-2' : 'grid-cols-1'}`}>
        {comparison.loading && <Skeleton className="h-40" />}
        {comparison.data && <ComparedMetrics comparison={comparison.data} />}
        <Insights insights={view.insights} />
      </div>
    </>
  );
}
