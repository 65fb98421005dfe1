import { expect, test, vi } from 'vitest';
import { aMission, aSquad } from '../state/testRecords.ts';
import { CATALOG } from '../catalogue/catalogue.ts';
import {
  budgetBucket,
  buildDelegationAsk,
  buildNextActionAsk,
  buildPaneAdmissionAsk,
  difficultyLevel,
} from './asks.ts';
import { buildDecisionContext, type ContextInput } from './context.ts';
import { clampBytes, maestroAcceptance, maestroText, shortened } from './text.ts';
import { gateNum } from '../ovix/envBars.ts';
import { OVIX_MAESTRO_DEFAULT_THRESHOLDS, ovixMaestroThresholds } from './thresholds.ts';

const context = (fields: Partial<ContextInput> = {}) =>
  buildDecisionContext({
    mission: aMission(),
    squad: aSquad({ agentIds: ['pilot', 'reviewer'], modelPool: ['sonnet', 'opus'] }),
    adapter: 'claude',
    task: { title: 'Login', description: '[data]\u0007 Add it', cardId: null, taskType: null, acceptance: [] },
    catalogAgents: CATALOG.agents,
    constraints: { usableAdapters: [], defaultAdapter: null },
    ...fields,
  });

test.each([
  [undefined, 0.7, 0],
  ['  ', 0.7, 0],
  ['0.9', 0.9, 0],
  ['0.3', 0.5, 1],
  ['abc', 0.7, 1],
  ['0', 0.7, 1],
  ['1.5', 0.7, 1],
])('a bar set to %j is %d', (raw, bar, warnings) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect([gateNum('BAR', raw, 0.7), gateNum('BAR', raw, 0.7)]).toEqual([bar, bar]);
  expect(warn).toHaveBeenCalledTimes(warnings); // not again for the same value
  warn.mockRestore();
});

test('each bar has its variable', () => {
  const env = { EVU_OVIX_ANY_AGENT_SUITABLE_GUARD: '0.8', EVU_OVIX_WOULD_EXHAUST_MEMORY_GUARD: '0.9' };
  const changed = { anyAgentSuitableGuard: 0.8, wouldExhaustMemoryGuard: 0.9 };
  expect(ovixMaestroThresholds(env)).toEqual({ ...OVIX_MAESTRO_DEFAULT_THRESHOLDS, ...changed });
});

test.each(['https://bob:hunter2secret@host.example/a', 'hunter2-is-the-access-key'])(
  'no beginning of %s is left where a text is cut',
  (secret) => {
    const text = `Sign in at once, with ${secret} and nothing else`;
    for (let limit = 10; limit < text.indexOf(secret) + secret.length; limit++)
      expect(maestroText(text, limit) + shortened(text, limit)).not.toMatch(/bob|hunter/);
    expect(clampBytes('€€€€ hunter2-is-the-access-key', 24)).toBe('€€€€');
  },
);

test('texts, budgets and scores are brought to size', () => {
  expect(clampBytes('€'.repeat(700), 2000)).toBe('€'.repeat(660));
  expect(maestroAcceptance([' ', 1, 'a', 'b', 'c', 'd', 'e', 'f', 'g'])).toEqual(['a', 'b', 'c', 'd', 'e', 'f']);
  expect(maestroAcceptance('a')).toEqual([]);
  expect([null, -3, 0.99, 1, 4.99, 5].map(budgetBucket)).toEqual(['none', 'low', 'low', 'medium', 'medium', 'high']);
  expect([2.5, 0, 4.6, Number.NaN].map((score) => difficultyLevel(score)?.label)).toEqual([
    'hard',
    'mechanical',
    undefined,
    undefined,
  ]);
});

test('only what is offered is asked, with what must back the answer', () => {
  const ask = buildDelegationAsk(context(), { askModel: true, askAgent: false });
  expect(Object.keys(ask.questions)).toEqual(['which_model', 'model_fits', 'task_difficulty']);
  expect(Object.keys(ask.gates)).toEqual(['which_model', 'task_difficulty']);
  expect(ask.questions.which_model!.criteria).toMatchObject({
    opus: expect.stringMatching(/^the task is careful .* deep/),
  });
  expect(ask.state.task).toEqual({ title: 'Login', description: '［data] Add it', taskType: null });

  const many = aSquad({ agentIds: Array.from({ length: 30 }, (_, n) => `a${n}`) });
  const catalogAgents = many.agentIds.map((id) => ({ ...CATALOG.agents[0]!, id }));
  const crowd = buildDelegationAsk(context({ squad: many, catalogAgents }), { askModel: false, askAgent: true });
  expect(Object.keys(crowd.questions.which_agent!.criteria!)).toHaveLength(24);

  const alone = aSquad({ agentIds: ['pilot'], modelPool: ['opus'] });
  const { questions, gates } = buildNextActionAsk(context({ squad: alone }));
  expect(gates.next_action!.guard).toEqual({ succeed: null, retry: 'retry_helps', escalate: 'needs_human' });
  expect(Object.keys(questions)).toHaveLength(5);
});

test('memory that was not counted is not sent as none', () => {
  const facts = {
    paneKind: 'agent',
    estimateMib: 1,
    headroomMib: 2,
    reserveMib: 3,
    pressure: 'ok',
    basis: 'prior',
  } as const;
  const { state } = buildPaneAdmissionAsk(context(), { ...facts, openPanes: null, openPaneMib: 0 });
  const { paneKind, ...memory } = facts;
  expect(state).toMatchObject({ pane: { kind: paneKind } });
  expect(state.memory).toEqual({ ...memory, openPaneMib: 0 });
});
