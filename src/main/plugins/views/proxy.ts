import { type IncomingMessage, request as ask, type ServerResponse } from 'node:http';
import { sendErrorPage } from './errorPage.ts';

// prettier-ignore
const HOP_BY_HOP = ['connection', 'keep-alive', 'proxy-authenticate', 'proxy-authorization', 'proxy-connection', 'te', 'trailer', 'transfer-encoding', 'upgrade'];
const DROPPED_REQUEST_HEADERS = new Set([...HOP_BY_HOP, 'authorization', 'cookie', 'host', 'origin', 'referer']);
const DROPPED_RESPONSE_HEADERS = new Set([
  ...HOP_BY_HOP,
  'set-cookie',
  'set-cookie2',
  'authorization',
  'www-authenticate',
  'clear-site-data', // would wipe the cookie by which the view is known
  'connection-allowlist', // a second one would spoil ours
  'x-content-type-options',
]);

interface Upstream {
  port: number;
  viewToken: string;
  /** The origin of the plug-in's site, as the page knows it. */
  origin: string;
}

/** A sidecar knows itself only by its loopback address. */
const rewriteLocation = (location: string, { port, origin }: Upstream): string => {
  const url = URL.parse(location);
  const isOwn = ['127.0.0.1', 'localhost', '[::1]'].some((host) => url?.origin === `http://${host}:${port}`);
  return url && isOwn ? `${origin}${url.pathname}${url.search}${url.hash}` : location;
};

/** By pipes, so bodies stay as they are and event streams flow. The token goes to the sidecar, never to the page. */
export const proxyToSidecar = (request: IncomingMessage, response: ServerResponse, upstream: Upstream): void => {
  const { port, viewToken } = upstream;
  const headers = {
    ...Object.fromEntries(Object.entries(request.headers).filter(([name]) => !DROPPED_REQUEST_HEADERS.has(name))),
    authorization: `Bearer ${viewToken}`,
    'accept-encoding': 'identity',
  };
  const asked = ask({ host: '127.0.0.1', port, path: request.url, method: request.method, headers }, (answer) => {
    const status = answer.statusCode!;
    if (status < 200 || status > 599) {
      return sendErrorPage(response, 502, 'Plugin error', `Unsupported upstream status ${status}.`);
    }
    for (const [name, values = []] of Object.entries(answer.headersDistinct)) {
      if (DROPPED_RESPONSE_HEADERS.has(name)) continue;
      for (const value of values.filter((one) => !one.includes(viewToken))) {
        response.appendHeader(name, name === 'location' ? rewriteLocation(value, upstream) : value);
      }
    }
    response.writeHead(status);
    if (!answer.headers['content-length']) response.flushHeaders(); // a stream may have nothing to say for long
    answer.on('error', () => response.destroy()).pipe(response);
  });
  asked.on('error', ({ message }) => {
    if (response.headersSent) response.destroy();
    else sendErrorPage(response, 502, 'Plugin unreachable', `The plugin did not answer (${message}).`);
  });
  response.on('close', () => asked.destroy());
  request.pipe(asked);
};
