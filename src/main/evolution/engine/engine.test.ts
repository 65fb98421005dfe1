import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import { expect, test, vi } from 'vitest';
import type { z } from 'zod';
import type { ToolCallContext } from '../../mcp/tool.ts';
import type { EvolutionRuntime } from '../runtime/contract.ts';
import { FakeEvolutionRuntime, type FakeEvolutionScript } from '../runtime/scripted.ts';
import { testEvolution, testWorld } from '../testing.ts';
import { evolutionTools } from '../tools.ts';

const AUTO = { autonomy: 'autonomous', autoPromote: true } as const;
const NO_GAIN: FakeEvolutionScript = { candidate: { results: { failure: 'fail' } } };
const proposing = (field: string, after: unknown): FakeEvolutionScript => ({
  proposal: { hypothesis: 'h', expectedImpact: 'e', changes: [{ field, after }] },
});

/** After five cards, and whatever the engine does about them by itself. */
const setUp = async (settings: z.input<typeof EvolutionSettings> = {}, script: FakeEvolutionScript = {}) => {
  const model = { fake: new FakeEvolutionRuntime(script), beforeCase: (): unknown => null, cases: 0 };
  const runtime: EvolutionRuntime = {
    name: 'fake',
    propose: (request) => model.fake.propose(request),
    runCase: async (request) => {
      model.cases++;
      await model.beforeCase();
      return model.fake.runCase(request);
    },
  };
  const app = testEvolution(testWorld(settings), runtime);
  const service = await app.load();
  const work = async () => {
    app.fiveCards();
    await app.load();
    await new Promise(setImmediate);
    await service.whenIdle();
  };
  await work();
  const tools = evolutionTools(async () => service.engine)({ guardCardAccess: () => {} });
  const last = () => app.repo.listCandidates().at(-1)!;
  const told = (paneId = app.openPane().id) => {
    const overlay = service.engine!.overlayForPane(paneId);
    overlay?.commit();
    return overlay?.text ?? null;
  };
  const tool = (name: string, args: object) => {
    const found = tools.find((one) => one.name === `evolution_${name}`)!;
    return found.handler(found.input.parse(args) as never, {} as ToolCallContext);
  };
  return {
    ...app,
    service,
    model,
    work,
    tool,
    last,
    told,
    decide: (action: string, reason?: string) => tool('decide', { candidateId: last().id, action, reason }),
    active: () => service.agent('pilot').summary.activeVersion.label,
    analyse: async (next?: FakeEvolutionScript) => {
      if (next) model.fake = new FakeEvolutionRuntime(next);
      service.requestAnalysis({ agentId: 'pilot' });
      await service.whenIdle();
      return app.messages().at(-1);
    },
    promote: () => {
      service.approve({ candidateId: last().id }, 'user');
      service.promote({ candidateId: last().id }, 'user');
    },
    rollBack: () => {
      const toVersionId = app.repo.requireLineage('pilot').baselineVersionId;
      return service.rollback({ agentId: 'pilot', toVersionId, reason: 'Too\nslow' });
    },
  };
};

test('left to itself, the engine goes from failures to a promoted version', async () => {
  const { messages, active, repo, last, service } = await setUp(AUTO);
  expect(messages().slice(1)).toEqual([
    'Evolution opportunity on v1.0: The agent reported the task as failed (3 of 5 runs).',
    'Analysis requested: Automatic: The agent reported the task as failed',
    expect.stringMatching(/^Hypothesis: Piloto keeps hitting/),
    'DRAFT → CANDIDATE',
    'v1.1 created from v1.0.',
    'v1.1 is being benchmarked against v1.0.',
    'CANDIDATE → TESTING: Building the benchmark from history.',
    'Benchmark started: 5 case(s) from history, budget $2.00.',
    'TESTING → BENCHMARKING',
    'Benchmark finished: score +0.280, verdict promote.',
    'BENCHMARKING → REVIEW',
    'Candidate approved.',
    'v1.1 promoted to active.',
  ]);
  expect(active()).toBe('v1.1');
  const { events } = repo.listEvents({ candidateId: last().id, limit: 200 });
  expect(new Set(events.map(({ versionId }) => versionId))).toEqual(new Set([last().versionId]));
  expect(repo.listDecisions(last().id).map(({ actor }) => actor)).toEqual(['engine', 'engine']);
  expect(service.overview().stats).toMatchObject({ evolutions: 1, successful: 1, awaitingApproval: 0 });
});

const BREAKS = { candidate: { results: { regression: 'fail' } } } as const;
test.each<[z.input<typeof EvolutionSettings>, FakeEvolutionScript, string | undefined, string]>([
  [{ autonomy: 'observe' }, {}, undefined, 'Observe mode: the opportunity was recorded'],
  [{ minExecutions: 6 }, {}, undefined, 'Not enough evidence yet: 5 of 6 closed executions on v1.0.'],
  [{}, proposing('model', 'opus'), undefined, 'The proposal changed nothing usable. Dropped proposed change to model'],
  [{}, {}, 'REVIEW', 'Policy recommends promotion — waiting for your decision.'],
  [{}, NO_GAIN, 'REVIEW', 'Policy recommends rejecting it: No statistically meaningful improvement detected.'],
  [{}, BREAKS, 'REJECTED', 'Candidate rejected: Blocked by the promotion policy: The candidate fails 100%'],
  [{ autonomy: 'autonomous' }, {}, 'REVIEW', 'Policy passed; auto-promote is off'],
  [AUTO, NO_GAIN, 'REJECTED', 'Candidate rejected: No statistically meaningful improvement detected.'],
])('with %j and %j the candidate is %s', async (settings, script, status, message) => {
  const { analyse, messages, repo } = await setUp(settings, script);
  if (settings.autonomy !== 'autonomous') await analyse();
  expect([repo.listCandidates()[0]?.status, messages().at(-1)]).toEqual([status, expect.stringContaining(message)]);
});

test('a model that fails leaves no candidate, and the next request is taken', async () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => {});
  const { analyse, service, repo } = await setUp({}, { proposalError: 'Not logged in' });
  expect(await analyse()).toBe('The analysis failed: Not logged in');
  const [ending, request] = repo.listEvents({ limit: 2 }).events;
  expect(ending!.data.requestEventId).toBe(request!.id);
  logged.mockRestore();
  expect(await analyse({})).toMatch(/^Policy recommends promotion/);
  expect(service.requestAnalysis({ agentId: 'pilot' })).toMatchObject({ accepted: false, code: 'evolution_open' });
});

test('a benchmark whose cases could not be judged says why', async () => {
  const fails = { results: { default: 'error' } } as const;
  const { analyse, last, service } = await setUp({}, { baseline: fails, candidate: fails });
  expect(await analyse()).toMatch(/^Needs your approval: Only 0 of 5 case/);
  expect(service.evolutionDetail(last().id).benchmark!.assessment!.reasons.at(-1)).toBe(
    'Runner error: fake baseline error on failure',
  );
});

test('a change of permissions waits for the user, whatever the settings and the maestro say', async () => {
  const requireApprovalFor = { security: false, production: false, permissions: false, tools: false };
  const app = await setUp({ ...AUTO, requireApprovalFor }, proposing('sensitive.permissions', ['deploy']));
  expect(await app.decide('apply')).toMatchObject({ code: 'evolution/approval_required' });
  expect(app.last()).toMatchObject({ status: 'REVIEW', requiredApprovals: ['permissions'] });
  app.service.approve({ candidateId: app.last().id }, 'user');
  expect(await app.decide('promote')).toMatchObject({ ok: true, status: 'PROMOTED', note: 'v1.1 is now active.' });
});

test('the maestro goes as far as the autonomy lets it', async () => {
  const { analyse, decide, tool, world, service, model } = await setUp();
  await analyse();
  expect(await decide('apply')).toMatchObject({ code: 'evolution/approval_required' });
  expect(await decide('reject', ' ')).toMatchObject({ message: 'A rejection needs a reason.' });
  expect(await decide('test')).toMatchObject({ status: 'BENCHMARKING' });
  expect(await tool('request_analysis', { agentId: 'pilot', reason: 'r' })).toMatchObject({ code: 'analysis_running' });
  await service.whenIdle();
  expect(model.cases).toBe(20);

  world.settings.autonomy = 'autonomous';
  expect(await decide('promote')).toMatchObject({ message: 'Candidate is REVIEW: promote needs it in APPROVED.' });
  expect(await decide('apply')).toMatchObject({ ok: true, status: 'APPROVED' });
  expect(await decide('apply')).toMatchObject({ message: expect.stringMatching(/^Auto-promote is off/) });
  world.settings.enabled = false;
  expect(await decide('reject', 'no')).toMatchObject({ code: 'evolution/disabled' });
  expect(await tool('status', { agentId: 'pilot' })).toMatchObject({
    state: 'evolving',
    patterns: [{ key: 'failure:reported_failed', share: 0.6 }],
    candidates: [{ versionLabel: 'v1.1', status: 'APPROVED', verdict: 'promote', score: 0.28 }],
    lastAnalysis: { result: 'refused' },
  });
});

test('a candidate that is rejected during its benchmark stays rejected, and costs no more', async () => {
  const { analyse, model, service, last, repo, world } = await setUp();
  Object.assign(world.settings, AUTO);
  model.beforeCase = () => model.cases === 3 && service.reject({ candidateId: last().id, reason: 'No.' }, 'user');
  expect(await analyse()).toBe('Candidate rejected: No.');
  expect([last().status, model.cases]).toEqual(['REJECTED', 3]);
  expect(repo.getBenchmarkOfCandidate(last().id)).toMatchObject({ status: 'error', spentUsd: 0.03 });
});

test('a rollback during a benchmark is undone neither by the engine nor by the maestro', async () => {
  const { model, work, rollBack, active, last, decide, promote } = await setUp(AUTO);
  model.beforeCase = () => model.cases === 12 && rollBack();
  await work();
  expect([active(), last().status]).toEqual(['v1.0', 'REVIEW']);
  expect(await decide('apply')).toMatchObject({ code: 'evolution/approval_required' });
  promote();
  expect(active()).toBe('v1.2');
});

test('a benchmark that the end of the app has cut off is ended at the next start, and not run again', async () => {
  const { analyse, model, ending, world, last } = await setUp();
  model.beforeCase = () => model.cases === 2 && ending.abort();
  await analyse();
  expect(last().status).toBe('BENCHMARKING');

  const { benchmark, candidate } = (await testEvolution(world, null).load()).evolutionDetail(last().id);
  expect(candidate.status).toBe('REVIEW');
  expect(benchmark).toMatchObject({ status: 'error', spentUsd: 0.02 });
  expect(benchmark!.assessment!.reasons.at(-1)).toBe('Runner error: the app was closed.');
});

test('a proposal that was turned down comes back only after new work, each time', async () => {
  const { analyse, work, service, model } = await setUp({}, BREAKS);
  await analyse();
  expect(await analyse()).toBe('The proposal is v1.1 again, rejected before; it needs 5 new executions (has 0).');
  const told = model.fake.calls.findLast(({ kind }) => kind === 'propose')!.request;
  expect(told).toMatchObject({
    lessons: [{ lesson: expect.stringMatching(/^Blocked .* \(the idea was: Piloto keeps/) }],
  });
  await work();
  expect(await analyse()).toMatch(/^Candidate rejected/);
  expect(await analyse()).toBe('The proposal is v1.2 again, rejected before; it needs 5 new executions (has 0).');
  expect(service.agent('pilot').insights[0]!.message).toMatch(/^2 candidates were rejected because/);
});

test('three attempts without a gain pause an agent, until one is promoted', async () => {
  const { analyse, service, last, tool, promote } = await setUp();
  for (const idea of ['a', 'b', 'c']) {
    await analyse({ ...NO_GAIN, ...proposing('instructions', [idea]) });
    if (idea !== 'c') service.reject({ candidateId: last().id, reason: 'No gain.' }, 'user');
    expect(service.agent('pilot').summary.state).toBe(idea === 'c' ? 'paused' : 'observing');
  }
  expect(await tool('request_analysis', { agentId: 'pilot', reason: 'r' })).toMatchObject({ ok: true, code: 'paused' });
  promote();
  expect(service.agent('pilot').lineage.pausedUntil).toBeNull();
});

test('a promotion that cannot be written whole changes nothing, and can be tried again', async () => {
  const { analyse, service, last, world, active } = await setUp();
  await analyse();
  const { id: candidateId } = service.approve({ candidateId: last().id }, 'user').candidate;
  const before = service.agent('pilot');
  world.notices.length = 0;
  world.db.exec(`CREATE TRIGGER fails BEFORE INSERT ON evolution_memories BEGIN SELECT RAISE(FAIL, 'disk full'); END`);
  expect(() => service.promote({ candidateId }, 'user')).toThrow('disk full');
  expect([service.agent('pilot'), world.notices, world.projectNotes]).toEqual([before, [], []]);
  world.db.exec('DROP TRIGGER fails');
  service.promote({ candidateId }, 'user');
  expect([active(), world.notices.map(({ kind }) => kind)]).toEqual(['v1.1', ['candidate', 'event', 'lineage']]);
});

test('a new pane is told the promoted version once, and after a rollback only why', async () => {
  const { analyse, promote, rollBack, openPane, told, service, world, last, repo } = await setUp();
  const [early, late] = [openPane().id, openPane().id];
  expect(told(early)).toBeNull();
  await analyse();
  promote();
  expect(told(late)).toMatch(/^\[AGENT PROFILE — Piloto v1\.1,[^]*Instructions:\n- Before reporting done/);
  expect([told(early), told(late)]).toEqual([null, null]);

  rollBack();
  expect(told()).toMatch(/^\[AGENT PROFILE — Piloto v1\.0,.*\n\nLessons.*\n- \[rolled_back\] Too slow\n\n\[END/);
  expect(world.projectNotes).toEqual([
    expect.stringMatching(
      /^w1 Decisions \[evolution\] Piloto v1\.1 promoted over v1\.0: v1\.1 is meant to fix "3 of 5 /,
    ),
    'w1 Pitfalls [evolution] Piloto v1.1 rolled back to v1.0: Too slow',
  ]);
  expect(service.overview().stats).toMatchObject({ successful: 0, rolledBack: 1 });
  expect(rollBack).toThrow('v1.0 is already the active version.');
  expect(() => service.rollback({ agentId: 'pilot', toVersionId: last().versionId, reason: 'r' })).toThrow(
    'ROLLED_BACK',
  );

  world.settings.enabled = false;
  const whileOff = openPane().id;
  expect([told(whileOff), repo.deliveredVersionOf(whileOff)]).toEqual([null, null]);
});

test('what one project has taught is told to no other, and what several have taught to none', async () => {
  const { analyse, promote, rollBack, fiveCards, openPane, told, service, world, last, repo } = await setUp();
  const lessonsIn = (workspaceId: string) => told(openPane({ workspaceId }).id)?.match(/(?<=^- )\[.*/gm) ?? [];
  await analyse();
  service.reject({ candidateId: last().id, reason: 'Acme forbids it.' }, 'user');
  expect([lessonsIn('w1'), lessonsIn('w2')]).toEqual([['[rejected] Acme forbids it.'], []]);

  fiveCards({ workspaceId: 'w2' });
  await analyse();
  promote();
  expect(lessonsIn('w2')).toEqual([]);

  fiveCards({ workspaceId: 'w2' });
  rollBack();
  fiveCards({ workspaceId: 'w1' });
  expect([lessonsIn('w1'), lessonsIn('w2')]).toEqual([['[rejected] Acme forbids it.'], ['[rolled_back] Too slow']]);
  expect(world.projectNotes).toEqual([
    'w1 Pitfalls [evolution] Piloto candidate v1.1 rejected: Acme forbids it.',
    'w2 Pitfalls [evolution] Piloto v1.2 rolled back to v1.0: Too slow',
  ]);

  const stored = repo.listMemories('pilot');
  world.db.exec(`UPDATE evolution_memories SET data = json_remove(data, '$.workspaceId')`); // as earlier versions did
  await testEvolution(world).load();
  expect(repo.listMemories('pilot')).toEqual(stored);
});

test('without a runtime, evidence is shown and an analysis is refused', async () => {
  const { fiveCards, load } = testEvolution(testWorld(), null);
  fiveCards();
  const service = await load();
  expect(service.overview().agents).toMatchObject([{ name: 'Piloto', fitness: { total: 58.8 } }]);
  expect(() => service.requestAnalysis({ agentId: 'pilot' })).toThrow('the evolution engine has not shipped');
  expect(() => service.requestAnalysis({ agentId: 'nobody' })).toThrow('no evidence recorded yet');
});
