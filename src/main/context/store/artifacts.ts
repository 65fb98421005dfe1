import { randomUUID } from 'node:crypto';
import { CONTEXT_ARTIFACT_MAX_BODY } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';
import { tokenisePaths } from '../search/tokens.ts';
import { columnsOf, type Connection, where } from './connection.ts';
import type { ContextArtifactSummary, ContextArtifactView, ContextStore, NewArtifact } from './contract.ts';

const SUMMARY = columnsOf('id title body kind cardId createdAt');
const VIEW = `${SUMMARY}, ${columnsOf('workspaceId missionId source path')}`;

export const artifactStore = (file: Connection) => ({
  listArtifacts: ({ missionId, cardId, kind, limit }: Parameters<ContextStore['listArtifacts']>[0]) =>
    file.read([], () => {
      const { sql, values } = where({ 'mission_id = ?': missionId, 'card_id = ?': cardId, 'kind = ?': kind });
      return file.all<ContextArtifactSummary>(
        `SELECT ${SUMMARY} FROM ctx_artifacts ${sql} ORDER BY created_at DESC, id LIMIT ?`,
        ...values,
        limit,
      );
    }),

  getArtifact: (id: string): ContextArtifactView | null =>
    file.read(null, () => {
      type Row = Omit<ContextArtifactView, 'paths'> & { path: string | null };
      const [row] = file.all<Row>(`SELECT ${VIEW} FROM ctx_artifacts WHERE id = ?`, id);
      if (!row) return null;
      const { path, ...view } = row;
      return { ...view, paths: path === null ? [] : [path] };
    }),

  insertArtifact({ id = randomUUID(), body, path, ...artifact }: NewArtifact): string {
    file.insert('ctx_artifacts', {
      id,
      workspace_id: artifact.workspaceId,
      mission_id: artifact.missionId,
      card_id: artifact.cardId,
      kind: artifact.kind,
      title: artifact.title,
      body: cutText(body, CONTEXT_ARTIFACT_MAX_BODY),
      truncated: Number(artifact.truncated || body.length > CONTEXT_ARTIFACT_MAX_BODY),
      paths_text: tokenisePaths([path ?? '']),
      path,
      mime_type: artifact.mimeType,
      source: artifact.source,
      created_at: file.now(),
    });
    return id;
  },
});
