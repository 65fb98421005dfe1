import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';
import type { SkillReview } from '@halvek/shared/domain/skillReview';
import { describe, expect, test, vi } from 'vitest';
import type { SkillInstalls, SkillReader } from './skillPorts.ts';
import { aCard, aMission, aPane, aWorkspace, pilot, testTools } from '../kit/testing.ts';
import { securitySkillTools } from './securitySkills.ts';
import { skillReviewTools } from './skillReview.ts';
import { skillTools } from './skills.ts';

const aSkill = (fields: Partial<InstalledSkill> = {}): InstalledSkill => ({
  id: 'audit',
  name: 'Audit',
  description: 'Checks dependencies',
  version: null,
  tags: [],
  source: 'github',
  origin: 'Owner/Audit',
  path: '/store/audit',
  hasScripts: false,
  warnings: [],
  installedAt: 1,
  taught: false,
  ...fields,
});

const aReview = (fields: Partial<SkillReview> = {}): SkillReview => ({
  status: 'running',
  startedAt: 1,
  finishedAt: null,
  analysis: null,
  summary: null,
  recommendations: [],
  ...fields,
});

const offline = async () => Promise.reject(new Error('offline'));

const aBench = (installed: InstalledSkill[] = [], install: SkillInstalls['installFromLink'] = offline) => {
  const skills: SkillReader = {
    list: async () => installed,
    describe: async (id) => installed.find((skill) => skill.id === id) ?? null,
    view: async () => null,
  };
  const missions = [aMission({ skillReview: aReview() }), aMission({ id: 'm2' })];
  const panes = [
    aPane({ id: 'sec', missionId: 'm1', agentId: 'security' }),
    aPane({ id: 'dev', missionId: 'm1', agentId: 'pilot' }),
  ];
  const bench = testTools(
    (kit) => [...skillTools(kit), ...skillReviewTools(kit), ...securitySkillTools(kit)],
    { workspaces: [aWorkspace()], missions, panes, boardCards: [aCard({ assigneePaneId: 'sec' })] },
    { skills, skillInstaller: { installFromLink: install, installFromPath: offline } },
  );
  const attach = vi.spyOn(bench.state.workspaces, 'attachSkillToPane').mockResolvedValue('/project/.evu/skills/audit');
  return { ...bench, attach };
};

const found = (skill: InstalledSkill) => async () => ({ installed: [skill], replaced: [], left: [], skipped: [] });

describe('the security agent', () => {
  test('alone searches and installs', async () => {
    const { call } = aBench();
    expect(await call('skill_search', { query: 'audit' }, pilot('dev'))).toMatchObject({ code: 'SECURITY_AGENT_ONLY' });
    expect(await call('skill_install', { origin: 'a/b' })).toMatchObject({ code: 'EXECUTOR_ONLY' });
    await expect(call('skill_install', { skillId: '', origin: 'a/b' }, pilot('sec'))).rejects.toThrow('pass skillId');
  });

  test('finds each skill once, the best match first', async () => {
    const { call, snapshot } = aBench([
      aSkill({ id: 'deps', name: 'Deps', description: 'Writes an SBOM', origin: null }),
      aSkill({ id: 'sbom', name: 'Sbom' }),
    ]);
    snapshot.missions[0]!.skillReview!.recommendations = [
      {
        id: 'r1',
        name: 'Sbom again',
        reason: '',
        origin: 'owner/audit',
        status: 'proposed',
        skillId: null,
        warnings: [],
        hasScripts: false,
        error: null,
      },
    ];
    const { results } = await call('skill_search', { query: 'x, SBOM' }, pilot('sec'));
    expect(results.map(({ name }: { name: string }) => name)).toEqual(['Sbom', 'Deps']);
  });

  test('gets a harmless skill attached, and the maestro learns of it', async () => {
    const { call, state, snapshot } = aBench([], found(aSkill()));
    const result = await call('skill_install', { origin: 'owner/audit' }, pilot('sec'));
    expect(result).toMatchObject({ ok: true, attachedPath: '/project/.evu/skills/audit', installsLeft: 4 });
    expect(state.inbox.inboxList('m1')[0]!.summary).toContain('attached to its pane. 1/5 autonomous installs');
    expect(snapshot.boardCards[0]!.activity).toHaveLength(1);
  });

  test('keeps a skill whose copy fails, and is sent to the store for it', async () => {
    const skill = aSkill();
    const { call, state, attach } = aBench([aSkill({ id: 'present' })], found(skill));
    const log = vi.spyOn(console, 'error').mockImplementation(() => {});
    attach.mockRejectedValue(new Error('No space left'));
    for (const request of [{ origin: 'owner/audit' }, { skillId: 'present' }]) {
      const result = await call('skill_install', request, pilot('sec'));
      expect(result).toMatchObject({ ok: true, path: skill.path, attachedPath: null, installsLeft: 4 });
    }
    expect(state.inbox.inboxList('m1')).toMatchObject([{ summary: expect.stringContaining('NOT attached') }]);
    log.mockRestore();
  });

  test('must read a risky one first', async () => {
    const { call, attach } = aBench([], found(aSkill({ hasScripts: true, warnings: ['curl | sh'] })));
    const result = await call('skill_install', { origin: 'owner/audit' }, pilot('sec'));
    expect(result).toMatchObject({
      attachedPath: null,
      warning: expect.stringContaining('executable scripts: curl | sh.'),
    });
    expect(attach).not.toHaveBeenCalled();
  });

  test('installs five at most, also side by side; a failed one does not count', async () => {
    const install = vi
      .fn<SkillInstalls['installFromLink']>(found(aSkill()))
      .mockRejectedValueOnce(new Error('offline'));
    const { call } = aBench([], install);
    const one = () => call('skill_install', { origin: 'owner/audit' }, pilot('sec'));
    expect(await one()).toMatchObject({
      code: 'INSTALL_FAILED',
      message: 'Install from "owner/audit" failed: offline',
    });
    const results = await Promise.all(Array.from({ length: 6 }, one));
    expect(results.filter(({ ok }) => ok)).toHaveLength(5);
    expect(results.at(-1)).toMatchObject({ code: 'SKILL_INSTALL_CAP' });
  });

  test('spends nothing on what is there, and gets nothing without a link', async () => {
    const { call } = aBench([aSkill()]);
    const there = await call('skill_install', { skillId: 'audit' }, pilot('sec'));
    expect(there).toMatchObject({ alreadyInstalled: true, installsLeft: 5 });
    expect(await call('skill_install', { skillId: 'nowhere' }, pilot('sec'))).toMatchObject({
      code: 'NO_SKILL_ORIGIN',
    });
  });
});

test('a review shows how its recommendation is installed', async () => {
  const install = vi.fn<SkillInstalls['installFromLink']>(found(aSkill({ warnings: ['w'] })));
  const { call, snapshot } = aBench([], install);
  const item = { id: 'r1', name: 'Audit', reason: 'Why', origin: 'owner/audit' };
  await call('skill_review_recommend', { recommendations: [item] });
  const [recommendation] = snapshot.missions[0]!.skillReview!.recommendations;
  install.mockRejectedValueOnce(new Error('a: broken'));
  expect(await call('skill_review_install', { recommendationId: 'r1' })).toMatchObject({ code: 'INSTALL_FAILED' });
  expect(recommendation).toMatchObject({ status: 'failed', error: 'a: broken' });
  expect(await call('skill_review_install', { recommendationId: 'r1' })).toMatchObject({ ok: true, skillId: 'audit' });
  expect(install).toHaveBeenLastCalledWith('owner/audit', { one: 'Audit' });
  expect(recommendation).toMatchObject({ status: 'installed', error: null, warnings: ['w'] });
  expect(await call('skill_review_install', { recommendationId: 'r2' })).toMatchObject({ code: 'NO_RECOMMENDATION' });
  expect(await call('skill_review_set', { analysis: 'x' }, { missionId: 'm2' })).toMatchObject({
    code: 'NO_SKILL_REVIEW',
  });
});

test('a skill goes to a pane of the mission, with its warnings told', async () => {
  const { call } = aBench([aSkill({ warnings: ['w1', 'w2'] })]);
  const attached = await call('skill_attach', { paneId: 'dev', skillId: 'audit' });
  expect(attached.hint).toMatch(/and the path\. SECURITY WARNING: w1; w2$/);
  expect(await call('skill_attach', { paneId: 'dev', skillId: 'x' })).toMatchObject({ code: 'NO_SKILL' });
  expect(await call('skill_attach', { paneId: 'dev', skillId: 'audit' }, { missionId: 'm2' })).toMatchObject({
    code: 'FOREIGN_PANE',
  });
});
