/** Who may ask whom: the edges between bots. */
import { z } from 'zod';
import { epochMs } from '../../schema.ts';
import { type Bot, MAX_ASK_PEERS } from './bot.ts';
import type { BotDelegation } from './delegation.ts';

export const BotGrantMode = z.enum(['always', 'deny']);
export type BotGrantMode = z.infer<typeof BotGrantMode>;

/** The edge as the user sets it. "ask" stands in the caller's `askPeers`, never in a grant row. */
export const BotEdgeMode = z.enum(['always', 'deny', 'ask']);
export type BotEdgeMode = z.infer<typeof BotEdgeMode>;

export const BotDelegationGrant = z.object({
  fromBotId: z.string(),
  toBotId: z.string(),
  mode: BotGrantMode,
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type BotDelegationGrant = z.infer<typeof BotDelegationGrant>;

/** The user's answer on an approval card; "once" is never stored. */
export const BotApprovalDecision = z.enum(['once', 'always', 'deny']);
export type BotApprovalDecision = z.infer<typeof BotApprovalDecision>;

/** The edge in force from a bot to a peer; `grant` is the stored row of that pair, if there is one. */
export const effectiveBotEdge = (
  caller: Pick<Bot, 'delegation'>,
  peerId: string,
  grant: BotDelegationGrant | null | undefined,
): BotEdgeMode => {
  if (grant) return grant.mode;
  return caller.delegation.askPeers.includes(peerId) ? 'ask' : caller.delegation.otherPeers;
};

/**
 * A delegation policy under which these peers are asked about first. When the list is full, every peer without an edge
 * of its own is, so that no overflow lets one through.
 */
export const askFirst = <Policy extends { askPeers?: unknown }>(delegation: Policy, peerIds: readonly string[]) => {
  const before: string[] = Array.isArray(delegation.askPeers) ? delegation.askPeers : [];
  const askPeers = [...new Set([...before, ...peerIds])];
  if (askPeers.length <= MAX_ASK_PEERS) return { ...delegation, askPeers };
  return { ...delegation, askPeers: askPeers.slice(0, MAX_ASK_PEERS), otherPeers: 'ask' as const };
};

const AskRow = z.object({ fromBotId: z.string(), toBotId: z.string(), mode: z.literal('ask') });
const BotRow = z.looseObject({ id: z.string(), delegation: z.looseObject({}).catch(() => ({})) });

/** Moves stored "ask" rows into their callers' `askPeers`. Takes the rows as read, before they are parsed. */
export const foldAskGrantRows = (
  bots: readonly unknown[],
  grants: readonly unknown[],
): { bots: readonly unknown[]; grants: readonly unknown[]; changed: boolean } => {
  const peersOf = new Map<string, string[]>();
  const kept = grants.filter((row) => {
    const { data } = AskRow.safeParse(row);
    if (data) peersOf.set(data.fromBotId, [...(peersOf.get(data.fromBotId) ?? []), data.toBotId]);
    return !data;
  });
  if (peersOf.size === 0) return { bots, grants, changed: false };
  const folded = bots.map((row) => {
    const { data } = BotRow.safeParse(row);
    const peers = data && peersOf.get(data.id);
    return peers ? { ...data, delegation: askFirst(data.delegation, peers) } : row;
  });
  return { bots: folded, grants: kept, changed: true };
};

export const BOT_EDGE_RISK_PREFIX = 'Risk: ';
/** The line's position is the risk level. */
export const BOT_EDGE_RISK_LINES = [
  'read-only: the peer only looks things up and reports back',
  'reads the user’s own data',
  'writes or sends something',
  'irreversible, or spends money',
] as const;

/** The risk, 0 to 3, that was noted for a request awaiting approval; only its newest risk line counts. */
export const botEdgeRiskLevel = (delegation: Pick<BotDelegation, 'status' | 'activity'>): number | null => {
  if (delegation.status !== 'awaiting_approval') return null;
  const newest = delegation.activity.findLast((line) => line.startsWith(BOT_EDGE_RISK_PREFIX));
  const level = BOT_EDGE_RISK_LINES.findIndex((line) => newest === BOT_EDGE_RISK_PREFIX + line);
  return level < 0 ? null : level;
};
