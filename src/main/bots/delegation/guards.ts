/** Whether a bot may ask another at all. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import { type BotDelegation, isBotDelegationTerminal, isRefusedAtCreation } from '@halvek/shared/domain/bot/delegation';
import type { BotEdgeMode } from '@halvek/shared/domain/bot/grant';
import { BOT_ERROR_CODES as CODES, type BotGuards } from '@halvek/shared/domain/bot/guards';
import type { BotTurnContext } from '../contract.ts';

export const isOpen = ({ status }: Pick<BotDelegation, 'status'>): boolean => !isBotDelegationTerminal(status);

/** Of a row that ends: one that still stood in line never began. */
export const leftQueue = ({ queuePosition, startedAt }: BotDelegation) => ({
  queuePosition: null,
  startedAt: queuePosition === null ? startedAt : null,
});

/** A bot's own limit can only lower the general one. */
export const maxDepthFor = ({ delegation }: Bot, { maxDepth }: BotGuards): number =>
  Math.min(maxDepth, delegation.maxDepth ?? maxDepth);

export const mayAsk = ({ delegation: { allowTo } }: Bot, peerId: string): boolean =>
  allowTo === 'any' || allowTo.includes(peerId);

export interface Attempt {
  caller: Bot;
  callee: Bot;
  context: Pick<BotTurnContext, 'chain' | 'depth'>;
  /** The rows of the same run so far. */
  rows: readonly Pick<BotDelegation, 'fromBotId' | 'status' | 'error'>[];
  guards: BotGuards;
  budgetRemainingUsd: number;
  edge: BotEdgeMode;
}

interface Refusal {
  /** "rejected": a permission is missing. "failed": a limit is reached. */
  status: 'rejected' | 'failed';
  code: string;
  message: string;
}

const rejected = (code: string, message: string): Refusal => ({ status: 'rejected', code, message });
const failed = (code: string, message: string): Refusal => ({ status: 'failed', code, message });

export const hopsUsed = (rows: Attempt['rows']): number => rows.filter((row) => !isRefusedAtCreation(row)).length;

/** The first rule that the request breaks. */
export const refusalOf = ({
  caller,
  callee,
  context,
  rows,
  guards,
  budgetRemainingUsd,
  edge,
}: Attempt): Refusal | null => {
  const [from, to] = [caller.name, callee.name];
  if (!caller.delegation.canDelegate) {
    const message = `${from} is not allowed to ask other bots (delegation is off in its settings).`;
    return rejected(CODES.DELEGATION_NOT_ALLOWED, message);
  }
  if (callee.id === caller.id) return failed(CODES.CYCLE, `${from} cannot ask itself.`);
  if (context.chain.includes(callee.id)) {
    return failed(CODES.CYCLE, `${to} is already waiting further up this chain — asking it again would loop.`);
  }
  if (!mayAsk(caller, callee.id)) {
    const message = `${from} may only ask the peers on its allow list, and ${to} is not one of them.`;
    return rejected(CODES.DELEGATION_NOT_ALLOWED, message);
  }
  if (!callee.delegation.delegable) {
    return rejected(CODES.NOT_DELEGABLE, `${to} does not accept requests from other bots.`);
  }
  const maxDepth = maxDepthFor(caller, guards);
  if (context.depth >= maxDepth) {
    return failed(CODES.DEPTH_LIMIT, `This chain already reached its limit of ${maxDepth} bots.`);
  }
  if (rows.filter((row) => row.fromBotId === caller.id && isOpen(row)).length >= guards.maxFanout) {
    return failed(CODES.FANOUT_LIMIT, `${from} already has ${guards.maxFanout} bots working at once.`);
  }
  if (hopsUsed(rows) >= guards.maxPerRun) {
    return failed(CODES.RUN_LIMIT, `This request already used its ${guards.maxPerRun} delegations.`);
  }
  if (budgetRemainingUsd <= 0) return failed(CODES.BUDGET_EXHAUSTED, 'This request reached its cost limit.');
  return edge === 'deny' ? rejected(CODES.EDGE_DENIED, `The user declined ${from} → ${to}.`) : null;
};
