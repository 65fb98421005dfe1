import type { SkillReview } from '@halvek/shared/domain/skillReview';
import { expect, test, vi } from 'vitest';
import { maestroState } from '../maestro/fakeMaestro.ts';
import { aMission, aPane, aTask, aWorkspace, testState } from '../testing.ts';

const review = (fields: Partial<SkillReview> = {}): SkillReview => ({
  status: 'running',
  startedAt: 1,
  finishedAt: null,
  analysis: null,
  summary: null,
  recommendations: [],
  ...fields,
});
const reviewing = (fields: Partial<SkillReview> = {}) =>
  testState({ missions: [aMission({ skillReview: review(fields) }), aMission({ id: 'plain' })] }, { now: () => 9 });

test('a review is a mission with a fixed brief, named in the language of the user', async () => {
  const { state, snapshot, pushed } = testState({ workspaces: [aWorkspace()] });
  await expect(state.skillReview.createSkillReviewMission('gone')).rejects.toThrow('workspace gone not found');
  snapshot.settings.locale = 'system';
  for (const [systemLocale, name] of [
    ['pt-PT', 'Revisão de skills'],
    ['de-DE', 'Skill review'],
  ] as const) {
    state.systemLocale = systemLocale;
    const mission = await state.skillReview.createSkillReviewMission('w1');
    expect(mission).toMatchObject({ name, status: 'draft', skillReview: { status: 'running', recommendations: [] } });
    expect(mission.brief).toContain('skill_review_set');
    expect(pushed('mission:update').at(-1)).toBe(mission);
  }
});

test('the maestro writes the review piece by piece', () => {
  const { state, snapshot } = reviewing({ analysis: 'Go' });
  const reviews = state.skillReview;
  const item = { name: 'lint', reason: 'Go', origin: 'a/b' };
  const [own, named] = reviews.skillReviewUpsertRecommendations('m1', [item, { ...item, id: 'x', status: 'skipped' }]);
  expect([own!.status, named]).toEqual(['proposed', expect.objectContaining({ id: 'x', status: 'skipped' })]);

  reviews.skillReviewPatchRecommendation('m1', 'x', { status: 'installed', skillId: 'lint', warnings: ['w'] });
  const list = reviews.skillReviewUpsertRecommendations('m1', [{ ...item, id: 'x', name: 'lint 2' }]);
  expect(list).toHaveLength(2);
  expect(list[1]).toMatchObject({ name: 'lint 2', status: 'installed', skillId: 'lint', warnings: ['w'] });

  reviews.skillReviewSet('m1', { status: 'done' });
  expect(snapshot.missions[0]).toMatchObject({
    status: 'draft',
    skillReview: { status: 'done', finishedAt: 9, analysis: 'Go', summary: null },
  });
  const code = (run: () => unknown) => {
    try {
      return run();
    } catch (error) {
      return (error as { code: string }).code;
    }
  };
  expect(code(() => reviews.skillReviewSet('gone', {}))).toBe('NO_MISSION');
  expect(code(() => reviews.skillReviewSet('plain', {}))).toBe('NO_SKILL_REVIEW');
  expect(code(() => reviews.skillReviewPatchRecommendation('m1', 'gone', {}))).toBe('NO_RECOMMENDATION');
});

test.each([
  [{ status: 'done', summary: 'Fine' }, {}, { status: 'done', summary: 'Fine', finishedAt: 9 }],
  [{ status: 'done', summary: null }, {}, { status: 'done', summary: 'Mission finished.' }],
  [{ status: 'aborted', summary: 'stop' }, {}, { status: 'failed', summary: 'stop' }],
  [{ status: 'failed', summary: '' }, {}, { status: 'failed', summary: 'Mission ended before the review finished.' }],
  [{ status: 'failed', summary: 'x' }, { status: 'done' }, { status: 'done', summary: null, finishedAt: null }],
] as const)('a mission that ends as %o', (end, before, after) => {
  const { state } = reviewing();
  const mission = aMission({ ...end, skillReview: review(before) });
  state.skillReview.closeOrphanedSkillReview(mission);
  expect(mission.skillReview).toMatchObject(after);
});

test('a review that ended with its mission is under way again when that one goes on', async () => {
  const { state, snapshot } = maestroState({ missions: [aMission({ status: 'running', skillReview: review() })] });
  await state.missions.abortMission('m1');
  expect(snapshot.missions[0]!.skillReview).toMatchObject({ status: 'failed', summary: 'aborted' });
  await state.missions.resumeMission('m1');
  expect(snapshot.missions[0]!.skillReview).toMatchObject({ status: 'running', finishedAt: null, summary: null });
});

test('a review ends well with its mission also when that one is at its ceiling', async () => {
  const mission = aMission({ status: 'paused', maxUsd: 1, usd: 1, skillReview: review() });
  const { state } = maestroState({ missions: [mission], tasks: [aTask({ status: 'done' })] });
  await state.missions.abortMission('m1');
  expect(await state.missions.resumeMission('m1')).toMatchObject({ status: 'done', skillReview: { status: 'done' } });
});

test("the maestro's own end keeps its process until it has spoken, and closes the browser panes only", async () => {
  const { state, snapshot, panes, pushed } = testState({
    missions: [aMission({ skillReview: review() })],
    panes: ['b1', 'b2', 'cli', 'other'].map((id) =>
      aPane({
        id,
        missionId: id === 'other' ? null : 'm1',
        ...(id !== 'cli' && { adapter: 'browser', engine: 'browser' }),
      }),
    ),
  });
  const endInput = vi.fn<() => void>();
  const onMissionFinished = vi.fn<() => void>();
  vi.spyOn(state.maestros, 'liveMaestro').mockReturnValue({ endInput } as never);
  state.evidence = { onMissionFinished, onPaneClosed: vi.fn<() => void>() } as never;
  const close = panes.close.bind(panes);
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {});
  panes.close = async (paneId) => {
    if (paneId === 'b1') throw new Error('stuck');
    return close(paneId);
  };

  expect(state.missions.finishMissionWithSummary('gone', 'x')).toBeNull();
  const mission = state.missions.finishMissionWithSummary('m1', 'All good');
  expect(mission).toMatchObject({ status: 'done', summary: 'All good', skillReview: { summary: 'All good' } });
  expect(pushed('mission:update')).toEqual([mission]);
  expect(endInput).toHaveBeenCalledOnce();
  expect(onMissionFinished).toHaveBeenCalledWith('m1', 'done', false);
  await expect.poll(() => snapshot.panes.map(({ id }) => id)).toEqual(['b1', 'cli', 'other']);
  expect(failed.mock.calls[0]![0]).toBe('[mission-end] could not close browser pane b1:');
  failed.mockRestore();
});
