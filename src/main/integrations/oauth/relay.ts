import { createHash, randomBytes } from 'node:crypto';
import { hostname } from 'node:os';
import type { FigmaAuthRequest, FigmaAuthStatus } from '@halvek/shared/domain/integrations';
import { safeEqual } from '../../common/safeEqual.ts';
import { badRequest, notFound } from '../../companion/http.ts';
import type { Notices } from '../../state/notices/index.ts';
import { type Caller, redirectUriFor } from './callbackBase.ts';
import type { Client, Provider } from './providers.ts';
import { AuthorizationServer } from './server.ts';
import type { OAuthTokenStore } from './tokenStore.ts';

const AUTH_TTL_MS = 10 * 60_000;
const REFRESH_SKEW_MS = 15 * 60_000;
const SWEEP_MS = 60_000;
const NO_CODE = 'Body must be {"code": "…"} or {"redirectUrl": "…"}.';

/** What the requests of all providers have in common. It never holds a code, verifier or token. */
export type AuthRequest = Omit<FigmaAuthRequest, 'sourceId' | 'mode'>;

/** A design source or a connection. */
export interface Grantee {
  id: string;
  name: string;
  /** Why it needs no authorisation; null when it does. */
  notApplicable: string | null;
}

interface RelayOptions<Fields> {
  provider: Provider;
  /** Fails for an unknown id. */
  grantee(id: string): Grantee;
  grantees(): Grantee[];
  /** What this provider's requests hold besides the common fields. */
  fieldsOf(granteeId: string): Fields;
  push(request: AuthRequest & Fields): void;
  notify: Notices['notify'];
  oauth: OAuthTokenStore;
  bridgePort(): number;
  env: NodeJS.ProcessEnv;
}

interface Entry {
  granteeId: string;
  request: AuthRequest;
  /** Only while the request is pending and its code has not come. */
  secret: (Client & { verifier: string }) | null;
}

/**
 * Gets tokens from one provider by the authorization-code grant with PKCE, and keeps them fresh. The person's browser
 * may be on another machine: the code comes back by the redirect, or they paste it.
 */
export class AuthRelay<Fields> {
  readonly provider: Provider;
  readonly #options: RelayOptions<Fields>;
  readonly #server: AuthorizationServer;
  readonly #entries = new Map<string, Entry>();
  #sweeping: Promise<void> | null = null;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: RelayOptions<Fields>) {
    this.provider = options.provider;
    this.#options = options;
    this.#server = new AuthorizationServer(options.provider);
  }

  async start(granteeId: string, callbackBaseUrl?: string, caller: Caller = {}): Promise<AuthRequest & Fields> {
    const { provider, oauth, env } = this.#options;
    const { notApplicable } = this.#options.grantee(granteeId);
    if (notApplicable) throw provider.refusal(409, 'NOT_APPLICABLE', notApplicable);
    const redirectUri = redirectUriFor(provider, callbackBaseUrl, caller, { env, port: this.#options.bridgePort() });
    const link = new URL((await this.#server.endpoints()).authorize);
    const earlier = oauth.get(granteeId);
    const registered = earlier?.clientId && earlier.redirectUri === redirectUri ? earlier : null;
    const { clientId, clientSecret } = provider.client ?? registered ?? (await this.#server.register(redirectUri));

    const [state, verifier] = [randomBytes(24).toString('base64url'), randomBytes(48).toString('base64url')];
    const query = {
      client_id: clientId,
      response_type: 'code',
      redirect_uri: redirectUri,
      scope: provider.scope,
      state,
      code_challenge: createHash('sha256').update(verifier).digest('base64url'),
      code_challenge_method: 'S256',
      resource: provider.resource,
    };
    for (const [name, value] of Object.entries(query)) if (value) link.searchParams.set(name, value);

    for (const older of this.#entriesOf(granteeId)) {
      this.#end(older, 'expired', 'Superseded by a newer authorization request.');
    }
    const createdAt = Date.now();
    const request: AuthRequest = {
      id: randomBytes(12).toString('hex'),
      authorizeUrl: link.href,
      state,
      status: 'pending',
      createdAt,
      expiresAt: createdAt + AUTH_TTL_MS,
      redirectUri,
      evuHost: hostname(),
      message: 'Open the link, authorize in your browser, then come back — the authorization is relayed to the Evu.',
      user: null,
    };
    const entry = { granteeId, request, secret: { clientId, clientSecret, verifier } };
    this.#entries.set(request.id, entry);
    this.#options.push(this.#copyOf(entry));
    return this.#copyOf(entry);
  }

  /** The pending request, else the latest; without an id, among those of all. */
  current(granteeId?: string): (AuthRequest & Fields) | null {
    this.#expireStale();
    const entries = this.#entriesOf(granteeId);
    const entry = entries.find(({ request }) => request.status === 'pending') ?? entries.at(-1);
    return entry ? this.#copyOf(entry) : null;
  }

  get(id: string): AuthRequest & Fields {
    return this.#copyOf(this.#require(id));
  }

  /** The state is all that authenticates it. */
  async handleCallback(query: URLSearchParams): Promise<AuthRequest & Fields> {
    this.#expireStale();
    const state = query.get('state') ?? '';
    const entry = this.#entriesOf().find(
      ({ request }) => request.status === 'pending' && safeEqual(request.state, state),
    );
    if (!entry) throw this.provider.refusal(400, 'BAD_STATE', 'Unknown or already used authorization state.');
    const [error, code] = [query.get('error'), query.get('code')];
    if (error) return this.#refused(entry, [error, query.get('error_description')].filter(Boolean).join(' — '));
    if (!code) throw this.provider.refusal(400, 'BAD_REQUEST', 'The callback carried no authorization code.');
    return this.#exchange(entry, code);
  }

  /** With what the person has pasted: the code, or the whole address that their browser was sent to. */
  async complete(id: string, pasted: { code?: string | undefined; redirectUrl?: string | undefined }) {
    if (pasted.code === undefined && pasted.redirectUrl === undefined) throw badRequest(NO_CODE);
    const { provider } = this;
    const entry = this.#require(id);
    const { status, state } = entry.request;
    if (status !== 'pending')
      throw provider.refusal(409, 'NOT_PENDING', `Authorization request is ${status} — start a new one.`);
    let code = pasted.code?.trim();
    const address = pasted.redirectUrl || (code && /^https?:\/\//i.test(code) && code);
    if (address) {
      const query = URL.parse(address.trim())?.searchParams;
      if (!query) throw provider.refusal(400, 'BAD_REQUEST', '"redirectUrl" is not a valid URL.');
      if (!safeEqual(state, query.get('state') ?? '')) {
        throw provider.refusal(400, 'BAD_STATE', 'The pasted URL belongs to a different authorization request.');
      }
      const error = query.get('error');
      if (error) return this.#refused(entry, error);
      code = query.get('code') ?? '';
    }
    if (!code) throw provider.refusal(400, 'BAD_REQUEST', NO_CODE);
    return this.#exchange(entry, code);
  }

  revoke(granteeId: string): Promise<void> {
    return this.#options.oauth.delete(this.#options.grantee(granteeId).id);
  }

  /** Never two at a time: a server takes the second use of a refresh token for theft, and revokes the whole grant. */
  sweep(): Promise<void> {
    this.#expireStale();
    return (this.#sweeping ??= this.#refreshAll().finally(() => (this.#sweeping = null)));
  }

  /** Begins at once, as tokens run out while the app is closed. */
  startRefreshLoop(): void {
    this.#timer ??= setInterval(() => void this.sweep(), SWEEP_MS).unref();
    void this.sweep();
  }

  /** Waits for a refresh under way: its answer holds the only token that is still good. */
  async stopRefreshLoop(): Promise<void> {
    clearInterval(this.#timer);
    await this.#sweeping;
    await this.#options.oauth.saveRest();
  }

  async #refreshAll(): Promise<void> {
    for (const { id, notApplicable } of this.#options.grantees()) {
      if (notApplicable) continue;
      await this.#ensureFresh(id).catch((error: Error) =>
        console.warn(`[${this.provider.name}-auth] refresh failed for ${id}: ${error.message}`),
      );
    }
    await this.#options.oauth.saveRest();
  }

  async #ensureFresh(granteeId: string): Promise<void> {
    const { oauth } = this.#options;
    const record = oauth.get(granteeId);
    if (!record?.refreshToken || record.expiresAt === null || record.expiresAt - Date.now() > REFRESH_SKEW_MS) return;
    const grant = { grant_type: 'refresh_token', refresh_token: record.refreshToken };
    const { accessToken, refreshToken, lifetimeMs } = await this.#server.tokens(record, grant);
    if (oauth.get(granteeId) !== record) return; // revoked meanwhile, or authorised anew
    await oauth.set(granteeId, {
      ...record,
      accessToken,
      refreshToken: refreshToken ?? record.refreshToken,
      expiresAt: lifetimeMs && Date.now() + lifetimeMs,
    });
  }

  async #exchange(entry: Entry, code: string): Promise<AuthRequest & Fields> {
    const { provider, oauth } = this.#options;
    const { secret, request } = entry;
    if (!secret) throw provider.refusal(409, 'NOT_PENDING', 'Authorization request is no longer pending.');
    entry.secret = null; // before the wait, so that it is exchanged once
    const { verifier, ...client } = secret;
    const { redirectUri } = request;
    try {
      const grant = { grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier };
      const {
        accessToken,
        refreshToken,
        lifetimeMs,
        scope = provider.scope,
      } = await this.#server.tokens(client, grant);
      const expiresAt = lifetimeMs && Date.now() + lifetimeMs;
      const user = await this.#server.whoAmI(accessToken);
      const record = { accessToken, refreshToken, expiresAt, ...client, redirectUri, scope, user };
      await oauth.set(entry.granteeId, { ...record, authorizedAt: Date.now() });
      request.user = user;
      this.#end(entry, 'completed', `Authorized on ${provider.label}${user ? ` as ${user}` : ''}.`);
    } catch (error) {
      this.#end(entry, 'failed', `Could not exchange the authorization code: ${(error as Error).message}`);
    }
    return this.#copyOf(entry);
  }

  #refused(entry: Entry, reason: string): AuthRequest & Fields {
    this.#end(entry, 'failed', `${this.provider.label} refused the authorization: ${reason}`);
    return this.#copyOf(entry);
  }

  #end(entry: Entry, status: Exclude<FigmaAuthStatus, 'pending'>, message: string): void {
    const { request, granteeId } = entry;
    if (request.status !== 'pending') return;
    Object.assign(request, { status, message });
    entry.secret = null;
    this.#options.push(this.#copyOf(entry));
    const { name, label, noticeField } = this.provider;
    if (status !== 'expired') {
      const called = this.#options.grantees().find(({ id }) => id === granteeId)?.name ?? granteeId;
      const level = status === 'completed' ? 'info' : 'warn';
      this.#options.notify(`${label} (${called}): ${message}`, level, { [noticeField]: request.id });
    }
    console.info(`[${name}-auth] ${request.id} ${status}`);
  }

  #expireStale(): void {
    for (const entry of this.#entries.values()) {
      if (entry.request.expiresAt <= Date.now())
        this.#end(entry, 'expired', 'The authorization link expired — start again.');
    }
  }

  #require(id: string): Entry {
    this.#expireStale();
    const entry = this.#entries.get(id);
    if (!entry) throw notFound(`Authorization request "${id}" does not exist.`);
    return entry;
  }

  #entriesOf(granteeId?: string): Entry[] {
    return [...this.#entries.values()].filter((entry) => !granteeId || entry.granteeId === granteeId);
  }

  #copyOf({ request: { id, ...rest }, granteeId }: Entry): AuthRequest & Fields {
    return { id, ...this.#options.fieldsOf(granteeId), ...rest };
  }
}
