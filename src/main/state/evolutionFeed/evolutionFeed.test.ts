import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { aCard, aColumn, aPane, testState } from '../testing.ts';

beforeEach(() => vi.useFakeTimers({ now: 1000 }));
afterEach(() => vi.useRealTimers());

test('a burst of changes is one push that loses none of them', () => {
  const { state, pushed } = testState();
  const { evolutionFeed } = state;
  evolutionFeed.pushEvolutionChanged({ kind: 'execution', agentId: 'a', id: 'x' });
  vi.advanceTimersByTime(200);
  evolutionFeed.pushEvolutionChanged({ kind: 'candidate', agentId: 'b', id: 'x' });
  evolutionFeed.pushEvolutionChanged({ kind: 'execution', agentId: null, id: 'x' });
  vi.advanceTimersByTime(50);
  evolutionFeed.pushEvolutionChanged({ kind: 'settings', agentId: null, id: null });
  vi.advanceTimersByTime(250);
  evolutionFeed.pushEvolutionChanged({ kind: 'event', agentId: 'c', id: 'y' });
  evolutionFeed.cancelPushes();
  vi.advanceTimersByTime(1000);
  expect(pushed('evolution:changed')).toEqual([
    { kind: 'execution', agentId: null, id: 'x', at: 1250, kinds: ['execution', 'candidate'], agentIds: ['a', 'b'] },
    { kind: 'settings', agentId: null, id: null, at: 1500, kinds: ['settings'], agentIds: [] },
  ]);
});

test('a card becomes a task with what went wrong on it', () => {
  const entry = (message: string) => ({ at: 1, actor: 'qa', message });
  const { state } = testState({
    boardCards: [
      aCard({
        description: 'd'.repeat(9000),
        activity: [entry('failed twice'), entry('moved to QA'), entry(`Bug: ${'x'.repeat(600)}`)],
      }),
      aCard({ id: 'blank', description: ' \n' }),
    ],
  });
  const task = state.evolutionFeed.evolutionTaskOf('card1')!;
  expect(task.description).toHaveLength(8000);
  expect(task.notes.map(({ length }) => length)).toEqual([11, 500]);
  expect(state.evolutionFeed.evolutionTaskOf('blank')).toBeNull();
  expect(state.evolutionFeed.evolutionTaskOf('gone')).toBeNull();
});

test('the last usage of a closing pane is written at the end of the app', async () => {
  const { state, panes } = testState();
  const order: string[] = [];
  state.evidence = { flush: () => order.push('flush') } as never;
  panes.closeAll = async () => void order.push('panes');
  await state.shutdown();
  expect(order.slice(-2)).toEqual(['panes', 'flush']);
});

test('agent evolution sees the state as it is now, and hears of it', () => {
  const { state, snapshot } = testState({
    boardColumns: [aColumn({ title: 'QA' })],
    boardCards: [aCard()],
    panes: [aPane()],
  });
  const collector = { onPaneMessage: vi.fn<() => void>() };
  const { view } = state.attachEvolution((given) => ({
    view: given,
    collector: collector as never,
    service: null as never,
    hasEngine: true,
  }));

  snapshot.settings.evolution = { ...snapshot.settings.evolution, enabled: false };
  expect(view.settings().enabled).toBe(false);
  expect([view.cardRole('card1'), view.cardRole('gone')]).toEqual(['qa_test', null]);
  expect(view.knownSkills).toContain('security-review');
  state.evolutionFeed.noteMaestroPaneMessage('p1');
  expect(collector.onPaneMessage).toHaveBeenCalledWith('p1', 'maestro');
});
