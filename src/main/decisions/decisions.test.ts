import { expect, test, vi } from 'vitest';
import type { AdmissionVerdict } from '../machineMemory/admission.ts';
import { aMission, aSquad } from '../state/testRecords.ts';
import { CATALOG } from '../catalogue/catalogue.ts';
import type { DecisionContext } from './context.ts';
import type { DecisionSite } from './contract.ts';
import type { DecisionEnvelope, DecisionKind, MaestroDecisionEngine } from './engine.ts';
import { createMaestroDecisions } from './index.ts';
import { strongerModel } from './outcome.ts';
import { routingTask } from './routing.ts';

/** Answers as told, and refuses the rest as too unsure. */
class ScriptedEngine implements MaestroDecisionEngine {
  readonly answers: Partial<Record<DecisionKind, string>>;
  context: DecisionContext | undefined;

  constructor(answers: Partial<Record<DecisionKind, string>>) {
    this.answers = answers;
  }

  enabled() {
    return true;
  }
  async decideDetailed(kind: DecisionKind, context: DecisionContext) {
    this.context = context;
    const envelope = this.#envelope(kind);
    const refusal = { refusal: 'confidence_below_threshold', confidence: 0.4, guard: 0.9 };
    return envelope ? { envelope, refusal: null, confidence: null, guard: null } : { envelope: null, ...refusal };
  }
  async decideDelegationDetailed(context: DecisionContext, kinds: readonly DecisionKind[]) {
    this.context = context;
    const envelopes = Object.fromEntries(
      kinds.flatMap((kind) => (this.answers[kind] ? [[kind, this.#envelope(kind)!]] : [])),
    );
    return { envelopes, refusals: {}, refusalStats: {} };
  }
  #envelope(kind: DecisionKind) {
    const decision = this.answers[kind];
    const envelope = { decision, confidence: 0.9, guard: 0.8, metadata: { latencyMs: 7 } };
    return decision ? (envelope as DecisionEnvelope) : null;
  }
}

const frame = {
  mission: aMission({ squadId: 's1', maxUsd: 5, usd: 6 }),
  squad: aSquad({ agentIds: ['pilot', 'reviewer'], modelPool: ['sonnet', 'opus', 'flash'] }),
  catalogAgents: CATALOG.agents,
  effort: null,
  card: null,
  constraints: { usableAdapters: [], defaultAdapter: null },
};
const onClaude = { ...frame, adapter: 'claude', agent: null, crossProvider: false } as const;
const anyAgent = { ...frame, pinnedAdapter: null, crossProvider: false, suppressModelDecision: false };

test('without an engine, or without a mission, nothing is asked', async () => {
  const off = createMaestroDecisions(() => null);
  expect(off.enabled()).toBe(false);
  expect(await off.routeModel(onClaude)).toMatchObject({ model: null, refusal: 'engine_off', candidatesOffered: [] });
  expect(await off.routeAgent(anyAgent)).toMatchObject({ agentId: null, refusal: 'engine_off', model: null });
  const on = createMaestroDecisions(() => new ScriptedEngine({ which_model: 'opus' }));
  expect(await on.routeModel({ ...onClaude, mission: null })).toMatchObject({ refusal: 'no_mission' });
});

test.each([
  [
    'one of the pool',
    {},
    'opus',
    { model: 'opus', refusal: null, candidatesOffered: ['sonnet', 'opus'], latencyMs: 7 },
  ],
  ['none', {}, undefined, { model: null, refusal: 'confidence_below_threshold', confidence: 0.4, guard: 0.9 }],
  ['one that was not offered', {}, 'haiku', { model: null, refusal: 'out_of_squad' }],
  ['another provider', { crossProvider: true }, 'flash', { model: 'flash', adapter: 'gemini', refusal: null }],
  [
    'one of a program that is missing',
    { crossProvider: true, constraints: { usableAdapters: ['codex' as const], defaultAdapter: null } },
    'opus',
    { model: null, refusal: 'wrong_adapter' },
  ],
])('the model: %s', async (_what, request, answer, routing) => {
  const engine = new ScriptedEngine(answer ? { which_model: answer } : {});
  const decisions = createMaestroDecisions(() => engine);
  expect(await decisions.routeModel({ ...onClaude, ...request })).toMatchObject(routing);
  expect(engine.context!.constraints.remainingUsd).toBe(-1);
});

test('the agent brings the model along that the same question has answered', async () => {
  const engine = new ScriptedEngine({ which_agent: 'reviewer', which_model: 'opus' });
  const decisions = createMaestroDecisions(() => engine);
  expect(await decisions.routeAgent(anyAgent)).toMatchObject({
    agentId: 'reviewer',
    candidatesOffered: ['pilot', 'reviewer'],
    model: { model: 'opus', frameAdapter: 'claude', crossProvider: false, refusal: null },
  });

  const single = { ...anyAgent, squad: aSquad({ ...frame.squad, modelPool: ['opus'] }) };
  expect(await decisions.routeAgent(single)).toMatchObject({ agentId: 'reviewer', model: null });
  expect(await decisions.routeAgent({ ...anyAgent, squad: null })).toMatchObject({
    agentId: null,
    refusal: 'out_of_squad',
    model: { model: null },
  });
  const elsewhere = { usableAdapters: ['codex' as const], defaultAdapter: null };
  expect((await decisions.routeAgent({ ...anyAgent, constraints: elsewhere })).candidatesOffered).toEqual([]);
});

const card = { id: 'c1', title: 'Login', description: 'x'.repeat(2000) };
const pilot = { name: 'Pilot', description: 'Writes code.' };
const NO_ROLE = 'No specialist role was named for this pane.';
test.each([
  [{ agent: null, card: null, effort: null }, 'executor pane', NO_ROLE],
  [
    { agent: pilot, card: null, effort: 'high' as const },
    'Pilot pane',
    'Writes code. Effort the maestro asked for: high.',
  ],
  [
    { agent: pilot, card: { ...card, description: 'Add it.' }, effort: null },
    'Login',
    'Add it. Opened as: Pilot — Writes code.',
  ],
  [{ agent: null, card, effort: null }, 'Login', `${'x'.repeat(1200 - (NO_ROLE.length + 2) - 1)}… ${NO_ROLE}`],
])('the work of a pane is told from %j', (pane, title, description) => {
  expect(routingTask(pane)).toMatchObject({
    title,
    description,
  });
});

const model = (id: string, tier: 'fast' | 'standard' | 'frontier') => ({ id, tier });
test.each([
  [[model('a', 'fast'), model('b', 'standard'), model('c', 'frontier')], 'a', 'b'],
  [[model('a', 'fast'), model('b', 'standard'), model('c', 'frontier')], 'c', 'a'],
  [[model('c', 'frontier'), model('a', 'fast')], 'gone', 'a'],
  [[model('a', 'fast')], 'a', null],
])('of %j, stronger than %s is %s', (models, current, stronger) => {
  expect(strongerModel(models, current)).toBe(stronger);
});

const report = {
  ...frame,
  adapter: 'claude',
  current: { model: 'sonnet', agentId: 'pilot' },
  evaluation: { status: 'failed', summary: 'Too hard', needsDecision: null, qaRoundTrips: 0, attempts: 1 },
  task: { title: '', description: '', cardId: null, taskType: null, acceptance: [] },
} as unknown as Parameters<ReturnType<typeof createMaestroDecisions>['suggestNextAction']>[0];

test.each([
  ['succeed', {}, { verdict: 'SUCCESS', model: null, agent: null, confidence: 0.9, downgraded: null }],
  ['change_model', {}, { verdict: 'CHANGE_MODEL', model: 'opus' }],
  ['change_agent', {}, { verdict: 'CHANGE_AGENT', agent: 'reviewer' }],
  [
    'change_agent',
    { squad: aSquad({ agentIds: ['pilot'] }) },
    { verdict: 'ESCALATE_TO_MAESTRO', agent: null, downgraded: 'no_other_agent' },
  ],
  ['sing', {}, null],
  [undefined, {}, null],
])('a report that shows "%s" is advised on', async (answer, change, suggestion) => {
  const log = { recordEvaluation: vi.fn<() => void>() };
  const decisions = createMaestroDecisions(() => new ScriptedEngine(answer ? { next_action: answer } : {}), log);
  const advice = await decisions.suggestNextAction({ ...report, ...change }, {} as DecisionSite);
  expect({ advice }).toMatchObject({ advice: suggestion });
  expect(log.recordEvaluation).toHaveBeenCalledOnce();
});

const policy: AdmissionVerdict = {
  admit: true,
  estimateBytes: 1.5 * 2 ** 30,
  headroomBytes: 2 ** 31,
  reserveBytes: 0,
  pressure: 'ok',
  reason: 'It fits.',
  suggestion: 'Close a pane.',
  basis: 'prior',
  decidedBy: 'policy',
};
const aPane = { ...onClaude, paneKind: 'agent', openPanes: 3.7, openPaneBytes: null, policy } as const;

test('a pane that fits may be held back, but none is let through that does not', async () => {
  const engine = new ScriptedEngine({ admit_pane: 'defer' });
  const decisions = createMaestroDecisions(() => engine);
  const { verdict } = await decisions.admitPane(aPane);
  expect(verdict).toMatchObject({
    admit: false,
    code: 'INSUFFICIENT_MEMORY',
    decidedBy: 'ovix',
    suggestion: 'Close a pane.',
  });
  expect(verdict.reason).toContain('(estimate 1536 MiB, headroom 2048 MiB, pressure ok)');
  expect(engine.context!.admission).toMatchObject({ estimateMib: 1536, openPanes: 3, openPaneMib: null });

  const full = { ...policy, admit: false };
  expect((await decisions.admitPane({ ...aPane, policy: full })).verdict).toBe(full);
  engine.answers.admit_pane = 'admit';
  expect((await decisions.admitPane(aPane)).verdict).toBe(policy);
});

test.each([
  ['never answers', () => new Promise<never>(() => {}), 'timeout'],
  ['breaks', () => Promise.reject(new Error('broken')), 'provider_error'],
])('a pane does not wait for an engine that %s', async (_what, decideDetailed, refusal) => {
  vi.useFakeTimers();
  const engine = Object.assign(new ScriptedEngine({}), { decideDetailed });
  const result = createMaestroDecisions(() => engine).admitPane(aPane);
  await vi.advanceTimersByTimeAsync(750);
  expect(await result).toMatchObject({ verdict: policy, refusal, candidatesOffered: ['admit', 'defer'] });
  vi.useRealTimers();
});
