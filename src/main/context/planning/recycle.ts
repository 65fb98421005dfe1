/** A maestro with a full context is warned, then refused, and starts afresh from a brief. */
import { estimateTokens } from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextBlockLabel, ContextEpisode } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextLiveContext } from '../../state/contextFeed/live.ts';
import type { RecycleSupport } from '../contract.ts';
import { MOST_PATHS, pathsOf } from '../search/subjects.ts';
import type { ContextStore } from '../store/contract.ts';
import { ROTATION_BUDGET } from './digest.ts';

const RATE_LIMIT_MS = 600_000;
const MAX_RESTARTS = 3;

/** Counts the waits over the limit, in memory only. `refusal` is what the one too many is told. */
export const createRotations = (refusal: (contextTokens: number, limit: number) => string) => {
  const rotationsUsed = new Map<string, number>();
  const forget = (key: string) => void rotationsUsed.delete(key);
  const check = (key: string, contextTokens: number, limit: number | null): ReturnType<RecycleSupport['check']> => {
    if (limit === null || contextTokens <= limit) return forget(key) ?? null;
    const used = (rotationsUsed.get(key) ?? 0) + 1;
    if (used > ROTATION_BUDGET) return { refuse: refusal(contextTokens, limit) };
    rotationsUsed.set(key, used);
    return { required: true, contextTokens, limit, rotationsLeft: ROTATION_BUDGET - used };
  };
  return { check, forget };
};

export const briefOf = (text: string) => ({ text, tokens: estimateTokens(text, 'default') });

const listFiles = (paths: readonly string[]) =>
  paths.slice(0, MOST_PATHS).join(', ') + (paths.length > MOST_PATHS ? ` and ${paths.length - MOST_PATHS} more` : '');

const cardLine = (card: ContextEpisode) =>
  `  - ${card.title} [${card.columnRole ?? '?'}] (${card.outcome}${card.blockedCount > 0 ? `, ${card.blockedCount} blocked` : ''})` +
  ` — assignee ${card.assigneePaneId ?? 'unassigned'}` +
  (card.filesTouched.length > 0 ? `; files: ${listFiles(pathsOf(card))}` : '');

const paneLine = (pane: ContextLiveContext['livePanes'][number]) =>
  `  - ${pane.paneId} (${pane.adapter}, ${pane.model}) — cards ${pane.cardIds.join(', ') || 'none'},` +
  ` ${pane.contextTokens} tokens${pane.pendingPrompt ? ', PENDING PROMPT — answer it before sending it anything' : ''}`;

/** What the maestros of a mission have written down for the ones after them; empty without any. */
export const missionNotes = (store: Pick<ContextStore, 'getBlock'>, workspaceId: string, missionId: string): string => {
  const block = (title: string, label: ContextBlockLabel) => {
    const text = store.getBlock(workspaceId, missionId, label)?.value.trim();
    return text ? [`\n${title} (${label})\n${text}`] : [];
  };
  return [...block('MISSION NOTES', 'mission:notes'), ...block('MISSION DECISIONS', 'mission:decisions')].join('\n');
};

export const createRecycleSupport = (store: ContextStore): RecycleSupport => {
  const rotations = createRotations(
    (contextTokens, limit) =>
      `MAESTRO_CONTEXT_RECYCLE — your context is ${contextTokens} tokens, over the ${limit} limit. Append every open decision to mission:notes (context_block_append) and call maestro_yield now.`,
  );

  return {
    check: (live, settings) =>
      rotations.check(live.missionId, live.maestro.contextTokens, settings.maestroContextLimit),

    notes: (workspaceId, missionId) => missionNotes(store, workspaceId, missionId),

    brief({ workspaceId, missionId, livePanes }, resumeText) {
      const cards = store.listEpisodes({ workspaceId, missionId, limit: 200 }).filter(({ kind }) => kind === 'card');
      const pieces = [
        'MAESTRO CONTEXT RECYCLE — you are a fresh process. The previous one grew past its',
        'context limit and yielded; do NOT call mission_plan_set again, resume from the state below.',
        resumeText,
        missionNotes(store, workspaceId, missionId),
        '\nCARDS SO FAR',
        cards.map(cardLine).join('\n') || '  (none yet)',
        '\nLIVE PANES — still running, do NOT recreate them',
        livePanes
          .filter(({ byPerson }) => !byPerson)
          .map(paneLine)
          .join('\n') || '  (none)',
      ];
      return briefOf(pieces.filter(Boolean).join('\n'));
    },

    record(recycle) {
      store.insertRecycle(recycle);
      if (recycle.outcome === 'restarted') rotations.forget(recycle.missionId);
    },

    canRecycle(missionId, now) {
      const restarts = store
        .listRecycles({ missionIds: [missionId], limit: 1000 })
        .filter(({ outcome }) => outcome === 'restarted');
      if (restarts.length >= MAX_RESTARTS) {
        const message = `This mission has already recycled its maestro ${restarts.length} times — pausing it to avoid a runaway loop. Check on it, then resume it manually.`;
        return { ok: false, code: 'MISSION_PAUSED', message };
      }
      const elapsed = now - Math.max(...restarts.map(({ at }) => at));
      if (elapsed >= RATE_LIMIT_MS) return { ok: true };
      const message = `The maestro was recycled ${Math.round(elapsed / 1000)}s ago — wait ${Math.ceil((RATE_LIMIT_MS - elapsed) / 1000)}s before recycling again.`;
      return { ok: false, code: 'RATE_LIMITED', message };
    },
  };
};
