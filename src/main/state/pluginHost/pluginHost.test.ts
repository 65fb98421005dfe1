import type { InstalledPlugin } from '@halvek/shared/domain/plugin';
import { expect, test, vi } from 'vitest';
import { aCard, aColumn, aMission, aPane, aWorkspace, testState } from '../testing.ts';
import type { PluginEvent } from './events.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

const aPlugin = (pluginId: string, settings: Record<string, string> = {}) =>
  ({ pluginId, settings }) as Partial<InstalledPlugin> as InstalledPlugin;

test('records are kept by id, and every change is told', () => {
  const { state, snapshot, pushes } = testState({ plugins: [aPlugin('a', { a: '0', b: '2' })] });
  const { pluginHost } = state;
  const { records } = pluginHost;
  expect(pluginHost.setPluginSettings('a', { a: '1' }).settings).toEqual({ a: '1', b: '2' });
  expect(() => pluginHost.setPluginSettings('c', {})).toThrow('plugin c não está instalado');
  records.upsert(aPlugin('b'));
  expect([records.remove('a'), records.remove('a')]).toEqual([true, false]);
  expect(snapshot.plugins).toEqual([aPlugin('b')]);
  expect(pushes.map(({ payload }) => Object.keys(payload))).toEqual([['plugins'], ['plugins'], ['plugins']]);
});

test('an event is built only for somebody, and a listener that fails costs the others nothing', () => {
  const { state } = testState({ missions: [aMission()] });
  const { pluginHost } = state;
  const make = vi.fn<() => PluginEvent>(() => ({ type: 'board.card_deleted', mission: null, cardIds: ['x'] }));
  pluginHost.emitPluginEvent(make);
  expect(make).not.toHaveBeenCalled();

  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const stop = pluginHost.onPluginEvent(() => {
    throw new Error('broken');
  });
  const heard = vi.fn<() => void>();
  pluginHost.onPluginEvent(heard);
  pluginHost.emitPluginEvent(make);
  pluginHost.emitPluginEvent(() => {
    throw new Error('no such card');
  });
  stop();
  pluginHost.emitPluginEvent(make);
  expect(heard).toHaveBeenCalledTimes(2);
  expect(log.mock.calls.map(([message]) => message)).toEqual([
    '[plugins] plugin event listener failed:',
    '[plugins] failed to build plugin event:',
  ]);
  log.mockRestore();
});

test('boards are told by order, with who holds a card; archived missions and empty boards are not', () => {
  const { state } = testState({
    workspaces: [aWorkspace()],
    missions: [aMission(), aMission({ id: 'old', archived: true }), aMission({ id: 'empty' })],
    boardColumns: [
      aColumn({ title: 'Done', order: 1 }),
      aColumn({ id: 'col0', title: 'Backlog' }),
      aColumn({ id: 'x', missionId: 'old' }),
    ],
    boardCards: [aCard({ assigneePaneId: 'p1' }), aCard({ id: 'card2', columnId: 'gone', assigneePaneId: 'gone' })],
    panes: [aPane({ agentId: 'pilot' })],
  });
  const boards = state.pluginHost.pluginBoardSnapshots();
  expect(boards).toMatchObject([
    {
      mission: { id: 'm1', workspaceName: 'project', createdAt: 1 },
      columns: [
        { id: 'col0', role: 'backlog' },
        { id: 'col1', role: 'done' },
      ],
      cards: [
        {
          assignee: { paneId: 'p1', label: 'pane-811', agentId: 'pilot' },
          columnTitle: 'Done',
          columnRole: 'done',
        },
        { assignee: null, columnTitle: '', columnRole: null },
      ],
    },
  ]);
  expect(boards).toHaveLength(1);
  expect(state.pluginHost.pluginBoardSnapshots('empty')).toEqual([]);
});

test("a plug-in's views start even when its programs fail", async () => {
  const { state } = testState();
  const log = vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const reconcilePlugin = vi.fn<() => void>();
  state.attachPluginIntegrations({ reconcilePlugin: () => Promise.reject(new Error('broken')) });
  state.attachPluginViews({ reconcilePlugin });
  await state.pluginHost.reconcilePluginRuntime('a');
  expect(reconcilePlugin).toHaveBeenCalledWith('a');
  expect(log).toHaveBeenCalledWith('[plugins] integrations reconcile failed:', expect.any(Error));
});
