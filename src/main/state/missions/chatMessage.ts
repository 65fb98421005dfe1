import { z } from 'zod';

/** One line of a mission's conversation, as the phone and the web show it. */
export const MissionChatMessage = z.object({
  id: z.string(),
  missionId: z.string(),
  at: z.number(),
  role: z.enum(['user', 'maestro', 'system']),
  kind: z.enum(['message', 'brief', 'plan', 'task', 'status', 'summary', 'notify']),
  text: z.string(),
  level: z.enum(['info', 'warn', 'error']).optional(),
  /** Programs read the status here, never in the text. */
  meta: z
    .object({ taskId: z.string(), status: z.string(), cardId: z.string(), paneId: z.string() })
    .partial()
    .optional(),
  attachments: z.array(z.object({ id: z.string(), name: z.string(), mime: z.string(), size: z.number() })).optional(),
});
export type MissionChatMessage = z.infer<typeof MissionChatMessage>;
