import type { ContextHooks } from '../../state/contextFeed/ports.ts';
import type { IngestHooks } from '../contract.ts';
import { newEpisode } from '../records.ts';
import type { ContextStore } from '../store/contract.ts';
import { NoopHooks } from '../substitutes.ts';

type Calls = { [Name in keyof ContextHooks]: Parameters<ContextHooks[Name]>[0][] };

/** The stand-by's plain way of learning, at once and without git. `calls` keeps all that it was told. */
export const standbyHooks = (store: ContextStore): { hooks: IngestHooks; calls: Calls } => {
  const { flush, ...ignoring } = NoopHooks;
  const effects: ContextHooks = {
    ...ignoring,

    onReport({ workspaceId, missionId, paneId, cardId, status, summary, at }) {
      if (!cardId) return;
      const before =
        store.getEpisodeByCard(missionId, cardId) ??
        newEpisode({ workspaceId, missionId, cardId, title: cardId, startedAt: at });
      const isOpen = status === 'progress' || status === 'blocked';
      store.upsertEpisode({
        ...before,
        assigneePaneId: paneId,
        outcome: isOpen ? 'open' : status === 'done' ? 'done' : 'failed',
        blockedCount: before.blockedCount + Number(status === 'blocked'),
        finishedAt: isOpen ? null : at,
        lastReport: summary,
        summary: status === 'done' ? summary : null,
      }).updatedAt = at;
    },

    onCardChanged({
      workspaceId,
      missionId,
      card: { id: cardId, title, description, assigneePaneId },
      columnRole,
      at,
    }) {
      const card = {
        cardId,
        title,
        description,
        assigneePaneId,
        columnRole,
        qaRoundTrips: Number(columnRole === 'bug'),
      };
      store.upsertEpisode(newEpisode({ workspaceId, missionId, ...card, startedAt: at })).updatedAt = at;
    },

    onEvidence({ workspaceId, missionId, cardId, attachment: { title, path, mimeType } }) {
      const unread = { kind: 'evidence', source: 'evidence', body: '', truncated: false } as const;
      store.insertArtifact({ workspaceId, missionId, cardId, title, path, mimeType, ...unread });
    },

    onMissionFinished({ workspaceId, mission: { id: missionId, name: title, summary }, outcome, at }) {
      const end = { outcome, summary, startedAt: at, finishedAt: at };
      store.upsertEpisode(newEpisode({ workspaceId, missionId, cardId: null, title, ...end }));
    },
  };

  const calls: Record<string, unknown[]> = {};
  const noting = Object.entries(effects).map(([name, effect]) => {
    const events: unknown[] = (calls[name] = []);
    const hook = (event: never) => {
      events.push(event);
      effect(event);
    };
    return [name, hook];
  });
  return { hooks: { ...Object.fromEntries(noting), flush }, calls: calls as Calls };
};
