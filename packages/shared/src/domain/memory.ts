import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const MemoryScope = z.enum(['mission', 'workspace']);
export type MemoryScope = z.infer<typeof MemoryScope>;

/** A note that the maestro keeps under a key. */
export const MemoryEntry = z.object({
  key: z.string(), // unique, whatever the scope
  value: z.string(),
  scope: MemoryScope,
  missionId: z.string().nullable(), // the mission that wrote it
  updatedAt: epochMs(),
});
export type MemoryEntry = z.infer<typeof MemoryEntry>;
