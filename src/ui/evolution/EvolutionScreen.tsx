import './evolution.css';
import { Dna } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { ScreenHead, Skeleton, useQuery } from '../kit/index.ts';
import { useContainerWidth } from '../kit/useContainerWidth.ts';
import { AgentMain } from './agents/AgentMain.tsx';
import { AgentRail } from './agents/AgentRail.tsx';
import { AgentsTable } from './agents/AgentsTable.tsx';
import { NothingObserved } from './agents/Empty.tsx';
import { followSwitch, selectAgent, useEvolution } from './data/store.ts';
import { useLiveRefresh } from './data/useLiveRefresh.ts';
import { AutonomyDialog } from './dialogs/AutonomyDialog.tsx';
import { RejectDialog, RollbackDialog } from './dialogs/ReasonDialogs.tsx';
import { OverviewStrip } from './OverviewStrip.tsx';
import { useText } from './texts.ts';
import { defaultAgentId } from './vocabulary/agents.ts';
import { LoadError } from './widgets/Messages.tsx';
import { railWidthAt } from './widths.ts';

/** How agents get better, and what awaits approval. It lays itself out by its own width, not the window's. */
export function EvolutionScreen() {
  const t = useText();
  useLiveRefresh();
  const root = useRef<HTMLDivElement>(null);
  const width = useContainerWidth(root);
  const { agentId, notice, announcement, dialog, overviewRev } = useEvolution();
  const { data: overview, error, loading, reload } = useQuery('overview', () => evu.evolution.overview(), overviewRev);
  const { data: settings } = useQuery('settings', () => evu.evolution.settingsGet(), overviewRev);

  useEffect(() => {
    if (!overview) return;
    followSwitch(overview.enabled);
    if (!useEvolution.getState().defaulted) selectAgent(defaultAgentId(overview.agents));
  }, [overview]);

  const agents = overview?.agents ?? [];
  const railWidth = agents.length > 0 ? railWidthAt(width) : 0;
  const main = () => {
    if (!overview) return error ? <LoadError retry={reload} /> : <Placeholder />;
    if (agents.length === 0) return <NothingObserved />;
    const selected = agents.find((agent) => agent.agentId === agentId)?.agentId;
    if (!selected) return <AgentsTable agents={agents} compact={railWidth === 0} />;
    return (
      <AgentMain key={selected} agentId={selected} overview={overview} settings={settings} width={width - railWidth} />
    );
  };

  return (
    <div ref={root} className="@container relative flex min-h-0 min-w-0 flex-1 flex-col">
      <ScreenHead icon={Dna} title={t('workspacebar.evolution')} />
      <OverviewStrip overview={overview} loading={loading} />
      {notice && (
        <p role="status" className="banner banner-warn flex-none">
          {notice}
        </p>
      )}
      <div className="flex min-h-0 flex-1">
        {railWidth > 0 && <AgentRail agents={agents} width={railWidth} />}
        {main()}
      </div>
      <p className="hidden-text" aria-live="polite">
        {announcement}
      </p>
      {dialog?.kind === 'settings' && <AutonomyDialog />}
      {dialog?.kind === 'reject' && <RejectDialog candidateId={dialog.candidateId} label={dialog.label} />}
      {dialog?.kind === 'rollback' && <RollbackDialog agentId={dialog.agentId} toVersionId={dialog.toVersionId} />}
    </div>
  );
}

function Placeholder() {
  return (
    <div className="grid flex-1 content-start gap-2 p-6">
      {[0, 1, 2, 3].map((row) => (
        <Skeleton key={row} className="h-11" />
      ))}
    </div>
  );
}
