import { type BotJourneyEntity, emptyBotJourney } from '@halvek/shared/domain/bot/journey';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { aHop, sampleBots } from '../../fakeBridge/sampleBots.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { aCard, aSchedule, sampleHarness, samplePlaybook } from '../../fakeBridge/schedules.ts';
import { aLoginRequest } from '../../fakeBridge/webSessions.ts';
import { useApp } from '../../store/app.ts';
import { forgetDraftsOf } from '../../store/drafts.ts';
import { removeSchedule, reset, setSchedules, useBots } from '../store/bots.ts';
import { BotSchedules } from './BotSchedules.tsx';

afterEach(() => {
  vi.useRealTimers();
  cleanup();
  reset();
  forgetDraftsOf('leads');
});

const show = (replies: Replies = {}) => {
  const bridge = createSampleBridge(sampleBots, replies);
  bridge.install();
  setSchedules([aSchedule('leads')]);
  render(<BotSchedules bot={sampleBots.bots.find(({ id }) => id === 'atlas')!} narrow={false} />);
  const boardChanged = () => act(() => bridge.push('bots:event', { type: 'journey.updated', scheduleId: 'leads' }));
  return { ...bridge, boardChanged };
};
const press = async (name: string | RegExp) =>
  fireEvent.click((await screen.findAllByRole('button', { name })).at(-1)!);
const fill = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const alerts = () => screen.queryAllByRole('alert').map(({ textContent }) => textContent);

test('bad input is named under its field, and the draft stays', async () => {
  const { inputs } = show({ 'bots:scheduleCreate': { schedule: aSchedule('Digest') } });
  await press('New schedule');
  fill('Briefing', ' Sum up ');
  expect(alerts()).toEqual([]);
  await press('Create schedule');
  expect(alerts()).toEqual(['Give the schedule a name.']);
  fill('Name', 'Digest');
  for (const [value, unit, ...errors] of [
    ['4', 'minutes', 'The minimum interval is 5 minutes.'],
    ['31', 'days', 'The maximum interval is 30 days.'],
    ['1.5', 'hours', 'Enter a whole number, 1 or more.'],
    [' 720 ', 'hours'],
  ]) {
    fill('Repeat every', value!);
    fill('Unit', unit!);
    expect(alerts()).toEqual(errors);
  }
  await press('Create schedule');
  await screen.findByText('Digest');
  expect(inputs('bots:scheduleCreate')).toEqual([
    { botId: 'atlas', name: 'Digest', briefing: 'Sum up', every: { value: 720, unit: 'hours' }, enabled: true },
  ]);
  expect(screen.getAllByText('every 2 hours')).toHaveLength(2);
});

test('a half-written schedule waits for the next try, until the person cancels it', async () => {
  show();
  await press('New schedule');
  fill('Briefing', 'Each morning, read');
  fireEvent.keyDown(screen.getByLabelText('Briefing'), { key: 'Escape' });
  expect(screen.queryByRole('dialog')).toBeNull();
  await press('New schedule');
  expect(screen.getByLabelText('Briefing')).toHaveProperty('value', 'Each morning, read');
  await press('Cancel');
  await press('New schedule');
  expect(screen.getByLabelText('Briefing')).toHaveProperty('value', '');
});

test('a schedule that was switched off meanwhile stays off when what waited in its form is saved', async () => {
  show();
  await press('Edit');
  fill('Name', 'Digest');
  cleanup(); // another screen
  const { inputs } = show({ 'bots:scheduleUpdate': { schedule: aSchedule('leads') } });
  act(() => setSchedules([aSchedule('leads', { enabled: false })]));
  await press('Edit');
  await press('Save changes');
  await waitFor(() =>
    expect(inputs('bots:scheduleUpdate')).toMatchObject([{ patch: { name: 'Digest', enabled: false } }]),
  );
});

test('a schedule tells at which time of day it runs next', () => {
  show();
  act(() => setSchedules([aSchedule('leads', { nextRunAt: new Date().setHours(32, 30) })]));
  expect(screen.getByText(/8:30\sAM$/)).toBeTruthy();
});

test('a run whose helper needs a sign-in says so, and shows the card', async () => {
  show();
  act(() => {
    useBots.setState({ activeRuns: { 'runs-of-leads': 'r9' } });
    useApp.getState().patch({ webLoginRequests: [aLoginRequest('login', { botId: 'iris', runId: 'r9' })] });
  });
  expect(await screen.findByText('Waiting for you')).toBeTruthy();
  expect(screen.getByText(/needs you to log in/)).toBeTruthy();
});

test('what a run was not allowed to do waits for the person after its end, and can then be allowed for good', async () => {
  const { inputs } = show();
  const hop = { conversationId: 'runs-of-leads', rootMessageId: 'r8', finishedAt: Date.now() };
  const patch = (status: 'awaiting_approval' | 'expired', ...ids: string[]) =>
    act(() => useApp.getState().patch({ botDelegations: ids.map((id) => aHop(id, { ...hop, status })) }));
  const lastError = { code: 'bots/needs-permission', message: 'Atlas may not ask Iris' };
  act(() => setSchedules([aSchedule('leads', { lastStatus: 'failed', lastError })]));
  const asks = sampleBots.bots.map((bot) => ({
    ...bot,
    delegation: { ...bot.delegation, otherPeers: 'ask' as const },
  }));
  act(() => useApp.getState().patch({ bots: asks }));
  patch('awaiting_approval', 'hop');
  expect(await screen.findByText('Waiting for you')).toBeTruthy();
  expect(screen.getByText('Allow once')).toBeTruthy();
  patch('expired', 'hop', 'another');
  expect(screen.getByText('Atlas may not ask Iris')).toBeTruthy();
  expect(screen.getAllByText('Always allow')).toHaveLength(1);
  await press('Always allow');
  expect(inputs('bots:grantSet')).toEqual([{ fromBotId: 'atlas', toBotId: 'iris', mode: 'always' }]);
});

test('a new name leaves the interval as it is stored', async () => {
  const schedule = aSchedule('leads', { every: { value: 120, unit: 'minutes' } });
  const { inputs } = show({ 'bots:scheduleUpdate': { schedule } });
  await press('Edit');
  expect(screen.getByLabelText('Repeat every')).toHaveProperty('value', '2');
  fill('Name', 'Digest');
  await press('Save changes');
  await waitFor(() => expect(inputs('bots:scheduleUpdate')).toMatchObject([{ patch: { every: schedule.every } }]));
});

test('a run that could not start is a failure, not a skip', async () => {
  const schedule = aSchedule('leads', { lastStatus: 'failed', lastError: { code: 'x', message: 'No such CLI.' } });
  show({ 'bots:scheduleRunNow': { schedule, runId: null } });
  await press('Run now');
  await waitFor(() => expect(alerts()).toEqual(['No such CLI.']));
  expect(screen.queryByText(/busy/)).toBeNull();
});

test('a refused edit of a fact stays in its editor, and the panel goes with its schedule', async () => {
  const { inputs } = show({
    'bots:harness': { ...sampleHarness, facts: sampleHarness.facts.slice(0, 2) },
    'bots:harnessFactUpdate': () => refuse('bots/harness-invalid', 'Not so.'),
  });
  await press(/Intelligence/);
  fireEvent.keyDown(await screen.findByRole('treeitem', { name: /Note 1/ }), { key: 'Enter' });
  await press('Edit');
  fill('Fact text', ' Mornings ');
  await press('Save');
  await waitFor(() => expect(alerts()).toEqual(['Not so.']));
  expect(inputs('bots:harnessFactUpdate')).toEqual([
    { scheduleId: 'leads', factId: 'f1', patch: { text: 'Mornings' } },
  ]);
  await press('Close details');
  fireEvent.keyDown(screen.getByRole('treeitem', { name: /Note 1/ }), { key: 'Enter' });
  await press('Edit');
  expect(screen.getByLabelText('Fact text')).toHaveProperty('value', ' Mornings ');
  act(() => removeSchedule('leads'));
  expect(screen.getByText('No schedules yet')).toBeTruthy();
});

test('saving a card sends only what the person changed, beside the changes of the bot', async () => {
  let card = aCard('Ana');
  const { inputs, boardChanged } = show({
    'bots:journeyEntity': () => card,
    'bots:journeyEntityUpdate': () => (card = { ...card, fields: { ...card.fields, role: 'Head of sales' } }),
  });
  await press('Journey');
  await press('Ana');
  await screen.findByLabelText('Role');
  fill('Role', 'Head  of sales ');
  for (const status of ['won', 'active']) fill('Status', status); // taken back, it is not held against the bot
  card = { ...card, status: 'paused', fields: { company: 'Globex' } } satisfies BotJourneyEntity;
  boardChanged();
  await screen.findByDisplayValue('Globex');
  expect(screen.getByLabelText('Status')).toHaveProperty('value', 'paused');
  await press('Save');
  await waitFor(() => expect(screen.queryByText('Unsaved changes')).toBeNull());
  expect(inputs('bots:journeyEntityUpdate')[0]?.patch).toEqual({ fields: { role: 'Head  of sales ' } });

  card = { ...card, fields: { role: 'Retired' } }; // what was saved is no longer held against the bot
  boardChanged();
  await screen.findByDisplayValue('Retired');

  fill('Status', 'won');
  fill('Role', 'Consultant');
  await press('Close details');
  await press('Ana');
  await screen.findByDisplayValue('Consultant');
  expect(screen.getByLabelText('Status')).toHaveProperty('value', 'won'); // chosen beside what was written
});

test('a card that may be contacted says which of its addresses stay closed', async () => {
  const reply = ({ keys }: { keys: string[] }) => ({ optedOut: keys });
  const fields = { role: 'Eva@Site.com', company: 'Globex' };
  show({ 'bots:journeyEntity': aCard('Ana', { fields }), 'bots:optOuts': reply });
  await press('Journey');
  await press('Ana');
  expect(await screen.findByText(/write nothing to eva@site\.com:/)).toBeTruthy();
});

test('a card is moved at once, but one that opted out only after a question', async () => {
  const { inputs } = show();
  await press('Journey');
  await screen.findByText('Eva');
  fill('Move Eva to another column', 'stage:visit');
  await press('Keep opted out');
  fill('Move Bruno to another column', 'stage:engage');
  await within(screen.getByRole('region', { name: 'Engage' })).findByText('Bruno');
  fill('Move Eva to another column', 'stage:visit');
  await press('Move and allow contact');
  expect(inputs('bots:journeyEntityUpdate').map(({ patch }) => patch)).toEqual([
    { stageId: 'engage' },
    { status: 'active' },
  ]);
});

test('a bot that may make a board by itself is not said to have none, and can be kept from it', async () => {
  const counts = { byStage: {}, byStatus: { active: 0, paused: 0, won: 0, lost: 0, opted_out: 0 }, due: 0 };
  let journey = { ...emptyBotJourney('leads', 'atlas', 0), suppressedCount: 0, entityCount: 0, counts };
  const { inputs } = show({
    'bots:journey': () => journey,
    'bots:journeySetEnabled': ({ enabled }) => (journey = { ...journey, enabled, disabledByUser: !enabled }),
  });
  await press('Journey');
  await screen.findByText('No board yet');
  expect(screen.queryByText(/turn it on/)).toBeNull();
  fireEvent.click(screen.getByRole('switch', { name: 'Journey memory' }));
  await screen.findByText(/turn it on/);
  expect(inputs('bots:journeySetEnabled')).toMatchObject([{ enabled: false }]);
});

test('a burst of pushes loads the board four times a second, and once after the last', async () => {
  const { inputs, boardChanged } = show();
  await press('Journey');
  await screen.findByText('Eva');
  vi.useFakeTimers();
  for (let writes = 0; writes < 99; writes++) {
    boardChanged();
    await act(() => vi.advanceTimersByTimeAsync(10));
  }
  expect(inputs('bots:journeyEntities')).toHaveLength(1 + 4);
  await act(() => vi.advanceTimersByTimeAsync(5000));
  expect(inputs('bots:journeyEntities')).toHaveLength(1 + 5);
});

test('what was written on a card waits while another one shows', async () => {
  const { inputs } = show();
  await press('Journey');
  await press('Ana');
  fireEvent.change(await screen.findByLabelText('Notes'), { target: { value: 'Call on Monday' } });
  await press('Bruno');
  await waitFor(() => expect(screen.getByLabelText('Notes')).toHaveProperty('value', ''));
  await press('Ana');
  await screen.findByDisplayValue('Call on Monday');
  screen.getByText('Unsaved changes');
  await press('Save');
  await waitFor(() => expect(screen.queryByText('Unsaved changes')).toBeNull());
  expect(inputs('bots:journeyEntityUpdate')).toMatchObject([{ entityId: 'Ana', patch: { notes: 'Call on Monday' } }]);
});

test('half-written columns wait beside those that the bot adds meanwhile', async () => {
  const bridge = createSampleBridge(sampleBots);
  bridge.install();
  const journey = await bridge.evu.bots.journey('leads');
  let playbook = samplePlaybook;
  const { inputs, boardChanged } = show({
    'bots:journey': () => ({ ...journey, playbook }),
    'bots:journeyPlaybookSet': () => ({ ...journey, playbook }),
  });
  await press('Journey');
  await press('Edit columns');
  fill('Goal of column 2', 'They know our name');
  await press('Remove field 2');
  fireEvent.keyDown(screen.getByLabelText('Goal of column 2'), { key: 'Escape' });
  const stages = [...playbook.stages, { id: 'thank', name: 'Thank', goal: '', minWaitMinutes: 0 }];
  playbook = { ...playbook, stages, updatedAt: 1 };
  boardChanged();
  await screen.findByRole('region', { name: 'Thank' });
  await press('Edit columns');
  await press('Save columns');
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  const [sent] = inputs('bots:journeyPlaybookSet');
  expect(sent!.playbook.stages.map(({ id, goal }) => `${id}: ${goal}`)).toEqual([
    'visit: ',
    'engage: They know our name',
    'invite: ',
    'thank: ',
  ]);
  expect(sent!.playbook.fields).toEqual([{ key: 'company', label: 'Company' }]);
});

test('the columns editor keeps ids and keys, holds a column with cards, and shows a refusal itself', async () => {
  const { inputs } = show({ 'bots:journeyPlaybookSet': () => refuse('bots/journey-invalid', 'Not so.') });
  await press('Journey');
  await press('Edit columns');
  expect(screen.getByRole('button', { name: 'Save columns' })).toHaveProperty('disabled', true);
  await press('Remove column 1');
  fill('Minimum wait of column 2', 'soon');
  expect(alerts()).toEqual(['Use a whole number.']);
  await press('Remove column 3'); // the wait of the last column counts for nothing
  for (const [n, label] of ['Ação (URL)', 'Role', '名前'].entries()) {
    await press('Add field');
    fill(`Name of field ${n + 3}`, label);
  }
  await press('Save columns');
  await within(screen.getByRole('dialog')).findByText('Not so.');
  const { stages, fields } = inputs('bots:journeyPlaybookSet')[0]!.playbook;
  expect(stages.map(({ id, minWaitMinutes }) => `${id} ${minWaitMinutes}`)).toEqual(['visit 0', 'engage 0']);
  expect(fields?.map(({ key }) => key)).toEqual(['company', 'role', 'acao_url', 'role_2', 'campo']);
});
