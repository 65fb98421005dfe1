/** From what a tool asks, through engine and port, to the row in the trace. */
import type { DecisionTraceEntry } from '@halvek/shared/ipc/decisionTrace';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { choice, noul, type Reply, startDecisionService } from '../../../../test/peers/decisionService/server.ts';
import { CATALOG } from '../../catalogue/catalogue.ts';
import type { DecisionSite } from '../../decisions/contract.ts';
import type { DecisionStore } from '../../decisions/trace.ts';
import type { AdmissionVerdict } from '../../machineMemory/admission.ts';
import { aMission, aSquad, testState } from '../../state/testing.ts';
import { wireDecisions } from './decisions.ts';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

const KEY = 'the-access-key';

const wire = (env: NodeJS.ProcessEnv, packaged = false) => {
  const info = vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.stubEnv('EVU_SERVICE_URL', env.EVU_SERVICE_URL);
  const { state } = testState();
  Object.assign(state.serviceCredentials(), { key: env.EVU_ACCESS_KEY ?? KEY });
  state.getSettings().allowInsecureOvixOrigin = true;
  const rows: object[] = [];
  const store: DecisionStore = {
    logDecision: (row) => rows.unshift(row),
    listDecisions: (limit) => rows.slice(0, limit),
    cardOutcomes: () => [{ cardId: 'c1', outcome: 'done', costUsd: 0.42317 }],
  };
  const wired = wireDecisions({ state, packaged, env, store: () => store });
  onTestFinished(wired.stop);
  const list = (query = {}): DecisionTraceEntry[] =>
    wired.handlers['decisionTrace:list']({ workspaceId: 'w1', limit: 200, ...query });
  return { state, info, rows, list, ...wired.toolServices };
};

const connect = async (reply: Reply) => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // no wait before the first attempt
  const service = await startDecisionService();
  onTestFinished(() => service.stop());
  service.reply = reply;
  const wired = wire(service.env);
  await service.connected();
  return { service, ...wired, engine: wired.decisions()! };
};

const site: DecisionSite = {
  workspaceId: 'w1',
  missionId: 'm1',
  squadId: 's1',
  adapter: 'claude',
  agentId: null,
  taskType: null,
  cardId: null,
  paneId: null,
};
const frame = {
  mission: aMission(),
  squad: aSquad({ agentIds: ['pilot', 'reviewer'], modelPool: ['sonnet', 'opus'] }),
  catalogAgents: CATALOG.agents,
  effort: null,
  card: null,
  constraints: { usableAdapters: [], defaultAdapter: null },
  adapter: 'claude' as const,
  agent: null,
  crossProvider: false,
};

const HTTPS = { EVU_SERVICE_URL: 'https://127.0.0.1:1' };
const SWITCHES = 'off (needs EVU_OVIX=1 AND OVIX_DECISION_ENGINE_ENABLED=1)';
test.each([
  [HTTPS, true, 'ON', true],
  [{ EVU_OVIX_RUNTIME: 'fake' }, false, 'ON', true],
  [{}, false, 'off (needs EVU_SERVICE_URL and EVU_ACCESS_KEY)', true],
  [{ ...HTTPS, EVU_ACCESS_KEY: '' }, false, 'off (needs EVU_SERVICE_URL and EVU_ACCESS_KEY)', true],
  [{ EVU_SERVICE_URL: 'http://127.0.0.1:1' }, true, 'off (needs an https address', true],
  [{ ...HTTPS, OVIX_DECISION_ENGINE_ENABLED: '0' }, false, SWITCHES, true],
  [{ ...HTTPS, EVU_OVIX: '0' }, false, SWITCHES, false],
  [{ ...HTTPS, EVU_OVIX_RUNTIME: 'fake' }, true, SWITCHES, false],
])('with %j, packaged: %s, the engine is %s', (env, packaged, line, hasPort) => {
  const { state, info, decisions } = wire(env, packaged);
  expect(info.mock.calls).toEqual([[expect.stringContaining(`[ovix] decision engine ${line}`)]]);
  const isOn = line === 'ON' || undefined;
  expect([state.decisionEngine?.enabled(), decisions()?.enabled(), state.ovix !== null]).toEqual([isOn, isOn, hasPort]);
});

const model = (answer: object, fits = 0.9): Reply => ({ answers: { which_model: answer, model_fits: noul(fits) } });
test.each<[Reply, Partial<DecisionTraceEntry>]>([
  [model(choice('opus', 0.87654)), { chosen: 'opus', provider: 'ovix', confidence: 0.877, guard: 0.9, fallback: null }],
  [model(choice('opus', 0.84)), { fallback: 'confidence_below_threshold', confidence: 0.84, guard: 0.9 }],
  [model(choice('opus'), 0.4), { fallback: 'guard_below_threshold', confidence: 0.95, guard: 0.4 }],
  [model(choice('haiku')), { fallback: 'resource_outside_squad', confidence: null }],
  [model(choice('constructor')), { fallback: 'resource_outside_squad' }],
  [model({ type: 'choice' }), { fallback: 'malformed_response' }],
  [{ answers: {} }, { fallback: 'provider_fallback' }],
  [{ error: 'UPSTREAM' }, { fallback: 'provider_error' }],
])('the reply %j leaves the row %j', async (reply, row) => {
  const { engine, decisionLog, list } = await connect(reply);
  decisionLog.recordModelRouting(site, await engine.routeModel(frame));
  const nothing = { chosen: null, provider: null };
  expect(list()).toMatchObject([{ decision: 'which_model', candidates: ['sonnet', 'opus'], ...nothing, ...row }]);
});

test.each([
  [null, 'no_squad'],
  [aSquad({ agentIds: ['pilot'], modelPool: ['opus'] }), 'single_candidate'],
])('where there is nothing to choose (%#), nothing is asked', async (squad, refusal) => {
  const { engine, state } = await connect('silence');
  expect(await engine.routeModel({ ...frame, squad })).toMatchObject({ refusal });
  expect(state.ovix!.stats().asks).toBe(0);
});

test.each([
  ['defer', 0.9, false, null],
  ['defer', 0.6, true, 'guard_below_threshold'],
  ['admit', 0, true, null],
])('"%s" backed by %d: the pane opens: %s', async (label, guard, admit, refusal) => {
  const answers = { admit_pane: choice(label), would_exhaust_memory: noul(guard) };
  const { engine } = await connect({ answers });
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // a busy machine may need more than its 450 ms
  onTestFinished(() => void vi.useRealTimers());
  const policy = { admit: true, estimateBytes: 1, headroomBytes: 9, pressure: 'ok' } as unknown as AdmissionVerdict;
  const result = await engine.admitPane({ ...frame, policy, paneKind: 'agent', openPanes: 1, openPaneBytes: 1 });
  expect(result).toMatchObject({ verdict: { admit }, refusal });
});

test('the secrets of a card reach neither the service nor the log', async () => {
  vi.stubEnv('EVU_OVIX_DEBUG', '1');
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const { engine, service } = await connect(model(choice('opus')));
  const description = `ghp_${'a'.repeat(20)} https://ana:hunter2@a.io/ /home/ana/plan.md`;
  await engine.routeModel({ ...frame, card: { id: 'c1', title: `Use ${service.key}`, description } });
  for (const seen of [JSON.stringify(service.frames), log.mock.calls.join()]) {
    expect(seen).toContain('Use [redacted]');
    expect(seen).not.toMatch(/ghp_|hunter2|ana\b/);
  }
});

test('the trace holds only identifiers, going in and coming out, and tells how the card has ended', () => {
  const { decisionLog, rows, list } = wire({});
  const routing = { model: 'opus', refusal: null, confidence: 1, guard: null, latencyMs: 12.6 };
  const candidatesOffered = ['two words', `a-${KEY}`, 'x'.repeat(65), ...'abcdefghijk'.split('')];
  decisionLog.recordModelRouting({ ...site, cardId: 'c1' }, { ...routing, candidatesOffered });
  decisionLog.recordModelRouting(site, { ...routing, candidatesOffered, refusal: 'engine_off' });
  const override = { decision: 'which_model', enforcement: 'model_reallocated', chosen: 'opus' } as const;
  decisionLog.recordEnforcement({ ...site, missionId: 'm2' }, { ...override, replacedWith: 'sonnet' });
  expect(JSON.stringify(rows)).not.toContain(KEY);
  rows.unshift({ workspaceId: 'w2' }, { workspaceId: 'w1', at: 'then', decision: 'a text', candidates: 5 });

  expect(list()).toMatchObject([
    { at: 0, decision: 'unknown', candidates: [] },
    { candidates: 'abcdefghi'.split(''), latencyMs: 13, outcome: 'done', costUsd: 0.4232 },
    { ...override, alternatives: [{ id: 'sonnet', probability: 1 }], provider: null, outcome: null },
  ]);
  expect([list({ missionId: 'm2' }).length, list({ limit: 1 })]).toEqual([1, []]);
  expect(decisionLog.counters()).toMatchObject({ decisions: 1, fallbacks: 0, byEnforcement: { model_reallocated: 1 } });
});
