import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { Squad } from '@halvek/shared/domain/squad';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleCatalog, sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { useSharedKeyboard } from '../kit/index.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { setLocale } from '../texts.ts';
import { toggleReleased, unavailableReason, withinPool } from './models.ts';
import { draftOf, toggleAgent, togglePoolModel } from './squadDraft.ts';
import { SquadPicker } from './SquadPicker.tsx';

const custom = Squad.parse({
  ...sampleCatalog.squads[0],
  id: 'mine',
  name: 'Night shift',
  outcome: '',
  source: 'custom',
  maestroAgentId: 'architect',
  agentIds: ['backend', 'reviewer'],
  modelPool: ['opus', 'sonnet'],
  agentModels: { backend: 'opus' },
  agentEfforts: { backend: 'high' },
});

const app = () => useApp.getState();
let stop = () => {};
const open = (replies: Replies = {}) => {
  const bridge = createSampleBridge({ customSquads: [custom] }, replies);
  bridge.install();
  stop = bridge.evu.events.onStatePatch(app().patch);
  render(<SquadPicker />);
  return bridge;
};
beforeEach(() => {
  setLocale('en');
  useApp.setState(emptyAppState);
  app().hydrate(structuredClone({ ...sampleSnapshot, customSquads: [custom] }));
  const reviewer = { ...sampleCatalog.agents[4]!, id: 'reviewer', shortLabel: 'REVIEW' };
  const gate = { id: 'gate', taskType: 'review', agentId: 'reviewer', notes: '' } as const;
  app().setCatalog({
    ...sampleCatalog,
    agents: [...sampleCatalog.agents, reviewer],
    recipes: [...sampleCatalog.recipes, gate],
  });
});
afterEach(() => {
  stop();
  cleanup();
});

const card = (name: string) => within(screen.getByText(name).closest('li')!);
const press = (name: string | RegExp) => fireEvent.click(screen.getByRole('button', { name }));
const pick = (group: string, name: string) =>
  fireEvent.click(within(screen.getByRole('radiogroup', { name: group })).getByRole('radio', { name }));
const field = (name: string) => screen.getByLabelText<HTMLInputElement>(name);
const type = (name: string, value: string) => fireEvent.change(field(name), { target: { value } });

test("a mission's pool begins as the squad's, and emptied it is the squad's again", () => {
  expect(toggleReleased([], ['a', 'b'], 'b')).toEqual(['a']);
  expect(toggleReleased(['a'], ['a', 'b'], 'a')).toEqual([]);
  expect(toggleReleased([], [], 'a')).toEqual(['a']);
  expect(withinPool({ dev: 'a', qa: 'b' }, ['a'])).toEqual({ dev: 'a' });
  expect(withinPool({ dev: 'a', qa: 'b' }, [])).toEqual({ dev: 'a', qa: 'b' });
});

const cli = (adapter: CliInfo['adapter'], installed: boolean, needsSetup: boolean) =>
  ({ adapter, installed, needsSetup }) as CliInfo;
test.each([
  ['claude', [], undefined],
  ['claude', [cli('codex', true, true)], undefined],
  ['claude', [cli('claude', true, false)], undefined],
  ['claude', [cli('claude', true, true)], 'modelSetup.needsSetup'],
  ['claude', [cli('claude', false, false)], 'modelSetup.notInstalled'],
  ['evu', [cli('evu', false, true)], 'modelSetup.notInstalled'],
] as const)('models of %s with %j', (adapter, clis, reason) => {
  expect(unavailableReason(adapter, clis)).toBe(reason);
});

test('an agent takes its own model and effort along, and a smaller pool unpins models', () => {
  const draft = draftOf(custom, 'x', null);
  expect(toggleAgent(draft, 'backend')).toMatchObject({ agentIds: ['reviewer'], agentModels: {}, agentEfforts: {} });
  const smaller = togglePoolModel(draft, 'opus');
  expect(smaller).toMatchObject({ modelPool: ['sonnet'], agentModels: {} });
  expect(togglePoolModel(smaller, 'sonnet')).toMatchObject({ modelPool: [], agentModels: {} });
  // `reviewer` is not in this catalogue: it could neither be seen nor taken out by hand
  expect(draftOf(custom, 'x', sampleCatalog).agentIds).toEqual(['backend']);
});

test('a template is copied into a squad of its own', async () => {
  const bridge = open();
  fireEvent.click(card('Web feature').getByRole('button', { name: 'Duplicate as custom' }));
  expect(field('Name').value).toBe('Web feature (copy)');
  press(/^REVIEW/);
  press(/^DOCS/);
  expect(screen.getByText('5 panes · 1 gate · recipes wired in: 3')).toBeDefined();
  pick('Maestro model', 'Opus');
  press('Create squad');
  await screen.findByText('Web feature (copy)');
  const { id: _id, source: _source, ...template } = sampleCatalog.squads[0]!;
  expect(bridge.inputs('squad:create')).toEqual([
    {
      ...template,
      name: 'Web feature (copy)',
      agentIds: ['architect', 'backend', 'refactor', 'qa', 'reviewer'],
      recipeIds: ['build', 'test', 'gate'],
      gates: 1,
      maestroModel: 'opus',
    },
  ]);
});

test('an incomplete squad is not sent, and a refused one stays as written', async () => {
  const bridge = open({ 'squad:update': () => refuse('BAD_INPUT', 'Not like this.') });
  fireEvent.click(screen.getAllByRole('button', { name: /New squad/ })[0]!);
  press('Create squad');
  expect(screen.getByText('The squad needs a name.')).toBeDefined();
  expect(screen.getByText('Pick at least one agent.')).toBeDefined();
  expect(document.activeElement).toBe(field('Name'));
  press('Cancel');

  fireEvent.click(card('Night shift').getByRole('button', { name: 'Edit squad' }));
  type('Name', ' Day shift ');
  press('Save changes');
  expect((await screen.findByRole('alert')).textContent).toBe('[BAD_INPUT] Not like this.');
  expect(field('Name').value).toBe(' Day shift ');
  expect(bridge.inputs('squad:update')).toMatchObject([{ id: 'mine', source: 'custom', name: 'Day shift', gates: 1 }]);
  expect(bridge.inputs('squad:create')).toEqual([]);
});

test('a squad at work is not deleted, and says why on its card', async () => {
  const bridge = open({ 'squad:delete': () => refuse('SQUAD_IN_USE', 'x') });
  const mine = card('Night shift');
  fireEvent.click(mine.getByRole('button', { name: 'Delete squad' }));
  fireEvent.blur(mine.getByRole('button', { name: 'Confirm delete' }));
  fireEvent.click(mine.getByRole('button', { name: 'Delete squad' }));
  expect(bridge.inputs('squad:delete')).toEqual([]);
  fireEvent.click(mine.getByRole('button', { name: 'Confirm delete' }));
  expect((await mine.findByRole('alert')).textContent).toMatch(/still referenced by a mission/);
});

test('a deleted squad takes along the briefs for it', async () => {
  open({ 'squad:delete': { removed: true } });
  fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  type('Brief', 'Build a');
  press('Back');
  expect(localStorage.getItem('evu.drafts.briefs')).toMatch('Build a');
  for (const name of ['Delete squad', 'Confirm delete'])
    fireEvent.click(card('Night shift').getByRole('button', { name }));
  await waitFor(() => expect(localStorage.getItem('evu.drafts.briefs')).not.toMatch('Build a'));
});

test('a half-written brief, with its picture and choices, outlives a look at another screen or squad, until the person cancels it', async () => {
  open();
  const run = () => fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  const choose = () =>
    ['$1', 'Models for this mission', 'Opus'].forEach((name) => fireEvent.click(screen.getAllByText(name)[0]!));
  const shown = () => {
    const isCapped = screen.queryByRole('radio', { name: '$1', checked: true }) !== null;
    const others = ['Model per agent', 'sign-in-sketch.png', /Unsaved changes/].map((text) => screen.queryByText(text));
    return [field('Brief').value, isCapped, ...others.map(Boolean)];
  };
  const blank = [custom.briefTemplate, false, false, false, false];
  run();
  choose();
  press('Back');
  run();
  expect(shown()).toEqual(blank); // choices alone are no draft
  choose();
  const brief = 'Build a shop where customers find what others have liked, and pay with one press of a button';
  type('Brief', brief);
  await act(async () => press('Attach files'));
  cleanup();
  render(<SquadPicker />);
  run();
  expect(shown()).toEqual([brief, true, true, true, true]);
  press('Cancel');
  press('Confirm discard'); // it took long to write
  run();
  expect(shown()).toEqual(blank);
});

test('so does a half-made squad', () => {
  open();
  const edit = () => fireEvent.click(card('Night shift').getByRole('button', { name: 'Edit squad' }));
  edit();
  type('Name', 'Day shift');
  cleanup();
  render(<SquadPicker />);
  edit();
  press('Back');
  edit();
  expect(field('Name').value).toBe('Day shift');
  press('Cancel');
  edit();
  expect(field('Name').value).toBe('Night shift');
});

test('a refused start loses nothing; an accepted one shows the mission and starts it', async () => {
  let refused = true;
  const created = { ...sampleSnapshot.missions[0]!, id: 'new' };
  app().setScreen('squads');
  const bridge = open({
    'mission:create': () => (refused ? refuse('MAESTRO_UNAVAILABLE', 'Install Claude Code.') : created),
  });
  fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  type('Brief', '  \n');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Start mission' }).disabled).toBe(true);
  type('Brief', ' Build a shop ');
  await act(async () => press('Attach files'));
  pick('Budget cap', 'No cap');
  pick('End-to-end tests', 'On');
  pick('Effort', 'high');
  press('Models for this mission');
  pick('Backend developer', 'Sonnet');
  press('Opus'); // leaves the pool, so only Sonnet is released
  press('Start mission');
  expect((await screen.findByRole('alert')).textContent).toBe('Install Claude Code.');
  expect(field('Brief').value).toBe(' Build a shop ');
  expect(screen.getByText('sign-in-sketch.png')).toBeDefined();
  expect(app()).toMatchObject({ screen: 'squads', activeMissionId: 'passkeys' });

  refused = false;
  press('Start mission');
  await waitFor(() => expect(bridge.inputs('mission:start')).toEqual([{ missionId: 'new' }]));
  expect(app()).toMatchObject({ screen: 'cockpit', activeMissionId: 'new' });
  expect(bridge.inputs('mission:create')[1]).toEqual({
    workspaceId: 'tidepool-web',
    mode: 'squad',
    squadId: 'mine',
    brief: 'Build a shop',
    maxUsd: null,
    attachments: [expect.objectContaining({ name: 'sign-in-sketch.png' })],
    e2e: true,
    figmaSourceIds: [],
    modelPool: ['sonnet'],
    agentModels: { backend: 'sonnet' },
    effort: 'high',
  });

  const MaestroLine = () => <textarea aria-label="To the maestro" {...useSharedKeyboard('new')} />;
  cleanup();
  render(<MaestroLine />);
  expect(document.activeElement).toBe(field('To the maestro'));
});

test('the form says who will lead', async () => {
  const leader = { backend: 'codex', model: 'gpt-6-sol', leftOut: { model: 'opus', why: 'program' } } as const;
  let isReady = true;
  open({ 'mission:leader': () => (isReady ? leader : refuse('MAESTRO_UNAVAILABLE', 'No agent CLI is usable.')) });
  fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  expect((await screen.findByText(/^Led by/)).textContent).toMatch(/Codex, GPT-6 Sol. Opus, .* only on Claude Code/);
  isReady = false;
  act(() => app().patch({ clis: [cli('codex', true, true)] }));
  await waitFor(() => expect(screen.queryByText(/^Led by/)).toBeNull());
});

test('a brief goes along to a project that has none, and each project keeps its own', async () => {
  const bridge = open({ 'mission:create': { ...sampleSnapshot.missions[0]!, id: 'new' } });
  const goTo = async (project: string) => {
    await act(() => bridge.evu.workspace.activate(project));
    screen.getByText(`In ${project}.`);
  };
  const openIn = async (project: string) => {
    cleanup();
    await act(() => bridge.evu.workspace.activate(project));
    render(<SquadPicker />);
    fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  };
  const shown = () => [field('Brief').value, screen.queryAllByText('sign-in-sketch.png').length];
  const blank = [custom.briefTemplate, 0];
  await openIn('tidepool-web');
  type('Brief', 'Build a shop');
  await act(async () => press('Attach files'));
  await goTo('ledger-api');
  expect(shown()).toEqual(['Build a shop', 1]);
  press('Remove attachment');
  expect(shown()).toEqual(['Build a shop', 0]);
  press('Cancel');
  await openIn('ledger-api');
  expect(shown()).toEqual(blank);
  await goTo('tidepool-web');
  expect(shown()).toEqual(['Build a shop', 1]);

  await goTo('ledger-api');
  type('Brief', 'Build a ledger');
  await goTo('tidepool-web');
  expect(shown()).toEqual(['Build a shop', 1]);
  await goTo('ledger-api');
  expect(shown()).toEqual(['Build a ledger', 1]);
  press('Cancel');

  await openIn('tidepool-web');
  await goTo('ledger-api');
  press('Start mission');
  await waitFor(() => expect(app()).toMatchObject({ activeWorkspaceId: 'ledger-api', activeMissionId: 'new' }));
  expect(bridge.inputs('mission:create')).toMatchObject([
    { workspaceId: 'ledger-api', brief: 'Build a shop', attachments: [{ name: 'sign-in-sketch.png' }] },
  ]);
  for (const project of ['ledger-api', 'tidepool-web']) {
    await openIn(project);
    expect(shown()).toEqual(blank);
  }

  type('Brief', 'Sell tea');
  await goTo('ledger-api');
  press('Cancel');
  await openIn('tidepool-web');
  expect(shown()).toEqual(blank);
});

test('a start that takes its time fetches nobody back from where they have gone', async () => {
  app().setScreen('squads');
  const bridge = open({
    'mission:create': () => {
      app().setScreen('settings');
      return { ...sampleSnapshot.missions[0]!, id: 'new' };
    },
  });
  fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  type('Brief', 'Build a shop');
  await act(async () => press('Start mission'));
  await waitFor(() => expect(bridge.inputs('mission:start')).toEqual([{ missionId: 'new' }]));
  expect(app()).toMatchObject({ screen: 'settings', activeMissionId: 'passkeys' });
});

test('a mission that began before another project came in front is shown in its own', async () => {
  const bridge: ReturnType<typeof open> = open({
    'mission:create': async () => {
      await bridge.evu.workspace.activate('ledger-api');
      return { ...sampleSnapshot.missions[0]!, id: 'new' };
    },
  });
  fireEvent.click(card('Night shift').getByRole('button', { name: 'Run this squad' }));
  type('Brief', 'Build a shop');
  await act(async () => press('Start mission'));
  await waitFor(() => expect(app()).toMatchObject({ activeWorkspaceId: 'tidepool-web', activeMissionId: 'new' }));
});
