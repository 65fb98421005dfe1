import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { startWithRealClis } from './fixture.ts';
import { jsonIn, type Reply } from './modelServer.ts';

const USAGE = { input: 100, output: 10, cached: 0 };
const PROPOSAL = { hypothesis: 'h', expectedImpact: 'e', changes: [{ field: 'instructions', after: ['Look first.'] }] };

/** The maestro gives a pilot two cards and closes its pane: both are abandoned. */
const lead = (missionId: string, results: string[]): Reply => {
  if (results.length === 0) return { call: 'board_columns_set', args: { missionId, columns: ['In development'] } };
  if (results.length === 1) return { call: 'pane_create', args: { agentId: 'pilot' } };
  const [{ columns }, { paneId }] = results.map(jsonIn);
  const card = { missionId, columnId: columns[0].columnId, type: 'task', title: 'Wall', description: 'Paint it.' };
  if (results.length < 4) return { call: 'board_card_create', args: { ...card, assigneePaneId: paneId } };
  return results.length === 4 ? { call: 'pane_close', args: { paneId } } : { say: 'Given up.' };
};

test('Claude Code proposes, attempts and judges without a tool, and its failures are told', async () => {
  let hasCredit = false;
  const { call, model, workspaceId, folder } = await startWithRealClis(({ prompts, results }) => {
    const prompt = prompts.join('\n');
    const [, missionId] = /^missionId: (\S+)$/m.exec(prompt) ?? [];
    if (missionId) return lead(missionId, results);
    if (!hasCredit) return { status: 400, say: 'No credit left' };
    if (prompt.includes('Failure pattern:')) return { say: JSON.stringify(PROPOSAL), usage: USAGE };
    return { say: prompt.includes('Attempt:') ? '{"pass": true}' : 'My plan.', usage: USAGE };
  });
  await call('evolution.settingsSet', {
    minExecutions: 2,
    policy: { minPatternOccurrences: 2, benchmarkCasesPerSet: 1 },
  });
  const { id } = await call('mission.create', {
    workspaceId,
    mode: 'squad',
    squadId: 'app-factory',
    brief: 'Paint',
  });
  await call('mission.start', id);
  await expect.poll(() => model.requests.some(({ results }) => results.length === 5)).toBe(true);
  const lastEvent = async () => (await call('evolution.timeline', { agentId: 'pilot' })).events[0].message;

  await call('evolution.requestAnalysis', { agentId: 'pilot' });
  await expect.poll(lastEvent).toMatch(/^The analysis failed: claude turn failed: .*No credit left/);

  hasCredit = true;
  model.requests.length = 0;
  await call('evolution.requestAnalysis', { agentId: 'pilot' });
  await expect.poll(lastEvent, { timeout: 120_000 }).toMatch(/^Needs your approval/);
  const [{ id: candidateId }] = (await call('evolution.agent', { agentId: 'pilot' })).candidates;
  const { benchmark } = await call('evolution.evolutionDetail', { candidateId });
  expect(benchmark.cases[0]).toMatchObject({ baseline: 'pass', candidate: 'pass' });
  expect(benchmark.candidateMetrics.avgTokens).toBe(220);
  expect(benchmark.spentUsd).toBeGreaterThan(0);
  const ofAnalysis = model.requests.filter(({ prompts }) => !prompts.join('\n').includes('missionId: '));
  expect(ofAnalysis.length).toBeGreaterThan(0);
  expect(ofAnalysis.flatMap(({ tools }) => tools)).toEqual([]);
  expect(readdirSync(`${folder}/data/evolution-tmp`)).toEqual([]);
});
