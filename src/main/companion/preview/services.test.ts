import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { networkInterfaces } from 'node:os';
import { expect, onTestFinished, test, vi } from 'vitest';
import { aPane } from '../../state/testing.ts';
import { testBridge } from '../testing.ts';
import { rewriteClientUrl } from './routes.ts';
import { MAX_PROBES, RunningServicesService } from './services.ts';

const detecting = () => {
  const world = { now: 1, isUp: true, closedAt: null as number | null, probes: 0, atOnce: 0, mostAtOnce: 0 };
  const services = new RunningServicesService({
    getPane: (missionId) => ({ missionId, closedAt: world.closedAt }),
    ignorePorts: () => [],
    onChange: () => {},
    now: () => world.now,
    probe: async () => {
      world.probes++;
      world.mostAtOnce = Math.max(world.mostAtOnce, ++world.atOnce);
      await new Promise(setImmediate);
      world.atOnce--;
      return world.isUp;
    },
  });
  onTestFinished(() => services.stop());
  const print = (paneId: string, line: string) =>
    services.handlePaneEvent({ type: 'data', paneId, chunk: `${line}\n` });
  return { services, world, print };
};

test('a service is forgotten only after a minute down, with its pane closed', async () => {
  const { services, world, print } = detecting();
  print('m1', 'http://localhost:3000');
  print('m1', 'Swagger: http://localhost:3000/docs');
  const after = async (changes: Partial<typeof world>) => {
    Object.assign(world, changes);
    await services.probeAll();
    return services.list('m1').map(({ url, label, status }) => `${url} ${label} ${status}`);
  };
  expect(await after({})).toEqual(['http://localhost:3000/docs Swagger UI up']);
  expect(await after({ isUp: false, closedAt: 1 })).toEqual(['http://localhost:3000/docs Swagger UI down']);
  expect(await after({ now: 60_001, closedAt: null })).toHaveLength(1);
  expect(await after({ closedAt: 1 })).toEqual([]);
});

test("an agent's screen is read, as its output has no lines", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let screen = '';
  const services = new RunningServicesService({
    getPane: () => aPane(),
    screenText: () => screen,
    ignorePorts: () => [],
    onChange: () => {},
    probe: async () => true,
  });
  onTestFinished(() => services.stop());
  const found = () => services.list().map(({ url, label }) => `${url} ${label}`);
  services.handlePaneEvent({ type: 'data', paneId: 'p1', chunk: '\x1b[7;3Hhttp://localhost:5' });
  screen = '● Vite runs at http://localhost:5'; // half a sentence
  vi.advanceTimersByTime(1000);
  screen += '173/ now.\n❯';
  vi.advanceTimersByTime(1000);
  expect(found()).toEqual([]);
  vi.advanceTimersByTime(1000);
  expect(found()).toEqual(['http://localhost:5173/ Front-end (Vite)']);
});

test('a declaration wins over what was found, and a bad one changes nothing', async () => {
  const { services, world, print } = detecting();
  print('m1', 'http://localhost:5173');
  print('m2', 'http://localhost:5173');
  services.setDeclared('m1', [{ url: 'https://127.0.0.1:5173/app?x', label: ' Vue shop ' }]);
  await expect.poll(() => world.atOnce).toBe(0);
  expect(() => services.setDeclared('m1', [{ url: 'ftp://a', label: 'A' }])).toThrow('must be http(s)');
  expect(services.list('m1')).toMatchObject([
    {
      url: 'https://localhost:5173/app',
      label: 'Vue shop',
      kind: 'web',
      source: 'declared',
      status: 'up',
      paneId: 'm1',
    },
  ]);
  world.probes = 0;
  await services.probeAll();
  expect(world.probes).toBe(1);
  expect(services.setDeclared('m1', [])).toMatchObject([{ source: 'detected' }]);
});

test('a thousand addresses are probed a few at a time', async () => {
  const { services, world, print } = detecting();
  for (let port = 2000; port < 3000; port++) print('m1', `http://localhost:${port}`);
  await expect.poll(() => services.list().filter(({ status }) => status === 'up').length).toBe(1000);
  expect(world.mostAtOnce).toBe(MAX_PROBES);
});

test('a companion hears of a real server, also on ::1, but never of the bridge itself', async () => {
  const hasIp6 = Object.values(networkInterfaces()).some((list) => list?.some(({ address }) => address === '::1'));
  const server = createServer().listen(0, hasIp6 ? '::1' : '127.0.0.1');
  await once(server, 'listening');
  onTestFinished(() => void server.close());
  const { port } = server.address() as AddressInfo;
  const { ask, hear, broadcast, bridge } = await testBridge({ panes: [aPane({ missionId: 'm1' })] });
  const { heard } = await hear();
  const chunk = `http://localhost:${port} http://localhost:${bridge.port}\n`;
  broadcast('pane:event', { type: 'data', paneId: 'p1', chunk });
  const payload = { services: [{ port, status: 'up' }], defaultServiceId: `svc:m1:localhost:${port}` };
  await expect.poll(() => heard.at(-1)).toMatchObject({ event: 'preview:services', data: payload });
  expect((await ask('GET /api/preview/services?missionId=m1')).data).toMatchObject(payload);
  expect((await ask('GET /api/snapshot')).data.previewServices).toMatchObject(payload.services);
});

test.each([
  ['192.168.1.5:4820', 'http://192.168.1.5:5173/'],
  ['[fe80::1]:4820', 'http://[fe80::1]:5173/'],
  ['127.0.0.1:4820', 'http://localhost:5173/'],
  ['not a host', 'http://localhost:5173/'],
  [null, 'http://localhost:5173/'],
])('a client that came by %s opens %s', (host, url) => {
  expect(rewriteClientUrl('http://localhost:5173/', host)).toBe(url);
});
