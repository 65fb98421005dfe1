import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import type { ContextHooks } from '../contextFeed/ports.ts';
import { aMission, aWorkspace, testState } from '../testing.ts';

test('a key has one entry, whoever wrote it, and the context engine learns in which workspace', () => {
  const { state, snapshot } = testState(
    {
      workspaces: [aWorkspace()],
      activeWorkspaceId: 'active',
      missions: [aMission(), aMission({ id: 'm2' })],
    },
    { now: () => 7 },
  );
  const onMemorySet = vi.fn<ContextHooks['onMemorySet']>();
  state.attachContextEngine({ hooks: { onMemorySet } } as never);
  state.memory.setMemory('port', '3000', 'mission', 'm1');
  state.memory.setMemory('port', '4000', 'workspace', 'm2');
  state.memory.setMemory('host', 'local', 'workspace', null);
  expect(snapshot.memory).toMatchObject([
    { key: 'port', value: '4000', scope: 'workspace', missionId: 'm2', updatedAt: 7 },
    { key: 'host' },
  ]);
  expect(onMemorySet.mock.calls.map(([{ workspaceId, value }]) => [workspaceId, value])).toEqual([
    ['w1', '3000'],
    ['w1', '4000'],
    ['active', 'local'],
  ]);
});

test('what is written to the memory of a project reaches the context engine', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-memory-'));
  const { state } = testState({ workspaces: [aWorkspace({ path: folder })], activeWorkspaceId: 'w1' });
  const onProjectMemoryChanged = vi.fn<() => void>();
  state.attachContextEngine({ hooks: { onProjectMemoryChanged } } as never);
  await state.memory.projectMemory()!.note({ section: 'Stack', content: 'Uses Go' });
  expect(onProjectMemoryChanged).toHaveBeenCalledWith(
    expect.objectContaining({ workspaceId: 'w1', workspacePath: folder, tree: expect.objectContaining({}) }),
  );
  expect((await state.memory.projectMemory('w1')!.readTree()).sections).toMatchObject([{ name: 'Stack' }]);
  expect(state.memory.projectMemory('unknown')).toBeNull();
  rmSync(folder, { recursive: true });
});
