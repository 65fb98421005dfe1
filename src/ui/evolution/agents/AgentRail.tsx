import type { AgentEvolutionSummary } from '@halvek/shared/domain/evolution/views';
import { LayoutGrid, ListFilter } from 'lucide-react';
import { useState } from 'react';
import { moveAlongList } from '../../kit/arrowKeys.ts';
import { IconButton } from '../../kit/index.ts';
import { selectAgent, setFilter, setSort, useEvolution } from '../data/store.ts';
import { useText } from '../texts.ts';
import { type AgentFilter, type AgentSort, FILTERS, listAgents, SORTS } from '../vocabulary/agents.ts';
import { formatScore } from '../vocabulary/format.ts';
import { AgentBadge, StateGlyph } from '../widgets/Badges.tsx';
import { ScoreDeltaView } from '../widgets/Delta.tsx';
import { Bar, FitnessBar } from '../widgets/FitnessBar.tsx';
import { FULL_RAIL } from '../widths.ts';

export function AgentRail({ agents, width }: { agents: readonly AgentEvolutionSummary[]; width: number }) {
  const t = useText();
  const { agentId: chosen, filter, sort } = useEvolution();
  const isFull = width === FULL_RAIL;
  const shown = listAgents(agents, filter, sort);
  const tabStop = shown.find(({ agentId }) => agentId === chosen)?.agentId ?? null;
  const item = (agentId: string | null) => ({
    type: 'button' as const,
    tabIndex: agentId === tabStop ? 0 : -1,
    'aria-current': agentId === chosen || undefined,
    onClick: () => selectAgent(agentId),
    className: `relative grid grid-cols-1 gap-1.5 rounded-6 hover:bg-raised aria-[current]:bg-hover ${isFull ? 'p-2' : 'size-11 place-content-center justify-items-center'}`,
  });

  return (
    <nav
      aria-label={t('evolution.rail.title')}
      className="relative flex flex-none flex-col border-r border-line"
      style={{ width }}
    >
      {isFull && <RailHead />}
      <div
        className={`grid min-h-0 grid-cols-1 content-start gap-0.5 overflow-x-hidden overflow-y-auto ${isFull ? 'px-2 py-1' : 'py-2 pl-1.5'}`}
        onKeyDown={moveAlongList}
      >
        <button {...item(null)} title={t('evolution.rail.all')}>
          <span className="row">
            <LayoutGrid className="icon" aria-hidden />
            {isFull && t('evolution.rail.all')}
          </span>
        </button>
        {shown.map((agent) =>
          isFull ? (
            <button key={agent.agentId} {...item(agent.agentId)}>
              <FullItem agent={agent} />
            </button>
          ) : (
            <button
              key={agent.agentId}
              {...item(agent.agentId)}
              title={`${agent.name} · ${formatScore(agent.fitness.total)}`}
            >
              <AgentBadge agent={agent} className="max-w-11 px-0.5 text-[8px] tracking-normal" />
              <Bar share={(agent.fitness.total ?? 0) / 100} className="h-0.5 w-8" />
              <span className="absolute -top-0.5 right-0 flex">
                <StateGlyph agent={agent} />
              </span>
            </button>
          ),
        )}
      </div>
    </nav>
  );
}

function FullItem({ agent }: { agent: AgentEvolutionSummary }) {
  const t = useText();
  const { total } = agent.fitness;
  const before = agent.parentFitness?.total ?? null;
  return (
    <>
      <span className="row">
        <AgentBadge agent={agent} />
        <strong className="cut grow">{agent.name}</strong>
        <StateGlyph agent={agent} />
      </span>
      <span className="row">
        <FitnessBar value={total} prev={before} />
        <span className="num ink w-7 text-right">{formatScore(total)}</span>
        {before !== null && <ScoreDeltaView before={before} after={total} />}
      </span>
      <span className="dim text-11">
        {agent.state === 'insufficient_evidence'
          ? t('evolution.rail.collecting', { count: agent.executionCount })
          : t('evolution.rail.versions', { label: agent.activeVersion.label, count: agent.versionCount })}
      </span>
    </>
  );
}

function RailHead() {
  const t = useText();
  const { sort, filter } = useEvolution();
  const [isOpen, setOpen] = useState(false);
  const choose = (next: AgentSort) => {
    setSort(next);
    setOpen(false);
  };
  return (
    <div className="panel-head h-12 justify-between">
      <h2 className="label">{t('evolution.rail.title')}</h2>
      <IconButton label={t('evolution.rail.sortFilter')} aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
        <ListFilter className={`icon ${filter === 'all' ? '' : 'accent'}`} />
      </IconButton>
      {isOpen && (
        <div className="menu absolute top-11 right-2 w-52">
          <p className="label menu-label">{t('evolution.rail.sortBy')}</p>
          {(Object.keys(SORTS) as AgentSort[]).map((one) => (
            <button
              key={one}
              type="button"
              className="menu-item h-auto min-h-7 aria-pressed:text-accent"
              aria-pressed={one === sort}
              onClick={() => choose(one)}
            >
              {t(`evolution.rail.sort.${one}`)}
            </button>
          ))}
          <p className="label menu-label">{t('evolution.rail.show')}</p>
          <div className="chips px-2 pb-2">
            {(Object.keys(FILTERS) as AgentFilter[]).map((one) => (
              <button
                key={one}
                type="button"
                className="chip"
                aria-pressed={one === filter}
                onClick={() => setFilter(one)}
              >
                {t(`evolution.rail.filter.${one}`)}
              </button>
            ))}
          </div>
        </div>
      )}
    </div>
  );
}
