/**
 * A small real site with members: "tester" signs in with "secret". It keeps every request, and tests judge by those.
 * Under `localhost` and `127.0.0.1` it is two sites.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { MEMBER_PAGES, OPEN_PAGES } from './pages.ts';

export interface SiteRequest {
  method: string;
  path: string;
  form: FormData;
}

export const startWebSite = async (tls?: { key: string | Buffer; cert: string | Buffer }) => {
  const requests: SiteRequest[] = [];
  /** Tests add their own. */
  const pages = { ...OPEN_PAGES };

  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { method = 'GET', headers } = request;
    const { pathname: path, searchParams } = new URL(request.url!, 'http://site');
    const sent = new Response(await buffer(request), { headers: { 'Content-Type': headers['content-type'] ?? '' } });
    const form = await sent.formData().catch(() => new FormData());
    requests.push({ method, path, form });

    const go = (Location: string) => response.writeHead(303, { Location }).end();
    const isMember = headers.cookie?.includes('member=tester');
    if (path === '/never') return;
    await site.holdUp(path);
    if (path === site.breaksOff) return response.destroy();
    if (path === '/old') return go('/logout');
    if (path === '/go') return go(searchParams.get('to')!);
    if (path === '/login' && form.get('user') === 'tester' && form.get('password') === 'secret') {
      response.setHeader('Set-Cookie', `member=tester; HttpOnly${form.has('remember') ? '; Max-Age=86400' : ''}`);
      return go('/');
    }
    if (path in MEMBER_PAGES && !isMember) return go('/login');
    const page = pages[path] ?? MEMBER_PAGES[path] ?? `<title>Other</title>This is ${path}`;
    if (path.endsWith('.js')) return response.setHeader('Content-Type', 'text/javascript').end(page);
    response.setHeader('Content-Type', 'text/html; charset=utf-8').end(`<!doctype html>${page}`);
  };

  const server = (tls ? createSecureServer(tls) : createServer()).on(
    'request',
    (request, response) => void answer(request, response),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const at = (host: string) => `${tls ? 'https' : 'http'}://${host}:${port}`;
  const site = {
    origin: at('localhost'),
    otherSite: at('127.0.0.1'),
    pages,
    requests,
    /** The path whose requests get no answer: the connection breaks first. */
    breaksOff: '',
    /** Each request is answered once this has settled. */
    holdUp: async (_path: string): Promise<unknown> => undefined,
    /** The forms of the requests for this path. */
    got: (path: string) => requests.filter((request) => request.path === path).map(({ form }) => form),
    close() {
      server.close();
      server.closeAllConnections();
    },
    reopen: () => void server.listen(port, '127.0.0.1'),
  };
  return site;
};
