import { act, cleanup, fireEvent, render, renderHook, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { useEvolution } from './data/store.ts';
import { EvolutionScreen } from './EvolutionScreen.tsx';
import { useEvolutionApprovals } from './index.ts';

beforeEach(() => useEvolution.setState(useEvolution.getInitialState()));
afterEach(cleanup);

const start = (replies: Replies = {}) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  render(<EvolutionScreen />);
  return bridge;
};
const press = async (name: string | RegExp, role = 'button') =>
  fireEvent.click((await screen.findAllByRole(role, { name })).at(-1)!);
const type = (field: HTMLElement, value: string) => fireEvent.change(field, { target: { value } });
const graph = () => screen.findByRole('group', { name: /^Evolution graph of Piloto/ });

test('a candidate is reached by the keys, read without its secret, approved and promoted', async () => {
  const bridge = start();
  const { result: badge } = renderHook(useEvolutionApprovals);
  await waitFor(() => expect(badge.current).toBe(1));
  const drawing = await graph();
  for (const key of ['ArrowRight', ...Array<string>(8).fill('ArrowDown'), 'Enter']) fireEvent.keyDown(drawing, { key });
  await screen.findByText('Secrets: •••• (value changed)');
  expect(document.body.innerHTML).not.toContain('hunter2');

  fireEvent.keyDown(drawing, { key: 'Enter', shiftKey: true });
  await screen.findByText('Evolution · v2.1 → v2.10');
  await press(/248 unchanged lines/);
  await screen.findByText('Show 101 more lines');
  expect(document.body.innerHTML).not.toContain('hunter2');

  type(screen.getByLabelText('Add a note (optional)'), ' Looks right. ');
  expect(screen.getAllByText(/^Needs your approval/)).toHaveLength(2);
  await press('Approve');
  await press('Promote');
  await screen.findByText('v2.10 promoted');
  await waitFor(() => expect(screen.queryByText(/^Needs your approval/)).toBeNull());
  expect(bridge.inputs('evolution:approve')).toEqual([{ candidateId: 'for-pilot-v2.10', reason: 'Looks right.' }]);
  await waitFor(() => expect(badge.current).toBe(0));
});

test('a rollback needs a reason, and only "Cancel" costs what was typed', async () => {
  const bridge = start({
    'evolution:rollback': () => refuse('evolution/bad_state', 'v2.0 is already the active version.'),
  });
  await press('Roll back…');
  const reason = await screen.findByLabelText<HTMLTextAreaElement>('Why are you rolling back? (required)');
  for (const text of ['   ', 'x'.repeat(2001), ' Too slow ']) {
    type(reason, text);
    await press('Roll back to v2.0');
  }
  expect((await screen.findByRole('alert')).textContent).toBe('v2.0 is already the active version.');
  expect(bridge.inputs('evolution:rollback')).toEqual([
    { agentId: 'pilot', toVersionId: 'pilot-v2.0', reason: 'Too slow' },
  ]);
  expect([reason.value, useEvolution.getState().notice]).toEqual([' Too slow ', 'This version changed — refreshed']);
  await press('Close');
  await press('Roll back…');
  await screen.findByDisplayValue('Too slow');
  await press('Cancel');
  await press('Roll back…');
  expect(await screen.findByLabelText('Why are you rolling back? (required)')).toHaveProperty('value', '');
});

test('only changed settings are sent, and an analysis can be asked for again once evolution is on', async () => {
  const bridge = start();
  const request = () => screen.getByRole('button', { name: 'Request analysis' });
  await graph();
  await press('Evolution autonomy');
  const weight = await screen.findByLabelText<HTMLInputElement>('Quality');
  for (const text of ['', '0', '0.0', '0.05']) {
    type(weight, text);
    expect(weight.value).toBe(text);
  }
  type(screen.getByLabelText('Pause length in days'), '5000');
  await press('Cost increase above', 'checkbox');
  await press('Evolution', 'switch');
  await press('Save settings');
  await waitFor(() => expect(request().title).toBe('Evolution is off'));

  await press('Turn on');
  await press('Evolution', 'switch');
  await press('Save settings');
  await waitFor(() => expect(request().title).toBe(''));
  fireEvent.click(request());
  await screen.findByText('An evolution is already open — decide it first');
  expect(bridge.inputs('evolution:settingsSet')).toEqual([
    { enabled: false, pauseDays: 365, scoreWeights: { quality: 0.05 }, requireApprovalFor: { costIncreasePct: null } },
    { enabled: true },
  ]);
});

test('an analysis is followed to its end', async () => {
  start();
  await graph();
  await press(/Escriba/);
  await press('Request analysis');
  expect((await screen.findByRole<HTMLButtonElement>('button', { name: 'Analyzing…' })).disabled).toBe(true);
  await screen.findByText('Not enough evidence yet on v1.0.');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Request analysis' }).disabled).toBe(false);
});

test('a paused agent says when it goes on', async () => {
  start();
  await graph();
  await press(/Revisor/);
  const sentence = await screen.findByText(/^The last 3 attempts didn't beat v1.1/);
  expect(sentence.textContent).toContain('Resumes in 5 days.');
});

test('the timeline loses no event between its pages when a new one comes', async () => {
  const bridge = start();
  await press('Timeline', 'tab');
  await press('Load older');
  await screen.findByText(/^Baseline v1.0 recorded/);
  const rows = () => document.querySelectorAll('time').length;
  const before = rows();
  await act(() => bridge.evu.evolution.reject({ candidateId: 'for-pilot-v2.10', reason: '<b>No</b>' }));
  await screen.findByText('“<b>No</b>”');
  expect([rows(), useEvolution.getState().announcement]).toEqual([before + 1, 'Candidate rejected.']);
  await press('Rollbacks');
  expect(rows()).toBe(1);
});

test('the rail is one stop for Tab, and the table keeps agents without a fitness last', async () => {
  start();
  await graph();
  const items = within(screen.getByRole('navigation')).getAllByRole('button').slice(1);
  expect(items.map(({ tabIndex }) => tabIndex)).toEqual([-1, 0, -1, -1]);
  fireEvent.keyDown(items[1]!, { key: 'Home' });
  fireEvent.click(document.activeElement!);

  const names = () => [...document.querySelectorAll('td strong')].map(({ textContent }) => textContent);
  await press('Fitness');
  expect(names()).toEqual(['Piloto', 'Revisor', 'Escriba']);
  await press('Fitness');
  expect(names()).toEqual(['Revisor', 'Piloto', 'Escriba']);
});

test('an agent that has gone leads back to the table', async () => {
  start({ 'evolution:agent': () => refuse('evolution/not_found', 'Unknown agent pilot.') });
  await screen.findByText('That agent or version no longer exists');
  expect(screen.getByRole('heading', { name: 'Agents · 3 observed · 1 evolving' })).toBeTruthy();
});
