import { z } from 'zod';
import { epochMs } from '../schema.ts';
import { FigmaSource, SupabaseConnection, VercelConnection } from './integrations.ts';

/** A project folder that the user has opened. */
export const Workspace = z.object({
  id: z.string(),
  path: z.string(), // one workspace per folder
  name: z.string(),
  createdAt: epochMs(),
  lastOpenedAt: epochMs(),
  closed: z.boolean().optional(), // its tab is gone, its missions stay; an open one has no such field
  skillReviewOfferedAt: epochMs().nullable().default(null),
  figmaSources: z.array(FigmaSource).default(() => []),
  supabaseConnections: z.array(SupabaseConnection).default(() => []),
  vercelConnections: z.array(VercelConnection).default(() => []),
  appUrl: z.string().nullish(), // the address of the running app
});
export type Workspace = z.infer<typeof Workspace>;
