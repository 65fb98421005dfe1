/** The builder's form as plain data: how it begins, what is wrong with it, and what saving it means. */
import { type Bot, MAX_BOT_KEYWORD, MAX_BOT_NOT_FOR, MAX_BOT_NOT_FOR_LINES } from '@halvek/shared/domain/bot/bot';
import type { BotDelegationGrant, BotEdgeMode } from '@halvek/shared/domain/bot/grant';
import { botSpecialty } from '../profile.ts';
import type { BotProfile } from '../gallery/templates.ts';

export const MAX_SPECIALTY = 280;

/** By bot. One without an entry follows the asking bot's `otherPeers`. */
export type Edges = Readonly<Record<string, BotEdgeMode>>;

interface Roster {
  bots: readonly Bot[];
  botGrants: readonly BotDelegationGrant[];
}

/** Whom the bot may ask, and who may ask it, as it is stored. */
export const storedEdges = (
  botId: string | undefined,
  { bots, botGrants }: Roster,
): { edges: Edges; incoming: Edges } => {
  const all = [
    ...bots.flatMap(({ id, delegation }) =>
      delegation.askPeers.map((toBotId) => ({ fromBotId: id, toBotId, mode: 'ask' as const })),
    ),
    ...botGrants,
  ];
  return {
    edges: Object.fromEntries(
      all.filter(({ fromBotId }) => fromBotId === botId).map(({ toBotId, mode }) => [toBotId, mode]),
    ),
    incoming: Object.fromEntries(
      all.filter(({ toBotId }) => toBotId === botId).map(({ fromBotId, mode }) => [fromBotId, mode]),
    ),
  };
};

export const peersOf = (botId: string | undefined, bots: readonly Bot[]): Bot[] =>
  bots.filter(({ id, delegation }) => id !== botId && delegation.delegable);
export const callersOf = (botId: string | undefined, bots: readonly Bot[]): Bot[] =>
  bots.filter(({ id, delegation }) => id !== botId && delegation.canDelegate);

export const initialDraft = (profile: BotProfile, stored: ReturnType<typeof storedEdges>) => {
  const { capability, tools, delegation } = profile;
  return {
    glyph: profile.avatar.glyph,
    name: profile.name,
    specialty: botSpecialty(profile),
    persona: profile.persona,
    canDelegate: delegation.canDelegate,
    delegable: delegation.delegable,
    otherPeers: delegation.otherPeers,
    ...stored,
    model: profile.model,
    web: tools.web,
    webAccounts: tools.webAccounts,
    images: tools.canGenerateImages,
    imageModel: tools.imageModel,
    desktop: tools.desktop,
    keywords: capability.keywords.join(', '),
    notFor: capability.notFor.join('\n'),
  };
};
export type BotDraft = ReturnType<typeof initialDraft>;

export interface DraftProps {
  draft: BotDraft;
  change: (fields: Partial<BotDraft>) => void;
}

export interface DraftErrors {
  name?: 'error' | 'taken' | undefined;
  specialty?: boolean;
}

export const validate = (draft: BotDraft, others: readonly Bot[]): DraftErrors => {
  const plain = (name: string) => name.trim().toLowerCase();
  const isTaken = others.some(({ name }) => plain(name) === plain(draft.name));
  return { name: !draft.name.trim() ? 'error' : isTaken ? 'taken' : undefined, specialty: !draft.specialty.trim() };
};

const pieces = (text: string, between: string) =>
  text
    .split(between)
    .map((piece) => piece.trim())
    .filter(Boolean);

/** The first search word, and the first line of what the bot does not do, that cannot be saved; `extra`: a line too many. */
export const tooLong = ({ keywords, notFor }: BotDraft) => {
  const lines = pieces(notFor, '\n');
  return {
    keyword: pieces(keywords, ',').find((word) => word.length > MAX_BOT_KEYWORD),
    notFor: lines.find((line) => line.length > MAX_BOT_NOT_FOR),
    extra: lines[MAX_BOT_NOT_FOR_LINES],
  };
};

/** What the form does not show stays as it is in `before`. */
export const buildInput = (draft: BotDraft, before: BotProfile): BotProfile => {
  const { canDelegate, delegable, otherPeers, web, webAccounts, desktop, images } = draft;
  const summary = draft.specialty.trim();
  return {
    name: draft.name.trim(),
    avatar: { ...before.avatar, glyph: draft.glyph },
    label: before.label,
    description: summary,
    capability: {
      ...before.capability,
      summary,
      keywords: pieces(draft.keywords, ',').slice(0, 24),
      notFor: pieces(draft.notFor, '\n'),
    },
    persona: draft.persona,
    model: draft.model,
    tools: {
      ...before.tools,
      web,
      webAccounts,
      desktop,
      canGenerateImages: images,
      imageModel: images ? draft.imageModel : null,
    },
    delegation: { ...before.delegation, canDelegate, delegable, otherPeers },
  };
};

/** `mode` null takes the edge away: the asking bot's default says the same. */
interface EdgeChange {
  from: string;
  to: string;
  mode: BotEdgeMode | null;
}

/** What is to be written for the saved bot. With a switch off, its side's edges stay as they are stored. */
export const edgeChanges = (botId: string, draft: BotDraft, roster: Roster): EdgeChange[] => {
  const stored = storedEdges(botId, roster);
  const change = (from: string, to: string, usual: string, wanted?: BotEdgeMode, now?: BotEdgeMode): EdgeChange[] => {
    if (!wanted || wanted === now) return [];
    if (wanted === 'ask' && usual === 'ask') return now ? [{ from, to, mode: null }] : [];
    return [{ from, to, mode: wanted }];
  };
  const peers = draft.canDelegate ? peersOf(botId, roster.bots) : [];
  const callers = draft.delegable ? callersOf(botId, roster.bots) : [];
  return [
    ...peers.flatMap(({ id }) => change(botId, id, draft.otherPeers, draft.edges[id], stored.edges[id])),
    ...callers.flatMap(({ id, delegation }) =>
      change(id, botId, delegation.otherPeers, draft.incoming[id], stored.incoming[id]),
    ),
  ];
};
