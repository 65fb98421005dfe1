import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { SaasBridgeError } from '../common/saasBridgeError.ts';
import type { AppState } from '../state/index.ts';
import { isPluginTokenRoute, AccessTokens, UNAUTHENTICATED_ROUTES } from './access.ts';
import type { EventStream } from './events.ts';
import { badRequest, type BridgeRoute, notFound, routeOf, sendFailure } from './http.ts';

interface BridgeOptions {
  /** 0: any free one. */
  port: number;
  token: string | undefined;
  origins: readonly string[];
  /** The first that answers ends a request. */
  routes: readonly BridgeRoute[];
  durably: AppState['durably'];
  events: EventStream;
}

/** The HTTP server on the loopback interface through which a web companion and plug-ins follow and drive the app. */
export class SaasBridge {
  /** 0 until it listens. */
  port = 0;
  readonly #options: BridgeOptions;
  readonly #tokens: AccessTokens;
  readonly #server = createServer((request, response) => {
    this.#handle(request, response).catch((error: unknown) => refuse(request, response, error));
  });

  constructor(options: BridgeOptions) {
    this.#options = options;
    this.#tokens = new AccessTokens(options.token);
  }

  async start(): Promise<void> {
    await once(this.#server.listen(this.#options.port, '127.0.0.1'), 'listening');
    this.port = (this.#server.address() as AddressInfo).port;
    console.info(`[saas-bridge] listening on http://127.0.0.1:${this.port}`);
  }

  async stop(): Promise<void> {
    this.#options.events.close();
    this.#tokens.revokeAll();
    const closed = new Promise((resolve) => this.#server.close(resolve));
    this.#server.closeAllConnections(); // a stalled reader or a half-sent upload would hold it for minutes
    await closed;
  }

  /** A token that reaches the missions only. It takes the place of the label's last one. */
  issueToken(label: string): string {
    this.revokeToken(label);
    return this.#tokens.issue(label);
  }

  revokeToken(label: string): void {
    this.#tokens.revoke(label);
    this.#options.events.endStreamsOf(label);
  }

  async #handle(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const { origin, authorization } = request.headers;
    const isPreflight = request.method === 'OPTIONS';
    if (origin !== undefined) {
      if (!this.#options.origins.includes(origin)) {
        if (isPreflight) return void response.writeHead(403).end();
        const message = `Origin "${origin}" is not allowed — set EVU_BRIDGE_ORIGINS to allow it.`;
        throw new SaasBridgeError(403, 'ORIGIN_NOT_ALLOWED', message);
      }
      response.setHeader('Access-Control-Allow-Origin', origin);
      response.setHeader('Vary', 'Origin');
      response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type');
      response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, DELETE, OPTIONS');
    }
    if (isPreflight) return void response.writeHead(204).end();

    const url = URL.parse(request.url!, `http://127.0.0.1:${this.port}`);
    if (!url) throw badRequest('Malformed URL.');
    const route = routeOf(request, url);
    const principal = this.#tokens.authenticate(
      authorization?.startsWith('Bearer ') ? authorization.slice('Bearer '.length) : url.searchParams.get('token'),
    );
    if (!principal && !UNAUTHENTICATED_ROUTES.includes(route)) {
      const message = 'Missing or invalid token — pass "Authorization: Bearer <token>" or "?token=<token>".';
      throw new SaasBridgeError(401, 'UNAUTHORIZED', message);
    }
    if (principal?.kind === 'scoped' && !isPluginTokenRoute(route)) {
      const message = 'This token is scoped to missions (create / follow); it cannot reach this route.';
      throw new SaasBridgeError(403, 'FORBIDDEN', message);
    }

    const { routes, durably } = this.#options;
    for (const answer of routes) if (await answer(request, response, url, principal?.label, durably)) return;
    throw notFound(`No route for ${route}.`);
  }
}

const refuse = (request: IncomingMessage, response: ServerResponse, error: unknown) => {
  if (response.headersSent) return void response.destroy();
  const failure =
    error instanceof SaasBridgeError
      ? error
      : new SaasBridgeError(500, 'INTERNAL', error instanceof Error ? error.message : String(error));
  if (failure.status === 413 && !request.complete) response.setHeader('Connection', 'close'); // the rest stays unread
  sendFailure(response, failure);
};
