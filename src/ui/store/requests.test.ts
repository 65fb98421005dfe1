import type { Mission } from '@halvek/shared/domain/mission';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from './app.ts';
import { keepMissionInWorkspace } from './missionInFocus.ts';
import { acceptSkillReviewOffer, deleteMission, showMission } from './missions.ts';
import { connectSupabase, openInspected, pickAndOpenWorkspace } from './workspaces.ts';

const app = () => useApp.getState();
const use = (replies: Replies) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  return bridge;
};
let stop = () => {};
beforeEach(() => {
  useApp.setState(emptyAppState);
  stop = keepMissionInWorkspace();
  app().hydrate(structuredClone(sampleSnapshot));
});
afterEach(() => stop());

test('the mission in focus belongs to the workspace in view', () => {
  const views = ['ledger-api', 'field-notes', 'tidepool-web'].map((activeWorkspaceId) => {
    if (activeWorkspaceId === 'ledger-api') app().setActiveMission('receipts');
    app().patch({ activeWorkspaceId });
    return app().activeMissionId;
  });
  expect(views).toEqual(['invoices', null, 'receipts']);

  app().setActiveMission('just-created');
  app().patch({ missions: app().missions.slice(1) });
  expect(app().activeMissionId).toBe('just-created');
  app().setActiveMission('receipts');
  app().patch({ missions: app().missions.filter(({ id }) => id !== 'receipts') });
  expect(app().activeMissionId).toBeNull();

  // Opening the workspace that is already in view brings a new snapshot, too.
  app().hydrate({ ...sampleSnapshot, activeWorkspaceId: 'field-notes' });
  app().hydrate({ ...sampleSnapshot, activeWorkspaceId: 'field-notes' });
  expect(app().activeMissionId).toBeNull();
});

test.each([false, true])('a mission is shown in its own project, closed before: %s', async (closed) => {
  use({});
  app().setScreen('evolution');
  app().patch({ workspaces: app().workspaces.map((one) => (one.id === 'ledger-api' ? { ...one, closed } : one)) });
  await showMission('invoices');
  expect(app()).toMatchObject({ screen: 'cockpit', activeWorkspaceId: 'ledger-api', activeMissionId: 'invoices' });
  expect(app().workspaces.filter((one) => one.closed)).toEqual([]);
});

test('a folder of projects asks which one is meant, a project opens', async () => {
  const subprojects = [{ path: '/code/web', name: 'web', markers: ['git'] }];
  const opened: AppSnapshot = { ...sampleSnapshot, activeWorkspaceId: 'field-notes' };
  const bridge = use({
    'workspace:pick': '/code',
    'workspace:inspect': ({ path }) => ({ path, isProject: path !== '/code', isGitRepo: false, subprojects }),
    'workspace:open': opened,
  });
  app().setScreen('home');
  await pickAndOpenWorkspace();
  expect(app().subprojectChoice?.subprojects).toEqual(subprojects);
  expect(bridge.inputs('workspace:open')).toEqual([]);
  await openInspected('/code/web');
  expect(bridge.inputs('workspace:open')).toEqual([{ path: '/code/web' }]);
  expect(app()).toMatchObject({ screen: 'cockpit', activeWorkspaceId: 'field-notes' });
});

test('a deleted mission leaves with its panes', async () => {
  const { workspaces, tasks, memory } = sampleSnapshot;
  const missions = sampleSnapshot.missions.filter(({ id }) => id !== 'passkeys');
  use({ 'mission:delete': { workspaces, missions, tasks, memory, panes: [] } });
  await deleteMission('passkeys');
  expect(app()).toMatchObject({ activeMissionId: null, panes: [], missions });
});

test('an accepted skill review is not offered again, and starts only then', async () => {
  const workspace = { ...sampleSnapshot.workspaces[0]!, skillReviewOfferedAt: 7 };
  const skillReview = { status: 'running', startedAt: 1, finishedAt: null, analysis: null, summary: null } as const;
  const review: Mission = {
    ...sampleSnapshot.missions[0]!,
    id: 'review',
    skillReview: { ...skillReview, recommendations: [] },
  };
  const refused = use({ 'workspace:skillReviewOffered': () => refuse('NO_WORKSPACE', 'It is gone.') });
  await expect(acceptSkillReviewOffer('tidepool-web')).rejects.toThrow('[NO_WORKSPACE] It is gone.');
  expect(refused.inputs('mission:skillReview')).toEqual([]);

  use({ 'workspace:skillReviewOffered': workspace, 'mission:skillReview': review });
  await acceptSkillReviewOffer('tidepool-web');
  expect(app().workspaces[0]?.skillReviewOfferedAt).toBe(7);
  expect(app()).toMatchObject({ activeMissionId: 'review', cockpitTab: 'skills', screen: 'cockpit' });
});

test('a connected service is part of its workspace', async () => {
  const connection = { id: 'main' } as Parameters<typeof connectSupabase>[1];
  const workspace = { ...sampleSnapshot.workspaces[1]!, supabaseConnections: [connection] };
  use({ 'supabase:connect': workspace });
  await expect(connectSupabase('ledger-api', connection)).resolves.toEqual(workspace);
  expect(app().workspaces.map(({ supabaseConnections }) => supabaseConnections.length)).toEqual([0, 1, 0]);
});
