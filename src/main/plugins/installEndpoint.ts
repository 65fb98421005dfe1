import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { readFile, rm } from 'node:fs/promises';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import path from 'node:path';
import type { InstalledPlugin, PluginOrigin } from '@halvek/shared/domain/plugin';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { writeSecretFileAtomic } from '../common/secretFile.ts';
import { inTurn } from '../common/inTurn.ts';
import { parseObject } from '../common/jsonFields.ts';
import { SaasBridgeError } from '../common/saasBridgeError.ts';
import { safeEqual } from '../common/safeEqual.ts';
import { PluginError } from '../state/core/errors.ts';
import { InstallRequest, toPluginOrigin } from './installRequest.ts';

const MAX_BODY_BYTES = 16 * 1024;

type Install = (origin: PluginOrigin, expectVersion: string) => Promise<InstalledPlugin>;

const readJson = async (request: IncomingMessage): Promise<unknown> => {
  let body = Buffer.alloc(0);
  for await (const chunk of request.iterator({ destroyOnReturn: false })) {
    body = Buffer.concat([body, chunk]);
    if (body.length > MAX_BODY_BYTES) throw new SaasBridgeError(413, 'PAYLOAD_TOO_LARGE', 'request body too large');
  }
  try {
    return JSON.parse(body.toString());
  } catch {
    throw new SaasBridgeError(400, 'INVALID_JSON', 'body is not valid JSON');
  }
};

const refusedWith = async <T>(status: number, work: () => T | Promise<T>): Promise<T> => {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof PluginError)) throw error;
    const advice = error.code === 'PLUGIN_ID_TAKEN' ? installFailure('askedInApp') : '';
    throw new SaasBridgeError(status, error.code, error.message + advice);
  }
};

const reply = (response: ServerResponse, status: number, value: object) => {
  const body = Buffer.from(JSON.stringify(value));
  const headers = { 'content-type': 'application/json; charset=utf-8', 'cache-control': 'no-store' };
  response.writeHead(status, { ...headers, 'content-length': body.length }).end(body);
};

/** Lets the marketplace's client on this machine install a plug-in. It finds address and token in `bridge.json`. */
export const startInstallEndpoint = async (folder: string, install: Install) => {
  const discoveryFile = path.join(folder, 'bridge.json');
  const token = randomBytes(24).toString('hex');

  const admit = ({ headers, method, url, socket }: IncomingMessage) => {
    if (!['127.0.0.1', 'localhost'].some((host) => headers.host?.toLowerCase() === `${host}:${socket.localPort}`)) {
      throw new SaasBridgeError(403, 'FORBIDDEN_HOST', 'unexpected Host header');
    }
    if ('origin' in headers) throw new SaasBridgeError(403, 'FORBIDDEN_ORIGIN', 'browser requests are not accepted');
    if (method !== 'POST' || url !== '/api/plugins/install')
      throw new SaasBridgeError(404, 'NOT_FOUND', 'unknown route');
    if (!safeEqual(headers.authorization ?? '', `Bearer ${token}`)) {
      throw new SaasBridgeError(401, 'UNAUTHORIZED', 'missing or wrong bridge token');
    }
  };

  const answer = async (request: IncomingMessage) => {
    admit(request);
    const { data, error } = InstallRequest.safeParse(await readJson(request));
    if (!data) throw new SaasBridgeError(400, 'INVALID_REQUEST', error.issues[0]?.message ?? 'invalid request');
    const origin = await refusedWith(400, () => toPluginOrigin(data));
    const { pluginId, manifest } = await refusedWith(422, () =>
      inTurn(discoveryFile, () => install(origin, data.marketplace.version)),
    );
    console.info(`[plugin-bridge] installed ${pluginId}@${manifest.version} (disabled) from ${origin.kind}`);
    return { pluginId, name: manifest.name, version: manifest.version };
  };

  const serve = async (request: IncomingMessage, response: ServerResponse) => {
    try {
      reply(response, 200, { ok: true, data: await answer(request) });
    } catch (error) {
      request.resume();
      if (error instanceof SaasBridgeError) {
        return reply(response, error.status, { ok: false, code: error.code, message: error.message });
      }
      console.error(`[plugin-bridge] error: ${(error as Error).message}`);
      reply(response, 500, { ok: false, code: 'INTERNAL_ERROR', message: 'unexpected error installing the plugin' });
    }
  };
  const server = createServer((request, response) => void serve(request, response));
  const stop = async () => {
    server.close().closeAllConnections();
    const written = parseObject(await readFile(discoveryFile, 'utf8').catch(() => ''));
    if (written?.token === token) await rm(discoveryFile).catch(() => {}); // the token is dead anyway
  };

  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  try {
    await writeSecretFileAtomic(discoveryFile, `${JSON.stringify({ url, token, pid: process.pid })}\n`);
  } catch (error) {
    await stop();
    throw error;
  }
  console.info(`[plugin-bridge] listening on ${url}`);
  return { stop };
};
