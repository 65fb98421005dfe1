import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createOvixPort, ovixRuntimeKind } from '../createPort.ts';
import type { OvixAsk } from '../port.ts';
import { FakeOvixRuntime } from './runtime.ts';
import type { FakeOvixScript } from './script.ts';

const anAsk = (state: string, name = 'sure'): OvixAsk => ({ state, questions: { [name]: { type: 'noul' } } });

const fromFile = (script: object) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-script-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const env = { EVU_OVIX_RUNTIME: 'fake', EVU_OVIX_SCRIPT: path.join(folder, 'script.json') };
  writeFileSync(env.EVU_OVIX_SCRIPT, JSON.stringify(script));
  return createOvixPort({ env, packaged: false, credentials: () => null })!;
};

test.each([
  [{}, true, 'client'],
  [{ EVU_OVIX: '0' }, false, 'off'],
  [{ EVU_OVIX: '0', EVU_OVIX_RUNTIME: 'FAKE' }, false, 'fake'],
  [{ EVU_OVIX_RUNTIME: 'fake' }, true, 'off'],
])('with %j, packaged: %s, the port is: %s', (env, packaged, kind) => {
  expect(ovixRuntimeKind(env, packaged)).toBe(kind);
});

test.each([{ turns: {} }, { turns: [{ when: '(' }] }])('%j is no script', (script) => {
  expect(() => fromFile(script)).toThrow(/script\.json is not a Ovix script/);
});

test('each ask takes the first turn that fits and is not used up', async () => {
  const port = fromFile({
    turns: [
      null,
      { whenQuestions: ['other'], model: 'other', repeat: true },
      { when: 'OPEN \\[path', model: 'path' },
      { model: 'any' },
    ],
    fallback: { model: 'last' },
  });
  expect(await port.askDetailed(anAsk('s'))).toMatchObject({ fallback: 'disabled' });
  port.start();
  const asks = [anAsk('s', 'bad name'), anAsk('s'), anAsk('open /home/me/a'), anAsk('open /home/me/a')];
  const decisions = await Promise.all([...asks, anAsk('s', 'other'), anAsk('s', 'other')].map((ask) => port.ask(ask)));
  expect(decisions.map((decision) => decision?.model)).toEqual([undefined, 'any', 'path', 'last', 'other', 'other']);
});

test.each<[FakeOvixScript, object, number]>([
  [{ turns: [] }, { reason: 'error_frame', code: 'NO_SCRIPTED_TURN' }, 0],
  [{ turns: [{ outcome: 'unavailable' }], delayMs: 500 }, { reason: 'error_frame', code: 'OVIX_UNAVAILABLE' }, 500],
  [{ turns: [{ answers: { sure: { type: 'noul', noul: 2 } } }] }, { reason: 'malformed_answer' }, 0],
  [{ turns: [{ outcome: 'timeout' }] }, { reason: 'timeout' }, 950],
  [{ turns: [{}], delayMs: 2000 }, { reason: 'timeout' }, 950],
])('%j ends as %j after %i ms', async (script, fallback, ms) => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const heard: object[] = [];
  const port = new FakeOvixRuntime(script, { onFallback: (news) => heard.push(news, [Date.now()]) });
  port.start();
  await Promise.all([port.ask(anAsk('s')), vi.runAllTimersAsync()]);
  expect(heard).toEqual([fallback, [ms]]);
});
