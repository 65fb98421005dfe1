/** What happens on a board becomes episodes, texts to search, and the outcome of each card. */
import { cutText } from '@halvek/shared/values';
import { extractText } from '../graph/fileText.ts';
import { newEpisode, newFact } from '../records.ts';
import { type Hooks, type Ingestion, MAX_STATEMENT, replaceFact } from './ingestion.ts';
import { relativizeAll, workspaceFoldersOf } from './paths.ts';

const NO_FILE = { path: null, mimeType: null, truncated: false }; // the store cuts a long body, and marks it

export const cardHooks = (
  { store, git, queue, workspacePaths, versions, commits, appStartedAt }: Ingestion,
  lastDocsByCard: Map<string, string>,
): Hooks<'onReport' | 'onCardChanged' | 'onEvidence' | 'onTaskChanged' | 'onMissionFinished'> => {
  const episodeOf = (card: { workspaceId: string; missionId: string; cardId: string }, startedAt: number) =>
    store.getEpisodeByCard(card.missionId, card.cardId) ?? newEpisode({ ...card, title: card.cardId, startedAt });
  const notePane = (paneId: string, { missionId, cardId }: { missionId: string; cardId: string }, at: number) => {
    if (!versions.notePaneOfCard(missionId, cardId, paneId)) return;
    queue(() => {
      const hadIt = store.getEpisodeByCard(missionId, cardId)?.assigneePaneId === paneId; // in the last run of the app
      commits.noteCard(paneId, hadIt ? appStartedAt : at);
    });
  };

  return {
    onReport({ workspaceId, missionId, paneId, worksIn, cardId, status, summary, at }) {
      const isFinal = status === 'done' || status === 'failed';
      const committed = async () => (worksIn ? commits.atReport(paneId, worksIn, { cardId, isFinal }) : []);
      if (!cardId) return queue(committed);
      const card = { workspaceId, missionId, cardId };
      notePane(paneId, card, at);
      queue(() => versions.follow(paneId));
      queue(() => {
        const before = episodeOf(card, at);
        store.upsertEpisode({
          ...before,
          assigneePaneId: paneId,
          blockedCount: before.blockedCount + Number(status === 'blocked'),
          lastReport: summary,
          ...(status === 'done' && { summary }),
          ...(isFinal && { outcome: status, finishedAt: at }),
        });
        if (!isFinal) return;
        const title = `Report: ${cardId} (${status})`;
        store.insertArtifact({ ...card, ...NO_FILE, kind: 'report', title, body: summary, source: 'report' });
        const outcome = newFact({
          workspaceId,
          missionId,
          kind: 'outcome',
          subject: cardId,
          statement: cutText(`Card ${cardId} finished ${status}: ${summary}`, MAX_STATEMENT),
          source: 'report',
          sourceRef: `report:${paneId}:${at}`,
          paneId,
          validFrom: at,
        });
        replaceFact(store, store.findActiveFact(workspaceId, 'outcome', cardId), outcome);
      });
      queue(async () => {
        const files = await committed();
        const episode = store.getEpisodeByCard(missionId, cardId);
        if (!worksIn || !episode || files.length === 0) return;
        const folders = await workspaceFoldersOf(worksIn, workspacePaths.get(workspaceId), git);
        store.addEpisodeFiles(episode.id, relativizeAll(folders, worksIn, files));
      });
    },

    onCardChanged({ workspaceId, missionId, card: live, columnRole, change, at }) {
      const { id: cardId, title, description, assigneePaneId, docs } = live;
      const card = { workspaceId, missionId, cardId };
      if (assigneePaneId) notePane(assigneePaneId, card, at);
      queue(() => {
        const before = episodeOf(card, at);
        store.upsertEpisode({
          ...before,
          title,
          description,
          columnRole,
          assigneePaneId: assigneePaneId ?? before.assigneePaneId,
          ...(before.outcome === 'open' && change === 'deleted' && { outcome: 'aborted' }),
          // Not every agent reports, and the maestro may close a card by itself.
          ...(before.outcome === 'open' && columnRole === 'done' && { outcome: 'done', finishedAt: at }),
          qaRoundTrips: before.qaRoundTrips + Number(columnRole === 'bug' && before.columnRole !== 'bug'),
        });
        if (!docs || docs === lastDocsByCard.get(cardId)) return;
        const kind = 'card_docs';
        store.insertArtifact({ ...card, ...NO_FILE, kind, title: `${title} — docs`, body: docs, source: kind });
        lastDocsByCard.set(cardId, docs);
      });
    },

    onEvidence({ workspaceId, missionId, cardId, attachment: { path, title, mimeType } }) {
      const evidence = { workspaceId, missionId, cardId, title, path, mimeType };
      queue(async () =>
        store.insertArtifact({ ...evidence, ...(await extractText(path)), kind: 'evidence', source: 'evidence' }),
      );
    },

    onTaskChanged({ workspaceId, missionId, task, at }) {
      const detail = `onTaskChanged: ${task.id} -> ${task.status}`;
      queue(() => store.logEvent({ at, kind: 'ingest', workspaceId, missionId, detail, hits: null }));
    },

    onMissionFinished({ workspaceId, mission: { id: missionId, name, usd, startedAt, summary }, outcome, at }) {
      queue(() => {
        const before =
          store.getMissionEpisode(missionId) ??
          newEpisode({ workspaceId, missionId, cardId: null, title: name, startedAt });
        const end = { outcome, costUsd: usd, finishedAt: at, summary: summary ?? before.summary };
        store.upsertEpisode({ ...before, title: name, ...end });
        for (const card of store.listEpisodes({ workspaceId, missionId, outcome: 'open', limit: 1000 })) {
          store.upsertEpisode({ ...card, outcome: 'aborted', finishedAt: at });
        }
      });
    },
  };
};
