/** What the relay of an agent and the app say to each other: one JSON object a line, replies in any order. */
import { z } from 'zod';

/** For whom a relay speaks. The app writes it on the relay's command line, and signs it with the token. */
export const RelayIdentity = z.object({
  missionId: z.string().optional(),
  paneId: z.string().optional(),
  halvek: z.boolean().optional(),
  botId: z.string().optional(),
  server: z.string().optional(),
});
export type RelayIdentity = z.infer<typeof RelayIdentity>;

export const RelayFrame = RelayIdentity.extend({
  id: z.number(),
  method: z.enum([
    'listTools',
    'callTool', // params: name, arguments
    'cancelCall', // params: id of the call; has no reply of its own
  ]),
  token: z.string(),
  params: z.record(z.string(), z.unknown()).optional(),
});
export type RelayFrame = z.infer<typeof RelayFrame>;

export type BridgeAnswer = { ok: true; result: unknown } | { ok: false; code: string; message: string };
export type BridgeReply = { id: number } & BridgeAnswer;

/** A tool as the relay lists it to its agent. */
export type ListedTool = { name: string; title: string; description: string; inputSchema: Record<string, unknown> };
