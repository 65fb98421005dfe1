import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const IntegrationProvider = z.enum(['supabase', 'vercel']);
export type IntegrationProvider = z.infer<typeof IntegrationProvider>;

/** A sign-in at a provider that the person finishes in the browser. It never carries a code, verifier or token. */
export const IntegrationAuthRequest = z.object({
  id: z.string(),
  connectionId: z.string(),
  provider: IntegrationProvider,
  authorizeUrl: z.string(),
  state: z.string(), // comes back on the redirect and alone authenticates it
  status: z.enum(['pending', 'completed', 'expired', 'failed']),
  createdAt: epochMs(),
  expiresAt: epochMs(),
  redirectUri: z.string(),
  evuHost: z.string(),
  message: z.string(),
  user: z.string().nullable(), // who signed in, once known
});
export type IntegrationAuthRequest = z.infer<typeof IntegrationAuthRequest>;
