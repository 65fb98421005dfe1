/** Stands in for the vendors' web services, which tell quotas, and for the gateway of our own agent CLI. */
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

interface Answer {
  status?: number;
  headers?: Record<string, string>;
  body?: unknown;
}

/**
 * Answers from the `services` of a scenario, by path, as the file stands at each request. Put the address into
 * `EVU_VENDOR_API` or `EVU_AGENT_GATEWAY_URL`.
 */
export const startFakeServices = async (scriptFile: string) => {
  const requests: { at: number; method: string; path: string; authorization: string | undefined }[] = [];
  const server = createServer((request, response) => {
    const { pathname: path } = new URL(request.url!, 'http://fake');
    requests.push({ at: Date.now(), method: request.method!, path, authorization: request.headers.authorization });
    const { services = {} } = JSON.parse(readFileSync(scriptFile, 'utf8')) as { services?: Record<string, Answer> };
    const { status = 200, headers, body = {} } = services[path] ?? { status: 404 };
    response.writeHead(status, { 'content-type': 'application/json', ...headers });
    response.end(typeof body === 'string' ? body : JSON.stringify(body));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    requests,
    close: () => {
      server.closeAllConnections();
      server.close();
    },
  };
};
