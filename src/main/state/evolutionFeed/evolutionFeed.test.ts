import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { aCard, aColumn, aPane, testState } from '../testing.ts';
import type { EvidenceView, EngineView } from './attach.ts';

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

test('the objects of agent evolution see the state as it is now, and hear of each other', () => {
  const { state, snapshot } = testState({
    boardColumns: [aColumn({ title: 'QA' })],
    boardCards: [aCard()],
    panes: [aPane()],
  });
  const views: { evidence?: EvidenceView; engine?: EngineView<object, object> } = {};
  const collector = { onPaneMessage: vi.fn<() => void>() };
  const service = { attachEngine: vi.fn<() => void>() };
  const engine = { onExecutionSettled: vi.fn<() => void>() };
  const attached = state.attachEvolution({
    collector: (view) => {
      views.evidence = view;
      return collector as never;
    },
    service: () => service as never,
    engine: (view) => {
      views.engine = view;
      return engine;
    },
  });
  expect(attached).toEqual({ collector, service, engine });
  expect(service.attachEngine).toHaveBeenCalledWith(engine);

  const evidence = views.evidence!;
  snapshot.settings.evolution = { ...snapshot.settings.evolution, enabled: false };
  expect(evidence.enabled()).toBe(false);
  expect([evidence.cardRole('card1'), evidence.cardRole('gone')]).toEqual(['qa_test', null]);
  evidence.onSettled('row' as never);
  expect(engine.onExecutionSettled).toHaveBeenCalledWith('row');
  expect(views.engine!.knownSkills).toContain('security-review');
  state.evolutionFeed.noteMaestroPaneMessage('p1');
  expect(collector.onPaneMessage).toHaveBeenCalledWith('p1', 'maestro');
});
