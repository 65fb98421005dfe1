import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { emptyMetrics, type Pane } from '@halvek/shared/domain/pane';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PaneRouter } from '../../panes/router.ts';
import { oneEngine } from '../../panes/testing.ts';
import type { AppState } from '../index.ts';
import { aPane, testState } from '../testing.ts';
import { claudeSessionFile, codexSessionsRoot, paneUsageResumes } from '../../cli/sessionFiles.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'evu-home-'));
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  vi.stubEnv('CODEX_HOME', '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const write = (path: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, '');
};

test('a session resumes when its program still has the file of it', () => {
  const claude = aPane({ cwd: '/home/me/my.app', sessionId: 's1' });
  const codex = aPane({ adapter: 'codex', sessionId: 's2' });
  expect([claude, codex].map(paneUsageResumes)).toEqual([false, false]);
  write(claudeSessionFile('/home/me/my.app', 's1'));
  write(join(codexSessionsRoot(), '2026', '01', '31', 'rollout-2026-01-31T10-00-00-s2.jsonl'));
  expect([claude, codex].map(paneUsageResumes)).toEqual([true, true]);
  expect(paneUsageResumes({ ...claude, adapter: 'gemini' })).toBe(false);
  expect(paneUsageResumes({ ...codex, sessionId: null })).toBe(false);
  expect(claudeSessionFile('/home/me/my.app', 's1')).toContain('/.claude/projects/-home-me-my-app/s1.jsonl');
});

test('a session that has just begun is on the disk: after a kill, its pane goes on with it', () => {
  const { state, repo } = testState({ panes: [aPane({ adapter: 'codex' })] });
  state.restart.stampPaneSession('p1', 's1');
  expect(repo.stored.panes).toMatchObject([{ sessionId: 's1' }]);
});

/** A state over the real router, whose terminals are pretended. */
const restarted = async (whileRestoring: (state: AppState) => void = () => {}) => {
  const terminal = { open: [] as string[], written: [] as { paneId: string; data: string }[] };
  const start = async ({ id: paneId }: Pane) => {
    terminal.open.push(paneId);
    const write = (data: string) => void terminal.written.push({ paneId, data });
    return { scrollback: '', write, send: async () => 'taken' as const };
  };
  const panes = new PaneRouter(oneEngine({ create: start }));
  const spent = { ...emptyMetrics(), usd: 2 };
  const saved = [1, 2, 3, 4, 5, 6].map((n) =>
    aPane({ id: `p${n}`, index: n, label: `pane-${810 + n}`, adapter: 'codex', metrics: spent, sessionId: 'lost' }),
  );
  const result = testState({ panes: saved }, { panes });
  const restored = result.state.restart.restorePanes();
  whileRestoring(result.state);
  await restored;
  return { ...result, terminal };
};

test('keys that come while the panes are brought back reach each of them', async () => {
  const { terminal } = await restarted((state) =>
    ['p1', 'p2', 'p6'].forEach((id) => state.panes.writeToPane(id, 'ls')),
  );
  await expect.poll(() => terminal.written).toEqual(['p1', 'p2', 'p6'].map((paneId) => ({ paneId, data: 'ls' })));
});

test('after a restart all panes wait without a program, and their costs go on', async () => {
  const { state, snapshot, terminal, pushed } = await restarted();
  expect(snapshot.panes.map(({ status }) => status)).toEqual(Array(6).fill('idle'));
  expect(terminal.open).toEqual([]);
  expect(pushed('state:patch')).toHaveLength(1);

  expect(await state.panes.sendToPane('p2', 'go on')).toBe('taken');
  expect(terminal.open).toEqual(['p2']);
  state.panes.onPaneEvent({ type: 'metrics', paneId: 'p2', metrics: { ...emptyMetrics(), usd: 0.1 } });
  expect(snapshot.panes[1]!.metrics.usd).toBe(2.1);

  await state.panes.closePane('p1');
  const labels = [await state.panes.createPane({ workspaceId: 'w1', adapter: 'shell' })].map(({ label }) => label);
  expect(labels).toEqual(['pane-817']);
});

test('a pane that finds no memory is refused, and that is told once until it was let in', async () => {
  const { state, snapshot, terminal, pushed } = await restarted();
  let admit = false;
  const verdict = { reason: 'Only 200 MB left.', suggestion: 'Close a pane.' };
  state.attachMemoryGovernor({ admit: async () => ({ admit, ...verdict }) });
  expect(await state.panes.sendToPane('p1', 'x')).toBe('takenBack');
  expect(await state.panes.sendToPane('p1', 'x')).toBe('takenBack');
  expect(pushed('user:notify')).toEqual([
    {
      message: 'Sem memória livre para retomar pane-811: Only 200 MB left. Close a pane.',
      level: 'warn',
      paneId: 'p1',
    },
  ]);
  admit = true;
  expect(await state.restart.admitPaneWake(snapshot.panes[0]!)).toBe(true);
  admit = false;
  expect(await state.panes.sendToPane('p1', 'x')).toBe('takenBack');
  expect(pushed('user:notify')).toHaveLength(2);

  snapshot.settings.paneMemoryGateDisabled = true;
  expect(await state.panes.sendToPane('p1', 'x')).toBe('taken');
  expect(terminal.open).toEqual(['p1']);
});

test('one pane that does not come back costs the others nothing', async () => {
  const saved = [1, 2, 3].map((n) => aPane({ id: `p${n}`, adapter: 'browser', engine: 'browser' }));
  const { state, snapshot, panes } = testState({ panes: saved });
  const error = vi.spyOn(console, 'error').mockReturnValue();
  panes.create = async (pane) => {
    if (pane.id === 'p2') throw new Error('no window');
    pane.status = 'idle';
  };
  await state.restart.restorePanes();
  expect(snapshot.panes.map(({ status }) => status)).toEqual(['idle', 'error', 'idle']);
  expect(error).toHaveBeenCalledOnce();
});
