/** Who may reach the bridge: from which pages, with which token, on which routes. */
import { randomBytes } from 'node:crypto';
import { safeEqual } from '../common/safeEqual.ts';
import { routePattern } from './http.ts';

export const DEFAULT_ALLOWED_ORIGINS = ['http://localhost:3000', 'http://127.0.0.1:3000'];

export const parseOrigins = (raw: string | undefined): string[] => {
  const origins = (raw ?? '').split(',').flatMap((item) => item.trim().replace(/\/+$/, '') || []);
  return origins.length > 0 ? origins : [...DEFAULT_ALLOWED_ORIGINS];
};

const PLUGIN_TOKEN_ROUTES = [
  'GET /api/health',
  'GET /api/catalog',
  'GET /api/events',
  'GET /api/missions',
  'POST /api/missions',
  'POST /api/attachments',
  'GET /api/missions/:id',
  'GET /api/missions/:id/messages',
  'GET /api/missions/:id/audit',
  'POST /api/missions/:id/messages',
  'POST /api/missions/:id/control',
].map(routePattern);

export const isPluginTokenRoute = (route: string): boolean =>
  PLUGIN_TOKEN_ROUTES.some((pattern) => pattern.test(route));

/** The person's browser comes back here from a provider's login page, without any token of ours. */
export const UNAUTHENTICATED_ROUTES = ['figma', 'supabase', 'vercel'].map(
  (provider) => `GET /api/integrations/${provider}/auth/callback`,
);

type Principal = { kind: 'full'; label?: undefined } | { kind: 'scoped'; label: string };

const newToken = () => randomBytes(24).toString('hex');

/** The full token, which stands for the person, and one for each plug-in. */
export class AccessTokens {
  readonly #full: string;
  readonly #scoped = new Map<string, string>();

  /** Without a token, one is made that nobody learns. */
  constructor(full?: string) {
    this.#full = full || newToken();
  }

  issue(label: string): string {
    const token = newToken();
    this.#scoped.set(label, token);
    return token;
  }

  revoke(label: string): void {
    this.#scoped.delete(label);
  }

  revokeAll(): void {
    this.#scoped.clear();
  }

  authenticate(supplied: string | null): Principal | null {
    if (!supplied) return null;
    if (safeEqual(supplied, this.#full)) return { kind: 'full' };
    const [match] = [...this.#scoped].filter(([, token]) => safeEqual(supplied, token)); // all, so that time tells nothing
    return match ? { kind: 'scoped', label: match[0] } : null;
  }
}
