import { readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { createConnection, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { startApp, type App } from '../support/window.ts';

/** Every address at which this process takes connections. */
const openAddresses = (pid: number): (string | number)[] => {
  const own = new Set(
    readdirSync(`/proc/${pid}/fd`).map((fd) => {
      try {
        return /^socket:\[(\d+)\]$/.exec(readlinkSync(`/proc/${pid}/fd/${fd}`))?.[1];
      } catch {
        return undefined; // closed meanwhile
      }
    }),
  );
  const rows = (kind: string) =>
    readFileSync(`/proc/${pid}/net/${kind}`, 'utf8')
      .split('\n')
      .map((line) => line.trim().split(/\s+/));
  const ports = ['tcp', 'tcp6'].flatMap(rows).filter((row) => row[3] === '0A' && own.has(row[9]));
  const sockets = rows('unix').filter((row) => row[3] === '00010000' && row[7] && own.has(row[6]));
  return [...ports.map((row) => Number.parseInt(row[1]!.split(':')[1]!, 16)), ...sockets.map((row) => row[7]!)];
};

const connect = (address: string | number): Socket => {
  const socket = createConnection(address as string);
  socket.on('error', () => {}); // refused is what we want
  return socket;
};

/** What comes back for these bytes, until nothing more does. */
const answer = async (address: string | number, ...parts: string[]): Promise<string> => {
  const socket = connect(address).setEncoding('utf8');
  let text = '';
  socket.on('data', (chunk) => (text += chunk));
  const closed = new Promise((resolve) => socket.on('close', resolve));
  for (const part of parts) {
    if (socket.destroyed) break;
    await Promise.race([new Promise((written) => socket.write(part, written)), closed]);
  }
  await Promise.race([closed, wait(300)]);
  socket.destroy();
  return text;
};

const memory = ({ pid }: App) => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024;

/** The longest that a call from the window takes meanwhile. */
const slowestCall = async (app: App, work: Promise<unknown>): Promise<number> => {
  let done = false;
  void work.then(() => (done = true));
  let slowest = 0;
  while (!done) {
    const start = performance.now();
    await app.evaluate('evu.settings.get()');
    slowest = Math.max(slowest, performance.now() - start);
    await wait(10);
  }
  return slowest;
};

test('other programs get nothing at our sockets and ports, and slow nothing down', async () => {
  const app = await startApp();
  onTestFinished(() => app.discard());
  const addresses = openAddresses(app.pid);
  expect(addresses).toHaveLength(3); // the UI's files, the tools of the agents, and where plug-ins are offered
  const call = { id: 1, method: 'callTool', params: { name: 'mission_plan_set', arguments: {} } };
  const frames = [{ ...call }, { ...call, token: 'x' }, { ...call, token: 'f'.repeat(64), missionId: 'm' }];
  const before = memory(app);

  const answers: string[] = [];
  const attack = async (address: string | number) => {
    const say = async (...parts: string[]) => answers.push(await answer(address, ...parts));
    for (const frame of frames) await say(`${JSON.stringify(frame)}\n`);
    await say(JSON.stringify(frames[1]).slice(0, 40));
    await say('GET / HTTP/1.1\r\nHost: ui.localhost\r\n\r\n');
    const post = 'POST / HTTP/1.1\r\nHost: ui.localhost\r\nContent-Length: 100000000\r\n\r\n';
    await say(post, ...Array.from({ length: 100 }, () => 'x'.repeat(1_000_000)));
    const crowd = Array.from({ length: 1000 }, () => connect(address));
    await wait(1000);
    for (const socket of crowd) socket.destroy();
  };
  const slowest = await slowestCall(app, Promise.all(addresses.map(attack)));
  expect(answers.filter((text) => /"ok":true|200 OK/.test(text))).toEqual([]);
  expect(slowest).toBeLessThan(1000);
  expect(memory(app) - before).toBeLessThan(200);
  expect(app.log.match(/refused/g)).toHaveLength(2);
});
