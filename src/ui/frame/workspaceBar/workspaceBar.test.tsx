import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { modelOptions } from '@halvek/shared/domain/modelCatalog';
import type { PluginViewState } from '@halvek/shared/domain/plugin';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { useNativeViewSuspension } from '../../store/nativeViews.ts';
import { setLocale } from '../../texts.ts';
import { newPaneGroups } from './newPaneGroups.ts';
import { pluginViewIcon } from './pluginViewIcon.ts';
import { usePluginViews } from './pluginViews.ts';
import { WorkspaceBar } from './WorkspaceBar.tsx';

beforeEach(() => {
  setLocale('en');
  usePluginViews.setState({ views: [] });
  useApp.setState(emptyAppState);
  useApp.getState().hydrate(structuredClone(sampleSnapshot));
});
afterEach(cleanup);

const start = (replies: Replies = {}) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  const stop = bridge.evu.events.onStatePatch(useApp.getState().patch);
  const onNewPane = vi.fn<(pick?: object) => void>();
  const { unmount } = render(<WorkspaceBar onNewPane={onNewPane} />);
  return { ...bridge, onNewPane, unmount, stop };
};
const button = (name: string | RegExp) => screen.getByRole('button', { name });
const names = (role: string) => screen.queryAllByRole(role).map((element) => element.textContent);

test('a workspace closes when none of its missions is at work', async () => {
  useApp.getState().patch({
    missions: sampleSnapshot.missions.map((mission) => ({
      ...mission,
      status: mission.workspaceId === 'ledger-api' ? 'merging' : 'paused',
    })),
  });
  const { inputs } = start();
  const [first, second] = screen.getAllByRole('button', { name: 'Close workspace' }) as [HTMLElement, HTMLElement];
  expect(second.title).toBe('Pause or abort the running mission before closing the workspace');
  fireEvent.click(second);
  expect(screen.getByRole('alert').textContent).toBe(second.title);
  fireEvent.mouseDown(first);
  expect(screen.queryByRole('alert')).toBeNull();
  fireEvent.click(first);
  await waitFor(() => expect(screen.queryByText('tidepool-web')).toBeNull());
  expect(inputs('workspace:close')).toEqual([{ workspaceId: 'tidepool-web' }]);
  expect(useApp.getState().activeWorkspaceId).toBe('ledger-api');
});

test('a close that comes just too late says why the workspace is still there', async () => {
  const { workspaces, activeWorkspaceId, panes, tasks, missions } = sampleSnapshot;
  useApp.getState().patch({ missions: missions.map((mission) => ({ ...mission, status: 'paused' })) });
  start({
    'workspace:close': () => {
      useApp.getState().patch({ missions: missions.map((mission) => ({ ...mission, status: 'planning' })) });
      return { workspaces, activeWorkspaceId, panes, tasks };
    },
  });
  fireEvent.click(screen.getAllByRole('button', { name: 'Close workspace' })[0]!);
  expect((await screen.findByRole('alert')).textContent).toMatch(/^Pause or abort the running mission/);
});

test('a folder that cannot be opened says why, below its button', async () => {
  start({ 'workspace:pick': () => refuse('HANDLER_ERROR', 'Install zenity.') });
  fireEvent.click(button('Open a folder'));
  expect((await screen.findByRole('alert')).textContent).toBe('Install zenity.');
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByRole('alert')).toBeNull();
});

const view = (pluginId: string, change: Partial<PluginViewState> = {}): PluginViewState => ({
  pluginId,
  viewId: 'main',
  pluginName: pluginId,
  title: 'Board',
  icon: null,
  kind: 'entry',
  integrationId: null,
  available: true,
  reason: null,
  url: '',
  generation: 1,
  canOpenInPane: true,
  ...change,
});

test('up to three plug-in views have a button each, more share a menu that no web page covers', async () => {
  const { push } = start({ 'plugins:views': { views: [view('a'), view('b'), view('c')] } });
  fireEvent.click(await screen.findByRole('button', { name: 'b · Board' }));
  expect(useApp.getState()).toMatchObject({
    screen: 'pluginView',
    activePluginView: { pluginId: 'b', viewId: 'main' },
  });

  act(() => push('plugins:viewState', view('d', { reason: 'not_running' })));
  act(() => push('plugins:viewState', view('a', { title: 'Calendar' })));
  const isHidden = () => Object.keys(useNativeViewSuspension.getState().holders).length > 0;
  fireEvent.click(button('Plugin views'));
  expect(names('menuitemradio')).toEqual(['a · Calendar', 'b · Board', 'c · Board', 'd · Board']);
  expect(isHidden()).toBe(true);
  fireEvent.click(screen.getByRole('menuitemradio', { name: 'd · Board' }));
  expect([useApp.getState().activePluginView?.pluginId, isHidden()]).toEqual(['d', false]);

  fireEvent.click(button('Plugin views'));
  act(() => push('plugins:viewState', view('c', { reason: 'disabled' })));
  expect([button('a · Calendar').title, isHidden()]).toEqual(['a · Calendar', false]);
  act(() => push('plugins:viewState', { pluginId: 'a', removed: true }));
  expect(usePluginViews.getState().views.map(({ pluginId }) => pluginId)).toEqual(['b', 'c', 'd']);
});

test('an unknown icon of a plug-in becomes the puzzle', () => {
  const puzzle = pluginViewIcon('puzzle');
  expect(['Calendar', '', null].map(pluginViewIcon)).toEqual([puzzle, puzzle, puzzle]);
  expect(pluginViewIcon('calendar')).not.toBe(puzzle);
});

test('the new-pane menu looks for programs once, and hands on the choice', async () => {
  const { onNewPane, inputs } = start();
  const opener = button('Choose CLI and model for the new pane');
  fireEvent.click(opener);
  expect(screen.getByText('Detecting the CLIs on this computer…')).toBeDefined();
  await screen.findByText('Codex');
  expect(document.activeElement).toBe(screen.getAllByRole('menuitem')[0]); // not one below what has come
  expect(screen.queryByText('Grok CLI')).toBeNull(); // it is there, but not signed in
  fireEvent.click(screen.getByRole('menuitem', { name: /Sonnet/ }));
  fireEvent.click(opener);
  fireEvent.click(screen.getByRole('menuitem', { name: 'Terminal (shell)' }));
  expect(onNewPane.mock.calls).toEqual([[{ adapter: 'claude', model: 'sonnet' }], [{ adapter: 'shell' }]]);
  expect(inputs('app:detectClis')).toHaveLength(1);
});

test('only programs that are here and have models are offered', () => {
  const clis = ['grok', 'claude', 'evu'].map((adapter) => ({ adapter, installed: true, needsSetup: false }) as CliInfo);
  const models = modelOptions().filter(({ adapter }) => adapter !== 'grok');
  const offers = newPaneGroups(clis, models).map(({ adapter, defaultModel }) => `${adapter} ${defaultModel}`);
  expect(offers).toEqual(['claude opus', 'evu evu-core']);
  expect(newPaneGroups([], models)).toEqual([]);
});

test.each(['FILES', 'CHAT'])('"%s" leads from the board to the panes', (label) => {
  start();
  useApp.getState().setCockpitTab('board');
  fireEvent.click(button(label));
  expect(useApp.getState()).toMatchObject({ screen: 'cockpit', cockpitTab: 'terminals' });
});
