import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const MemoryScope = z.enum(['mission', 'workspace']);
export type MemoryScope = z.infer<typeof MemoryScope>;

/** A note that the maestro keeps under a key. */
export const MemoryEntry = z.object({
  key: z.string(), // unique within its workspace, whatever the scope
  value: z.string(),
  scope: MemoryScope,
  missionId: z.string().nullable(), // the mission that wrote it
  workspaceId: z.string().optional(), // absent: nobody knows whose it is, and all may read it
  updatedAt: epochMs(),
});
export type MemoryEntry = z.infer<typeof MemoryEntry>;

/** The note under a key as a workspace has it; one that belongs to nobody serves where there is none. */
export const findNote = (notes: readonly MemoryEntry[], key: string, workspaceId?: string): MemoryEntry | undefined =>
  notes.find((note) => note.key === key && note.workspaceId === workspaceId) ??
  notes.find((note) => note.key === key && (!note.workspaceId || !workspaceId));
