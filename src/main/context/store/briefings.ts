/** What panes were given: briefings, the characters of their searches, and the briefs of recycled maestros. */
import { randomUUID } from 'node:crypto';
import type { Briefing } from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextEngineChanged, ContextRecycle } from '@halvek/shared/domain/contextEngine/knowledge';
import { parseStored } from '../../state/repository/rows.ts';
import { columnsOf, type Connection, LIST, where } from './connection.ts';
import type { ContextStore } from './contract.ts';
import { storedList } from './storedList.ts';

export type OnSaved = (change: Partial<ContextEngineChanged>) => void;

const BRIEFING = columnsOf(`id requestJson text tokensEstimate sectionsJson sourcesJson omittedJson warningsJson
  createdAt paneId measuredContextTokens`);
type Json = 'request' | 'sections' | 'sources' | 'omitted' | 'warnings';
type Row = Omit<Briefing, Json> & Record<`${Json}Json`, string>;

const RECYCLE = columnsOf('id missionId at contextTokens limit briefText briefTokens outcome reason');

/** Whoever writes a briefing or a recycle, `onSaved` hears of it: a screen lists them. */
export const briefingStore = (file: Connection, onSaved: OnSaved) => {
  const listBriefings: ContextStore['listBriefings'] = ({ workspaceId, missionId, paneId, limit }) =>
    file.read([], () => {
      const { sql, values } = where({
        'workspace_id = ?': workspaceId,
        'mission_id = ?': missionId,
        'pane_id = ?': paneId,
      });
      return file
        .all<Row>(`SELECT ${BRIEFING} FROM ctx_briefings ${sql} ORDER BY created_at DESC, id LIMIT ?`, ...values, limit)
        .map(({ requestJson, sectionsJson, sourcesJson, omittedJson, warningsJson, ...row }): Briefing => ({
          ...row,
          request: (parseStored(requestJson) ?? {}) as Briefing['request'],
          sections: storedList(sectionsJson),
          sources: storedList(sourcesJson),
          omitted: storedList(omittedJson),
          warnings: storedList(warningsJson),
        }));
    });

  const pilotCharsUsed = (paneId: string) =>
    file.read(0, () => file.value('SELECT chars_used FROM ctx_pilot_budget WHERE pane_id = ?', paneId) ?? 0);

  return {
    listBriefings,
    latestBriefingForPane: (paneId: string) => listBriefings({ paneId, limit: 1 })[0] ?? null,
    hasBriefing: (id: string) =>
      file.read(false, () => file.value('SELECT 1 FROM ctx_briefings WHERE id = ?', id) === 1),

    saveBriefing: ({ request, ...briefing }: Briefing): void => {
      const cells = {
        id: briefing.id,
        workspace_id: request.workspaceId,
        mission_id: request.missionId,
        card_id: request.cardId ?? null,
        pane_id: briefing.paneId ?? request.paneId ?? null,
        request_json: JSON.stringify(request),
        text: briefing.text,
        tokens_estimate: briefing.tokensEstimate,
        sections_json: JSON.stringify(briefing.sections),
        sources_json: JSON.stringify(briefing.sources),
        omitted_json: JSON.stringify(briefing.omitted),
        warnings_json: JSON.stringify(briefing.warnings),
        measured_context_tokens: briefing.measuredContextTokens,
        created_at: briefing.createdAt,
      };
      file.insert('ctx_briefings', cells, ['id']);
      onSaved({ kind: 'briefing', workspaceId: request.workspaceId, missionId: request.missionId });
    },

    setBriefingMeasured(briefingId: string, contextTokens: number): void {
      file.run('UPDATE ctx_briefings SET measured_context_tokens = ? WHERE id = ?', contextTokens, briefingId);
    },

    listRecycles: ({ missionIds, limit }: Parameters<ContextStore['listRecycles']>[0]) =>
      file.read([], () => {
        const { sql, values } = where({ [`mission_id IN ${LIST}`]: JSON.stringify(missionIds) });
        return file.all<ContextRecycle>(
          `SELECT ${RECYCLE} FROM ctx_recycles ${sql} ORDER BY at DESC, id LIMIT ?`,
          ...values,
          limit,
        );
      }),

    insertRecycle: (recycle: Omit<ContextRecycle, 'id'>): ContextRecycle => {
      const id = randomUUID();
      file.insert('ctx_recycles', {
        id,
        mission_id: recycle.missionId,
        at: recycle.at,
        context_tokens: recycle.contextTokens,
        limit: recycle.limit,
        brief_text: recycle.briefText,
        brief_tokens: recycle.briefTokens,
        outcome: recycle.outcome,
        reason: recycle.reason,
      });
      onSaved({ kind: 'recycle', missionId: recycle.missionId });
      return { ...recycle, id };
    },

    pilotCharsUsed,
    addPilotChars(paneId: string, chars: number): number {
      file.run(
        `INSERT INTO ctx_pilot_budget (pane_id, chars_used, updated_at) VALUES (?1, ?2, ?3)
         ON CONFLICT DO UPDATE SET chars_used = chars_used + ?2, updated_at = ?3`,
        paneId,
        chars,
        file.now(),
      );
      return pilotCharsUsed(paneId);
    },

    clearPilotBudget: (paneId: string) =>
      file.quietly(() => file.run('DELETE FROM ctx_pilot_budget WHERE pane_id = ?', paneId)),
  };
};
