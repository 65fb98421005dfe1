import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test } from 'vitest';
import { timed } from '../bench/compare.ts';
import { answer, connect, openAddresses } from '../support/strangers.ts';
import { startApp, type App } from '../support/window.ts';

const memory = ({ pid }: App) => Number(/VmRSS:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024;

/** The longest that each of these calls takes meanwhile. All begin at once, so that a busy machine holds up all alike. */
const slowestCalls = async (work: Promise<unknown>, ...calls: (() => Promise<unknown>)[]): Promise<number[]> => {
  let done = false;
  void work.then(() => (done = true));
  const slowest = calls.map(() => 0);
  while (!done) {
    const times = await Promise.all(calls.map(timed));
    for (const [at, time] of times.entries()) slowest[at] = Math.max(slowest[at]!, time);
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
  const [slowest, slowestBare] = await slowestCalls(
    Promise.all(addresses.map(attack)),
    () => app.evaluate('evu.settings.get()'),
    () => app.evaluate('0'), // the same but for the main process
  );
  expect(answers.filter((text) => /"ok":true|200 OK/.test(text))).toEqual([]);
  expect(slowest).toBeLessThan(500 + 2 * slowestBare!);
  expect(memory(app) - before).toBeLessThan(200);
  expect(app.log.match(/refused/g)).toHaveLength(2);
});
