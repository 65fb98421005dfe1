/** What all routes of the bridge share: how they are declared, read a request and answer it. */
import { open } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { type JsonObject, objectOf } from '../common/jsonFields.ts';
import { SaasBridgeError } from '../common/saasBridgeError.ts';
import type { AppState } from '../state/index.ts';

/**
 * A set of routes: true when it has answered, false when the request is not its own. It refuses by throwing a
 * `SaasBridgeError`. Origin and token were checked before; `plugin` is the label of a scoped token.
 */
export type BridgeRoute = (
  request: IncomingMessage,
  response: ServerResponse,
  url: URL,
  plugin: string | undefined,
  durably: AppState['durably'],
) => Promise<boolean>;

export interface RouteCall {
  request: IncomingMessage;
  response: ServerResponse;
  query: URLSearchParams;
  plugin: string | undefined;
}

/** Gets the path's parameters, decoded. What it returns is the reply's data, unless it has begun a reply of its own. */
type Handler = (call: RouteCall, ...parameters: string[]) => unknown;

/** "GET /api/missions/:id" as a pattern for method and path. `:name` is one segment, `*` anything. */
export const routePattern = (route: string): RegExp =>
  new RegExp(`^${route.replaceAll('.', '\\.').replace(/:\w+/g, '([^/]+)').replace('*', '(.+)')}$`);

export const routeOf = (request: IncomingMessage, url: URL): string => `${request.method} ${url.pathname}`;

/** A set of routes from a table such as `{ 'GET /api/missions/:id': (call, id) => ({ mission }) }`. */
export const routeTable = (table: Record<string, Handler>): BridgeRoute => {
  const routes = Object.entries(table).map(([route, handler]) => ({ pattern: routePattern(route), handler }));
  return async (request, response, url, plugin, durably) => {
    for (const { pattern, handler } of routes) {
      const parameters = pattern.exec(routeOf(request, url))?.slice(1).map(decodeParameter);
      if (!parameters) continue;
      const call = { request, response, query: url.searchParams, plugin };
      const data = await durably(() => handler(call, ...parameters));
      if (!response.headersSent) sendData(response, data);
      return true;
    }
    return false;
  };
};

const decodeParameter = (text: string): string => {
  try {
    return decodeURIComponent(text);
  } catch {
    throw badRequest('Malformed URL.');
  }
};

export const badRequest = (message: string) => new SaasBridgeError(400, 'BAD_REQUEST', message);
export const notFound = (message: string) => new SaasBridgeError(404, 'NOT_FOUND', message);

/** The record of that id, or 404 with 'Pane "p1" does not exist.' */
export const requireRecord = <T extends { id: string }>(kind: string, records: readonly T[], id: string): T => {
  const found = records.find((record) => record.id === id);
  if (!found) throw notFound(`${kind} "${id}" does not exist.`);
  return found;
};

const sendJson = (response: ServerResponse, status: number, body: object) => {
  const bytes = Buffer.from(JSON.stringify(body));
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8', 'Content-Length': bytes.length });
  response.end(bytes);
};

const sendData = (response: ServerResponse, data: unknown): void => sendJson(response, 200, { ok: true, data });

export const sendFailure = (response: ServerResponse, { status, code, message }: SaasBridgeError): void =>
  sendJson(response, status, { ok: false, code, message });

/** A whole number of the query, read leniently ("12abc" is 12) and moved into its bounds. */
export const clampQuery = (raw: string | null, fallback: number, min: number, max: number): number => {
  const value = Number.parseInt(raw ?? '', 10);
  return Number.isNaN(value) ? fallback : Math.min(max, Math.max(min, value));
};

/** An empty body, and JSON that is no object, have no members. Nothing beyond `cap` bytes is read. */
export const readJsonBody = async (request: IncomingMessage, cap = 8 * 1024 * 1024): Promise<JsonObject> => {
  const chunks: Buffer[] = [];
  let size = 0;
  try {
    // The connection stays for the refusal, which closes it.
    for await (const chunk of request.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
      if ((size += chunk.length) > cap) break;
      chunks.push(chunk);
    }
  } catch {
    throw badRequest('Request aborted.');
  }
  if (size > cap) throw new SaasBridgeError(413, 'TOO_LARGE', `Request body exceeds ${cap} bytes.`);
  try {
    const value: unknown = size === 0 ? {} : JSON.parse(Buffer.concat(chunks).toString());
    return Array.isArray(value) ? {} : objectOf(value);
  } catch {
    throw new SaasBridgeError(400, 'BAD_JSON', 'Request body is not valid JSON.');
  }
};

/** A header holds Latin-1 only, so other names travel encoded beside a stand-in. */
const inlineAs = (name: string): string => {
  const plain = name.replace(/[^ -~]|["\\]/g, '_');
  if (plain === name) return `inline; filename="${name}"`;
  const encoded = encodeURIComponent(name.toWellFormed()).replace(
    /['()*]/g,
    (mark) => `%${mark.charCodeAt(0).toString(16).toUpperCase()}`,
  );
  return `inline; filename="${plain}"; filename*=UTF-8''${encoded}`;
};

/** Streams a stored attachment. */
export const sendAttachment = async (
  response: ServerResponse,
  { id, path, name, mime }: { id: string; path: string; name: string; mime: string },
): Promise<void> => {
  await using file = await open(path).catch(() => null);
  const stats = await file?.stat();
  if (!file || !stats?.isFile()) throw notFound(`The stored file for attachment "${id}" no longer exists.`);
  const type = /^[ -~]+$/.test(mime) ? mime : 'application/octet-stream';
  response.writeHead(200, {
    'Content-Type': type,
    'Content-Length': stats.size,
    'Cache-Control': 'private, no-store',
    'Content-Disposition': inlineAs(name),
    // An agent may have stored a page, and its address may hold the token. The browser's PDF viewer refuses a sandbox.
    'X-Content-Type-Options': 'nosniff',
    'Referrer-Policy': 'no-referrer',
    ...(type !== 'application/pdf' && { 'Content-Security-Policy': 'sandbox' }),
  });
  await pipeline(file.createReadStream(), response).catch(() => {}); // one end has gone, and the other is closed
};
