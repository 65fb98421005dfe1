import type { Pane } from '@halvek/shared/domain/pane';
import { modelOptions } from '@halvek/shared/domain/modelCatalog';
import { beforeEach, expect, test } from 'vitest';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { emptyAppState, useApp } from './app.ts';
import { movePane } from './movePane.ts';
import { sameValue } from './reconcile.ts';

const app = () => useApp.getState();
const first = sampleSnapshot.panes[0]!;
const paneIds = () => app().panes.map(({ id }) => id);

beforeEach(() => {
  useApp.setState(emptyAppState);
  app().hydrate(structuredClone(sampleSnapshot));
});

test('a snapshot shows the panes of the mission that was at work', () => {
  expect(app()).toMatchObject({ ready: true, screen: 'cockpit', activeMissionId: 'passkeys', gridLayout: '2x2' });
  app().hydrate({ ...sampleSnapshot, onboarded: false, panes: [{ ...first, missionId: null }] });
  expect(app()).toMatchObject({ screen: 'onboarding', activeMissionId: null });
});

test('a patch changes only what it carries, and keeps unchanged records as they are', () => {
  const before = app();
  const panes = structuredClone(before.panes);
  panes[1]!.status = 'done';
  app().patch({ panes, activeWorkspaceId: null });
  expect(app().panes.map((pane, index) => pane === before.panes[index])).toEqual([true, false, ...Array(6).fill(true)]);
  expect(app().missions).toBe(before.missions);
  expect(app().activeWorkspaceId).toBeNull();
  const { panes: list } = app();
  app().patch({ panes: structuredClone(panes) });
  expect(app().panes).toBe(list);
});

test('what is remembered of a pane goes with it', () => {
  const [a, b] = paneIds() as [string, string];
  app().focusPane(b);
  app().toggleMaximize(b);
  app().applyPaneEvents([
    { type: 'prompt', paneId: b, kind: 'password' },
    { type: 'prompt', paneId: a, kind: null },
  ]);
  app().patch({ missions: [] });
  expect(app()).toMatchObject({ focusedPaneId: b, maximizedPaneId: b, promptKinds: { [a]: null, [b]: 'password' } });
  app().patch({ panes: app().panes.filter(({ id }) => id !== b) });
  expect(app()).toMatchObject({ focusedPaneId: a, maximizedPaneId: null });
  expect(app().promptKinds).toEqual({ [a]: null });
  app().removePane(a);
  expect(app()).toMatchObject({ focusedPaneId: paneIds()[0], promptKinds: {} });
  for (const id of paneIds()) app().removePane(id);
  expect(app().focusedPaneId).toBeNull();
  app().addPane(first);
  app().addPane(first);
  expect([paneIds(), app().focusedPaneId]).toEqual([[first.id], first.id]);
});

test('a batch of events redraws the panes that it names', () => {
  const { panes } = app();
  app().applyPaneEvents([
    { type: 'status', paneId: first.id, status: 'thinking' },
    { type: 'status', paneId: first.id, status: 'idle' },
    { type: 'metrics', paneId: first.id, metrics: { ...first.metrics, usd: 9 } },
    { type: 'status', paneId: 'gone', status: 'idle' },
  ]);
  expect(app().panes[0]).toMatchObject({ status: 'idle', metrics: { usd: 9 } });
  expect(
    app()
      .panes.slice(1)
      .every((pane, index) => pane === panes[index + 1]),
  ).toBe(true);
  const state = app();
  state.applyPaneEvents([{ type: 'exit', paneId: first.id, code: 0 }]);
  expect(app()).toBe(state);
});

test('a mission opens on the tab that fits it', () => {
  app().setCockpitTab('board');
  app().setActiveMission('receipts');
  expect(app().cockpitTab).toBe('terminals');
  const review = { status: 'running', startedAt: 1, finishedAt: null, analysis: null, summary: null } as const;
  app().upsertMission({ ...app().missions[0]!, id: 'review', skillReview: { ...review, recommendations: [] } });
  expect(app().missions[0]!.id).toBe('review');
  app().setActiveMission('review');
  expect(app().cockpitTab).toBe('skills');
});

test('the models that the CLIs report are offered everywhere', () => {
  const model = { ...modelOptions()[0]!, id: 'opus-next', adapter: 'claude' as const };
  app().patch({ discoveredModels: { claude: [model] } });
  expect(modelOptions().filter(({ adapter }) => adapter === 'claude')).toEqual([model]);
  app().patch({ discoveredModels: {} });
});

test.each([
  ['a', 'c', 'bcad'],
  ['d', 'b', 'adbc'],
  ['a', 'a', 'abcd'],
  ['a', 'x', 'abcd'],
])('%s dropped on %s', (from, to, order) => {
  const panes = ['a', 'b', 'c', 'd'].map((id) => ({ id }) as Pane);
  expect(
    movePane(panes, from, to)
      .map(({ id }) => id)
      .join(''),
  ).toBe(order);
});

test('panes stay as the person has arranged them while others open and close', () => {
  const panes = (ids: string) => ids.split('').map((id) => ({ id }) as Pane);
  const order = (ids: string) => {
    app().patch({ panes: panes(ids) });
    return app()
      .panes.map(({ id }) => id)
      .join('');
  };
  expect(['badc', 'abcd'].map(order)).toEqual(['badc', 'abcd']); // nobody has arranged them
  app().reorderPanes('d', 'a');
  expect(['abcd', 'acd', 'acde', 'xacde'].map(order)).toEqual(['dabc', 'dac', 'dace', 'dxace']);
});

test.each([
  [{ a: [1, { b: null }] }, { a: [1, { b: null }] }, true],
  [{ a: undefined }, {}, true],
  [{ a: 1 }, { a: 1, b: 2 }, false],
  [[1, 2], [1], false],
  [{}, [], false],
  [null, {}, false],
])('%j and %j', (a, b, same) => {
  expect([sameValue(a, b), sameValue(b, a)]).toEqual([same, same]);
});
