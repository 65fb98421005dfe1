import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isRunning } from '../../../test/support/isRunning.ts';
import { paneRecord } from '../../../test/support/paneRecord.ts';
import { MaestroPaneService } from './echo.ts';
import { MockPaneService } from './mock/mock.ts';
import { PaneRouter } from './router.ts';
import { PtyPaneService } from './terminal.ts';
import { TerminalSession } from './terminalSession.ts';
import { followLanguage } from '../common/sentences.ts';

followLanguage(() => 'pt-BR');

// What the start files of the person's own shell do could take a minute.
const home = mkdtempSync(path.join(tmpdir(), 'evu-home-'));
vi.stubEnv('HOME', home);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

let events: PaneEvent[];
let terminal: PtyPaneService;
let router: PaneRouter;
beforeEach(() => {
  const own: PaneEvent[] = (events = []); // the pane of an earlier test may still be ending
  const sink = (event: PaneEvent) => void own.push(event);
  terminal = new PtyPaneService(sink);
  const mock = new MockPaneService(sink);
  const maestro = new MaestroPaneService(sink);
  router = new PaneRouter({ terminal, mock, maestro, browser: mock });
});
afterEach(async () => {
  vi.restoreAllMocks();
  await router.closeAll();
});

const output = () => events.map((event) => (event.type === 'data' ? event.chunk : '')).join('');

test('a shell pane: type, resize, read, close with all that it started', async () => {
  await router.create(paneRecord({ cwd: tmpdir() }));
  await router.whenReady('pane');
  router.resize('pane', 91, 17);
  router.write('pane', 'stty size; sleep 60 & echo "job $!"\r');
  await expect.poll(output).toMatch(/17 91[^]*job \d+/);
  expect(router.scrollback('pane')).toBe(output());

  const [shell] = router.panePids();
  const job = Number(/job (\d+)/.exec(output())![1]);
  await router.close('pane');
  expect(router.scrollback('pane')).toBe('');
  expect(router.panePids()).toEqual([]);
  await expect.poll(() => [shell!.pid, job].filter(isRunning)).toEqual([]);
});

test('saved terminal panes sleep until they are needed, and the gate is asked once', async () => {
  const gate = vi.fn<() => Promise<boolean>>(async () => false);
  router.setWakeGate(gate);
  const pane = paneRecord();
  await router.restore(pane);
  expect(pane.status).toBe('idle');
  expect([router.scrollback('pane'), router.pendingPrompt('pane'), await router.interrupt('pane')]).toEqual([
    '',
    null,
    false,
  ]);
  expect(gate).not.toHaveBeenCalled();

  expect(await router.send('pane', 'echo no')).toBe('takenBack');
  expect(router.panePids()).toEqual([]);

  gate.mockImplementation(async () => true);
  expect(await Promise.all([router.send('pane', 'echo first'), router.send('pane', 'echo second')])).toEqual([
    'taken',
    'taken',
  ]);
  expect(gate).toHaveBeenCalledTimes(2);
  expect(router.panePids()).toHaveLength(1);
  await expect.poll(output).toMatch(/\rfirst[^]*\rsecond/);
});

test('a saved pane that the window has shown before it was brought back wakes, with its size', async () => {
  const resize = vi.spyOn(TerminalSession.prototype, 'resize');
  router.resize('pane', 91, 17); // the window tells it only once
  await router.restore(paneRecord());
  await expect.poll(() => resize.mock.calls).toEqual([[91, 17]]);
});

test('a pane that is on the screen while it starts gets its size and keys', async () => {
  const creation = router.create(paneRecord());
  const got: unknown[] = [];
  const hasProgram = () => router.panePids().length > 0;
  vi.spyOn(TerminalSession.prototype, 'resize').mockImplementation((...size) => got.push(hasProgram() && size));
  vi.spyOn(TerminalSession.prototype, 'write').mockImplementation((data) => got.push(hasProgram() && data));
  router.resize('pane', 91, 17); // the window tells it only once
  router.write('pane', 'l');
  await creation;
  router.write('pane', 's');
  expect(got).toEqual([[91, 17], 'l', 's']);
});

test('a pane that is closed while it starts leaves no process', async () => {
  const start = vi.spyOn(terminal, 'create');
  const creation = router.create(paneRecord());
  await router.close('pane');
  await creation;
  const shell = await start.mock.results[0]!.value;
  await expect.poll(() => shell.pid).toBeNull();

  const gate = Promise.withResolvers<boolean>();
  router.setWakeGate(() => gate.promise);
  await router.restore(paneRecord());
  const sent = router.send('pane', 'hello');
  const closed = router.close('pane');
  gate.resolve(true);
  expect(await sent).toBe('takenBack');
  await closed;
  expect(start).toHaveBeenCalledOnce();
});

test('a pane that is stopped while it starts does not begin what it was sent meanwhile', async () => {
  const creation = router.create(paneRecord());
  const sent = router.send('pane', 'echo hello');
  expect(await router.interrupt('pane')).toBe(true);
  expect(await sent).toBe('takenBack');
  await creation;
});

test('a start that fails once the program runs leaves no process', async () => {
  let pid: number | null = null;
  vi.spyOn(TerminalSession.prototype, 'start').mockImplementation(function (this: TerminalSession) {
    ({ pid } = this);
    throw new Error('no watcher');
  });
  await expect(router.create(paneRecord())).rejects.toThrow('no watcher');
  expect(pid).toBeGreaterThan(0);
  await expect.poll(() => isRunning(pid!)).toBe(false);
});

test('a pane without a program says so and stays', async () => {
  await expect(router.create(paneRecord({ cwd: '/no/such/folder' }))).rejects.toThrow(
    'cwd "/no/such/folder" does not exist.',
  );
  vi.stubEnv('PATH', '/nowhere');
  await router.create(paneRecord({ id: 'lost', adapter: 'gemini' }));
  vi.unstubAllEnvs();
  expect(events.filter(({ paneId }) => paneId === 'lost')).toEqual([
    { type: 'error', paneId: 'lost', message: expect.stringMatching(/^não consegui subir "gemini": .*Provedores/) },
    { type: 'status', paneId: 'lost', status: 'error' },
  ]);
  expect(await router.send('lost', 'hello')).toBe('takenBack');
});

test('a saved pane whose folder has gone says so when it is needed', async () => {
  await router.restore(paneRecord({ cwd: '/no/such/folder' }));
  await expect(router.send('pane', 'hello')).rejects.toThrow('does not exist');
  expect(events).toMatchObject([{ type: 'error' }, { type: 'status', status: 'error' }]);
  expect(router.scrollback('pane')).toContain('cwd "/no/such/folder" does not exist.');
});
