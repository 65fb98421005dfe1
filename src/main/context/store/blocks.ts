import { randomUUID } from 'node:crypto';
import type { ContextBlock, ContextBlockLabel } from '@halvek/shared/domain/contextEngine/knowledge';
import { columnsOf, type Connection } from './connection.ts';
import type { NewBlock } from './contract.ts';

const COLUMNS = columnsOf('id workspaceId missionId label description value limit readOnly source updatedAt');
const OF_OWNER = "WHERE workspace_id = ? AND IFNULL(mission_id, '') = ?";

export const blockStore = (file: Connection) => {
  const select = (rest: string, ...values: string[]): ContextBlock[] =>
    file
      .all<Omit<ContextBlock, 'readOnly'> & { readOnly: number }>(
        `SELECT ${COLUMNS} FROM ctx_blocks ${rest}`,
        ...values,
      )
      .map((row) => ({ ...row, readOnly: row.readOnly !== 0 }));
  const byKey = (workspaceId: string, missionId: string | null, label: ContextBlockLabel) =>
    select(`${OF_OWNER} AND label = ?`, workspaceId, missionId ?? '', label)[0] ?? null;

  return {
    getBlocks: (workspaceId: string, missionId: string | null) =>
      file.read([], () => select(`${OF_OWNER} ORDER BY label`, workspaceId, missionId ?? '')),
    getBlock: (...key: Parameters<typeof byKey>) => file.read(null, () => byKey(...key)),
    getBlockById: (id: string) => file.read(null, () => select('WHERE id = ?', id)[0] ?? null),

    upsertBlock({ workspaceId, missionId, label, ...block }: NewBlock): ContextBlock {
      const cells = {
        id: byKey(workspaceId, missionId, label)?.id ?? block.id ?? randomUUID(),
        workspace_id: workspaceId,
        mission_id: missionId,
        label,
        description: block.description,
        value: block.value,
        limit: block.limit,
        read_only: Number(block.readOnly),
        source: block.source,
        updated_at: file.now(),
      };
      file.insert('ctx_blocks', cells, ['id']);
      return byKey(workspaceId, missionId, label)!;
    },
  };
};
