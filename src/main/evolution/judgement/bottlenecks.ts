/** Agents whose deliveries keep coming back from a gate. It only suggests. */
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { Gate } from '../evidence/verdicts.ts';
import { wholePercent } from './numbers.ts';

const SQUAD_BOTTLENECK_RATE = 0.4;

const ADVICE: Record<Gate, (agent: string) => string> = {
  qa: (agent) =>
    `came back from QA. Suggestion: give ${agent} the reviewer's acceptance checklist as completion criteria before it delivers.`,
  security: (agent) =>
    `failed the security gate. Suggestion: run the security review checklist inside ${agent}'s task before delivery.`,
};

interface Options {
  minOccurrences: number;
  gateAgentOf: Readonly<Record<Gate, string>>;
}

/** The worst first. */
export const squadBottlenecks = (rows: readonly AgentExecution[], { minOccurrences, gateAgentOf }: Options) => {
  const delivered = rows.filter((row) => row.role === 'worker' && row.deliveries > 0 && row.outcome !== null);
  return [...Map.groupBy(delivered, ({ agentId }) => agentId)]
    .flatMap(([fromAgentId, own]) =>
      (['qa', 'security'] as const).map((gate) => {
        const executionIds = own.filter((row) => row[`${gate}Failed`] > 0).map(({ id }) => id);
        const [toAgentId, deliveries, bounced] = [gateAgentOf[gate], own.length, executionIds.length];
        const rate = bounced / deliveries;
        const message = `${fromAgentId} → ${toAgentId} handoff: ${bounced} of ${deliveries} deliveries (${wholePercent(rate)}) ${ADVICE[gate](fromAgentId)}`;
        const key = `${fromAgentId}->${toAgentId}`;
        return { key, fromAgentId, gate, toAgentId, deliveries, bounced, rate, executionIds, message };
      }),
    )
    .filter(({ bounced, rate }) => bounced >= minOccurrences && rate >= SQUAD_BOTTLENECK_RATE)
    .sort((a, b) => b.rate - a.rate || (a.key < b.key ? -1 : 1));
};
