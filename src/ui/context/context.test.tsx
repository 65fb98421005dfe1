import type { ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { createFakeBridge, refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { degradedEngine, knowledgeReplies, sampleFact } from '../fakeBridge/knowledge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { ContextScreen } from './ContextScreen.tsx';
import { fmtBytes, fmtRate, stepConfidence } from './format.ts';

afterEach(cleanup);

/** With the first five facts of the sample. */
const open = async (tab: string, replies: Replies = {}) => {
  const facts = [0, 1, 2, 3, 4].map(sampleFact);
  const bridge = createFakeBridge({
    replies: { ...knowledgeReplies(), 'contextEngine:facts': { facts, total: 5 }, ...replies },
  });
  bridge.install();
  useApp.setState(emptyAppState);
  useApp.getState().hydrate(sampleSnapshot);
  render(<ContextScreen />);
  fireEvent.click(await screen.findByRole('tab', { name: tab }));
  return bridge;
};
const subjects = () => screen.queryAllByRole('listitem').map((row) => row.querySelector('b')!.textContent);

test('figures round halves up', () => {
  expect([fmtRate(0.155), fmtRate(null), fmtBytes(1536), fmtBytes(5 * 2 ** 30)]).toEqual([
    '16%',
    '—',
    '1.5 KB',
    '5120.0 MB',
  ]);
  expect([stepConfidence(0.75, -0.1), stepConfidence(0.75, 0.1), stepConfidence(1, 0.1)]).toEqual([0.7, 0.9, 1]);
});

test('a fact is corrected in its place, and what a model wrote stays text', async () => {
  await open('Facts');
  const row = within((await screen.findByText('Prices')).closest('li')!);
  fireEvent.click(row.getByLabelText('Decrease confidence'));
  await row.findByText('70%');
  fireEvent.click(row.getByLabelText('Invalidate'));
  await row.findByText('Invalidated');
  expect(row.getByLabelText<HTMLButtonElement>('Pin').disabled).toBe(true);
  expect(subjects()[0]).toBe('Prices');
  screen.getByText(/<b>add<\/b>/);
});

test('what became of a card is told by its title, not by its id', async () => {
  const { id, title } = sampleSnapshot.boardCards[0]!;
  const outcome = { ...sampleFact(0), subject: id, statement: `Card ${id} finished done: It adds up` };
  await open('Facts', { 'contextEngine:facts': { facts: [outcome], total: 1 } });
  await screen.findByText(`Card ${title} finished done: It adds up`);
  expect(subjects()).toEqual([title]);
});

test('one search is under way at a time, and finds facts that are not in the list', async () => {
  const all = [0, 1, 2, 3, 4].map(sampleFact);
  const answers: ((facts: ContextFact[]) => void)[] = [];
  const bridge = await open('Facts', {
    'contextEngine:facts': ({ text }) =>
      text
        ? new Promise((answer) => answers.push((facts) => answer({ facts, total: facts.length })))
        : { facts: all, total: 5 },
  });
  await screen.findByText('Prices');
  const type = (value: string) => fireEvent.change(screen.getByRole('searchbox'), { target: { value } });
  const answer = (place: number, fact: ContextFact) => act(async () => answers[place]!([fact]));
  ['t', 'te', 'tes'].forEach(type);
  await answer(0, all[0]!);
  await answer(1, { ...all[2]!, id: 'old', subject: 'Old tests' });
  expect(bridge.inputs('contextEngine:facts').flatMap(({ text }) => text ?? [])).toEqual(['t', 'tes']);
  expect(subjects()).toEqual(['Old tests']);
  ['test', ' '].forEach(type);
  await answer(2, all[2]!);
  expect(subjects()).toHaveLength(5);
});

test('older facts come page by page', async () => {
  const all = Array.from({ length: 203 }, (_, place) => ({
    ...sampleFact(0),
    id: `${place}`,
    subject: `Fact ${place}`,
  }));
  await open('Facts', {
    'contextEngine:facts': ({ offset }) => ({ facts: all.slice(offset, offset + 200), total: 203 }),
  });
  await screen.findByText('Fact 199');
  fireEvent.click(screen.getByText('Show older facts'));
  await screen.findByText('Fact 202');
  expect(screen.queryByText('Show older facts')).toBeNull();
});

test('a tab follows the chosen mission, and lets go of one that is deleted', async () => {
  const bridge = await open('Briefings', {
    'contextEngine:briefings': ({ missionId }) => (missionId ? [] : refuse('HANDLER_ERROR', 'busy')),
  });
  await screen.findByText('[HANDLER_ERROR] busy');
  fireEvent.change(screen.getByLabelText('Filter by mission'), { target: { value: 'runner' } });
  await screen.findByText('No briefings compiled yet.');
  act(() => useApp.setState(({ missions }) => ({ missions: missions.filter(({ id }) => id !== 'runner') })));
  await waitFor(() =>
    expect(bridge.inputs('contextEngine:briefings').at(-1)).toEqual({ workspaceId: expect.any(String), limit: 100 }),
  );
});

test('a reset needs two clicks in a row, and its refusal is shown', async () => {
  const bridge = await open('Overview');
  const reset = await screen.findByText('Reset database');
  fireEvent.click(reset);
  fireEvent.blur(reset);
  fireEvent.click(reset);
  expect(bridge.inputs('contextEngine:reset')).toEqual([]);
  fireEvent.click(reset);
  await screen.findByText(/^\[MISSION_RUNNING\] Cannot reset/);
});

test('a degraded engine says why, and shows no empty lists', async () => {
  await open('Overview', degradedEngine);
  screen.getByText(/user_version 4 is newer/);
  fireEvent.click(screen.getByRole('tab', { name: 'Episodes' }));
  screen.getByText('Context Engine unavailable');
  expect(screen.queryByText('No episodes recorded yet.')).toBeNull();
});
