import type { AgentEvolutionSummary } from '@halvek/shared/domain/evolution/views';
import { ArrowDown, ArrowUp } from 'lucide-react';
import { useState } from 'react';
import { selectAgent } from '../data/store.ts';
import { useText } from '../texts.ts';
import { by, FILTERS, lastChange, type Order } from '../vocabulary/agents.ts';
import { useDates } from '../vocabulary/dates.ts';
import { formatScore } from '../vocabulary/format.ts';
import { AgentBadge, StateGlyph } from '../widgets/Badges.tsx';
import { FitnessBar } from '../widgets/FitnessBar.tsx';
import { SubScoreRow } from '../widgets/SubScores.tsx';
import { AgentPicker } from './AgentPicker.tsx';

const ORDERS = {
  agent: (ascending) => (a, b) => a.name.localeCompare(b.name) * (ascending ? 1 : -1),
  fitness: (ascending) => by(({ fitness }) => fitness.total, ascending),
  versions: (ascending) => by(({ versionCount }) => versionCount, ascending),
  lastChange: (ascending) => by(lastChange, ascending),
} satisfies Record<string, (ascending: boolean) => Order>;
type Column = keyof typeof ORDERS;

export function AgentsTable({ agents, compact }: { agents: readonly AgentEvolutionSummary[]; compact: boolean }) {
  const t = useText();
  const { relative } = useDates();
  const [sort, setSort] = useState({ column: 'lastChange' as Column, ascending: false });

  const sortable = (column: Column) => {
    const isSorted = sort.column === column;
    const Arrow = sort.ascending ? ArrowUp : ArrowDown;
    return (
      <th aria-sort={!isSorted ? 'none' : sort.ascending ? 'ascending' : 'descending'}>
        <button
          type="button"
          className="row gap-1 hover:text-ink"
          onClick={() => setSort({ column, ascending: isSorted && !sort.ascending })}
        >
          {t(`evolution.table.${column}`)}
          <Arrow className={`icon icon-12 ${isSorted ? '' : 'invisible'}`} aria-hidden />
        </button>
      </th>
    );
  };

  return (
    <div className="page min-w-0">
      <div className="mx-auto grid max-w-268 grid-cols-1 gap-3 p-6">
        {compact && <AgentPicker agents={agents} />}
        <h2>
          {t('evolution.table.caption', { count: agents.length, evolving: agents.filter(FILTERS.evolving).length })}
        </h2>
        <div className="evo-card overflow-x-auto py-1">
          <table className="table whitespace-nowrap">
            <thead>
              <tr>
                {sortable('agent')}
                <th>{t('evolution.table.active')}</th>
                {sortable('fitness')}
                {!compact && <th>{t('evolution.table.subScores')}</th>}
                {sortable('versions')}
                {!compact && sortable('lastChange')}
                <th>{t('evolution.table.state')}</th>
              </tr>
            </thead>
            <tbody>
              {agents.toSorted(ORDERS[sort.column](sort.ascending)).map((agent) => (
                <tr
                  key={agent.agentId}
                  tabIndex={0}
                  className="h-11 cursor-pointer -outline-offset-2 last:*:border-b-0 hover:*:bg-hover"
                  onClick={() => selectAgent(agent.agentId)}
                  onKeyDown={({ key }) => key === 'Enter' && selectAgent(agent.agentId)}
                >
                  <td className="w-1/3 max-w-0">
                    <span className="row" title={agent.name}>
                      <AgentBadge agent={agent} />
                      <strong className="cut">{agent.name}</strong>
                    </span>
                  </td>
                  <td className="mono">{agent.activeVersion.label}</td>
                  <td className="w-1/5 min-w-24">
                    <span className="row">
                      <FitnessBar value={agent.fitness.total} prev={agent.parentFitness?.total} className="max-w-32" />
                      <span className="num ink w-6">{formatScore(agent.fitness.total)}</span>
                    </span>
                  </td>
                  {!compact && (
                    <td>
                      <SubScoreRow scores={agent.fitness} />
                    </td>
                  )}
                  <td className="mono">{agent.versionCount}</td>
                  {!compact && <td className="dim">{relative(agent.lastEvolutionAt)}</td>}
                  <td>
                    <span className="row gap-1.5">
                      <StateGlyph agent={agent} />
                      {t(`evolution.stateWord.${agent.state}`, { count: agent.executionCount })}
                    </span>
                  </td>
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      </div>
    </div>
  );
}
