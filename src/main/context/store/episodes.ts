import { randomUUID } from 'node:crypto';
import type { SQLInputValue } from 'node:sqlite';
import type { ContextEpisode, ContextTouchedFile } from '@halvek/shared/domain/contextEngine/knowledge';
import { tokenisePaths } from '../search/tokens.ts';
import { columnsOf, type Connection, LIST, listOf, where } from './connection.ts';
import type { ContextCardOutcome, EpisodeFilter, NewEpisode } from './contract.ts';

const COLUMNS =
  columnsOf(`id workspaceId missionId kind cardId taskId title description columnRole assigneePaneId adapter
  model outcome qaRoundTrips blockedCount costUsd requests contextPeak startedAt finishedAt lastReport summary updatedAt`);
const BY_KEY = "WHERE mission_id = ? AND IFNULL(card_id, '') = ? AND kind = ?";

export const episodeStore = (file: Connection) => {
  const filesOf = (id: string) =>
    file.all<ContextTouchedFile>('SELECT path, mode FROM ctx_episode_files WHERE episode_id = ? ORDER BY path', id);
  const select = (rest: string, ...values: SQLInputValue[]): ContextEpisode[] =>
    file
      .all<Omit<ContextEpisode, 'filesTouched'>>(`SELECT ${COLUMNS} FROM ctx_episodes ${rest}`, ...values)
      .map((row) => ({ ...row, filesTouched: filesOf(row.id) }));
  const byId = (id: string) => select('WHERE id = ?', id)[0] ?? null;
  const byKey = (missionId: string, cardId: string | null, kind: ContextEpisode['kind']) =>
    select(BY_KEY, missionId, cardId ?? '', kind)[0] ?? null;
  const indexFiles = (id: string, at = file.now()) => {
    const paths = tokenisePaths(filesOf(id).map(({ path }) => path));
    file.run('UPDATE ctx_episodes SET paths_text = ?, updated_at = ? WHERE id = ?', paths, at, id);
  };

  /** A file that was written once stays written. */
  const addFile = (episodeId: string, { path, mode }: ContextTouchedFile) =>
    file.run(
      `INSERT INTO ctx_episode_files (episode_id, path, mode) VALUES (?, ?, ?)
       ON CONFLICT DO UPDATE SET mode = 'write' WHERE excluded.mode = 'write'`,
      episodeId,
      path,
      mode,
    );

  return {
    listEpisodes: ({ workspaceId, missionId, cardId, outcome, endedCards, paths, limit }: EpisodeFilter) =>
      file.read([], () => {
        const { sql, values } = where({
          'workspace_id = ?': workspaceId,
          'mission_id = ?': missionId,
          'card_id = ?': cardId,
          'outcome = ?': outcome,
          "(kind = 'card' AND outcome <> 'open')": endedCards,
          [`id IN (SELECT episode_id FROM ctx_episode_files WHERE path IN ${LIST})`]: listOf(paths),
        });
        return select(`${sql} ORDER BY updated_at DESC, id LIMIT ?`, ...values, limit);
      }),

    getEpisode: (id: string) => file.read(null, () => byId(id)),
    getEpisodeByCard: (missionId: string, cardId: string) => file.read(null, () => byKey(missionId, cardId, 'card')),
    getMissionEpisode: (missionId: string) => file.read(null, () => byKey(missionId, null, 'mission')),

    cardOutcomes: (workspaceId: string) =>
      file.read([], () =>
        file.all<ContextCardOutcome>(
          `SELECT ${columnsOf('cardId assigneePaneId outcome costUsd')} FROM ctx_episodes
           WHERE workspace_id = ? AND kind = 'card' AND card_id IS NOT NULL`,
          workspaceId,
        ),
      ),

    /** Writes every field: to change one, pass the whole episode. Files that it does not list stay. */
    upsertEpisode: (episode: NewEpisode): ContextEpisode =>
      file.transaction(() => {
        const stored = (episode.id && byId(episode.id)) || byKey(episode.missionId, episode.cardId, episode.kind);
        const id = stored?.id ?? episode.id ?? randomUUID();
        const cells = {
          id,
          workspace_id: episode.workspaceId,
          mission_id: episode.missionId,
          kind: episode.kind,
          card_id: episode.cardId,
          task_id: episode.taskId,
          title: episode.title,
          description: episode.description ?? '',
          column_role: episode.columnRole,
          assignee_pane_id: episode.assigneePaneId,
          adapter: episode.adapter,
          model: episode.model,
          outcome: episode.outcome,
          qa_round_trips: episode.qaRoundTrips ?? 0,
          blocked_count: episode.blockedCount ?? 0,
          cost_usd: episode.costUsd ?? 0,
          requests: episode.requests ?? 0,
          context_peak: episode.contextPeak ?? 0,
          started_at: episode.startedAt,
          finished_at: episode.finishedAt,
          last_report: episode.lastReport,
          summary: episode.summary,
          updated_at: file.now(),
        };
        file.insert('ctx_episodes', cells, ['id']);
        for (const { path, mode } of episode.filesTouched ?? []) {
          file.insert('ctx_episode_files', { episode_id: id, path, mode }, ['episode_id', 'path']);
        }
        if (episode.filesTouched?.length) indexFiles(id);
        return byId(id)!;
      }),

    /** Cards go with their files, by former name and new one. */
    renameEpisodeFiles(workspaceId: string, renamed: ReadonlyMap<string, string>): void {
      for (const [from, to] of renamed) {
        const found = select(
          'WHERE +workspace_id = ? AND id IN (SELECT episode_id FROM ctx_episode_files WHERE path = ?)',
          workspaceId,
          from,
        );
        for (const { id, updatedAt, filesTouched } of found) {
          file.transaction(() => {
            file.run('DELETE FROM ctx_episode_files WHERE episode_id = ? AND path = ?', id, from);
            addFile(id, { path: to, mode: filesTouched.find(({ path }) => path === from)!.mode });
            indexFiles(id, updatedAt);
          });
        }
      }
    },

    addEpisodeFiles(episodeId: string, files: readonly ContextTouchedFile[]): void {
      if (files.length === 0) return;
      file.transaction(() => {
        for (const one of files) addFile(episodeId, one);
        indexFiles(episodeId);
      });
    },
  };
};
