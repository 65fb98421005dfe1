import { z } from 'zod';
import { escapeHtml } from '../../common/escapeHtml.ts';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import { badRequest, type BridgeRoute, routeTable } from '../../companion/http.ts';
import { readBody } from '../../companion/studio/bodies.ts';
import { filledText, optionalText } from '../bodies.ts';
import { callbackPage } from './callbackPage.ts';
import { authPath } from './providers.ts';
import type { AuthRelay } from './relay.ts';

const Pasted = z.object({ code: optionalText('code'), redirectUrl: optionalText('redirectUrl') });

/** How a companion leads the person through an authorisation, and where their browser comes back. */
export const authRoutes = <Fields>(relay: AuthRelay<Fields>): BridgeRoute => {
  const { idField, label } = relay.provider;
  const base = authPath(relay.provider);
  const Start = z.object({
    [idField]: filledText(`Body must be {"${idField}": "<id>", "callbackBaseUrl"?: "<url>"}.`),
    callbackBaseUrl: optionalText('callbackBaseUrl'),
  });

  const pageFor = async (query: URLSearchParams): Promise<[status: number, html: string]> => {
    try {
      const request = await relay.handleCallback(query);
      return [request.status === 'completed' ? 200 : 400, callbackPage(request, label)];
    } catch (error) {
      const words = (error as Error).message || 'Authorization rejected.';
      return [error instanceof SaasBridgeError ? error.status : 500, `<p>${escapeHtml(words)}</p>`];
    }
  };

  return routeTable({
    [`GET ${base}/callback`]: async ({ response, query }) => {
      const [status, html] = await pageFor(query);
      response.writeHead(status, { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-store' }).end(html);
    },
    [`POST ${base}`]: async ({ request }) => {
      const body = await readBody(request, Start);
      const { host, origin } = request.headers;
      return { request: await relay.start(body[idField]!, body.callbackBaseUrl, { host, origin }) };
    },
    [`GET ${base}`]: ({ query }) => ({ request: relay.current(query.get(idField) ?? undefined) }),
    [`DELETE ${base}`]: async ({ query }) => {
      const id = query.get(idField);
      if (!id) throw badRequest(`?${idField}=<id> is required.`);
      await relay.revoke(id);
      return { ok: true };
    },
    [`GET ${base}/:id`]: (_, id) => ({ request: relay.get(id) }),
    [`POST ${base}/:id/complete`]: async ({ request }, id) => ({
      request: await relay.complete(id, await readBody(request, Pasted)),
    }),
  });
};
