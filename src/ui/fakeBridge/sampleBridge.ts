/** The fake bridge over the sample. What the user changes on a screen shows, as if a main process had done it. */
import type { Mission, MissionStatus } from '@halvek/shared/domain/mission';
import { emptyMetrics, type Pane } from '@halvek/shared/domain/pane';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { boardReplies } from './board.ts';
import { botReplies } from './bots.ts';
import { teachReplies } from './teach.ts';
import { webSessionReplies } from './webSessions.ts';
import { scheduleReplies } from './schedules.ts';
import { browserReplies } from './browserPane.ts';
import { extensionReplies } from './extensions.ts';
import { evolutionReplies } from './evolution.ts';
import { createFakeBridge, refuse, type Replies } from './fakeBridge.ts';
import { remoteReplies, updateReplies } from './frame.ts';
import { integrationReplies } from './integrations.ts';
import { knowledgeReplies } from './knowledge.ts';
import { missionReplies } from './missions.ts';
import { setupReplies } from './setup.ts';
import { voiceReplies } from './voice.ts';
import { sampleCatalog, sampleOutput, sampleSnapshot, sampleUsage } from './sample.ts';

export const createSampleBridge = (changes: Partial<AppSnapshot> = {}, replies: Replies = {}) => {
  const state = { ...structuredClone(sampleSnapshot), ...changes };

  const patch = (partial: Partial<AppSnapshot>) => {
    Object.assign(state, partial);
    bridge.push('state:patch', structuredClone(partial));
  };
  const withStatus =
    (status: MissionStatus) =>
    ({ missionId }: { missionId: string }): Mission => {
      const mission = state.missions.find(({ id }) => id === missionId) ?? refuse('NOT_FOUND', 'No such mission.');
      const next = { ...mission, status };
      state.missions = state.missions.map((other) => (other.id === missionId ? next : other));
      bridge.push('mission:update', next);
      return next;
    };

  const bridge = createFakeBridge({
    replies: {
      'app:snapshot': () => structuredClone(state),
      'app:catalog': sampleCatalog,
      'app:claudeBilling': { mode: 'subscription', plan: 'max' },
      'app:subscriptionUsage': sampleUsage,
      'app:subscriptionUsageRefresh': sampleUsage,
      'app:evuUsageSummary': null,
      'app:startProblems': [],

      ...voiceReplies((event): void => bridge.push('halvek:realtimeEvent', event)),

      'settings:get': () => state.settings,
      'settings:set': (change) => {
        const onboardingTour = { ...state.settings.onboardingTour, ...change.onboardingTour } as never;
        patch({ settings: { ...state.settings, ...change, onboardingTour } as AppSnapshot['settings'] });
        return state.settings;
      },
      'workspace:activate': ({ workspaceId }) => {
        patch({ activeWorkspaceId: workspaceId });
        return { activeWorkspaceId: workspaceId };
      },
      'workspace:close': ({ workspaceId }) => {
        const workspaces = state.workspaces.map((old) => (old.id === workspaceId ? { ...old, closed: true } : old));
        const activeWorkspaceId =
          state.activeWorkspaceId === workspaceId
            ? (workspaces.find(({ closed }) => !closed)?.id ?? null)
            : state.activeWorkspaceId;
        patch({ workspaces, activeWorkspaceId, panes: state.panes.filter((pane) => pane.workspaceId !== workspaceId) });
        return structuredClone({ workspaces, activeWorkspaceId, panes: state.panes, tasks: state.tasks });
      },
      'workspace:pick': '/home/ana/code',
      'workspace:inspect': ({ path }) => ({
        path,
        isProject: path !== '/home/ana/code',
        isGitRepo: path !== '/home/ana/code',
        subprojects: state.workspaces.map(({ path, name }) => ({ path, name, markers: ['git', 'package.json'] })),
      }),
      'workspace:open': ({ path }) => {
        const workspace = state.workspaces.find((old) => old.path === path) ?? {
          ...sampleSnapshot.workspaces[0]!,
          id: path,
          path,
          name: path.split('/').at(-1)!,
          appUrl: null,
        };
        const { closed: _, ...open } = workspace;
        state.workspaces = [...state.workspaces.filter((old) => old.id !== workspace.id), open];
        state.activeWorkspaceId = workspace.id;
        return structuredClone(state);
      },
      'workspace:setAppUrl': ({ workspaceId, appUrl }) => {
        patch({ workspaces: state.workspaces.map((old) => (old.id === workspaceId ? { ...old, appUrl } : old)) });
        return { appUrl };
      },
      'browser:openApp': ({ workspaceId }) => {
        const { appUrl } = state.workspaces.find(({ id }) => id === workspaceId)!;
        if (!appUrl) refuse('NO_APP_URL', 'This workspace has no app URL and no running preview was detected.');
        return { paneId: 'pane-browser-5', url: appUrl! };
      },
      'plugins:views': { views: [] },

      'pane:create': ({ workspaceId, missionId, adapter, model }) => {
        const number = state.panes.length + 1;
        const pane: Pane = {
          id: `pane-new-${number}`,
          workspaceId,
          missionId,
          byPerson: true,
          label: `${adapter}-${number}`,
          index: number,
          adapter,
          engine: 'real',
          agentId: null,
          agentLabel: null,
          model: model ?? 'sonnet',
          effort: 'medium',
          cwd: '/home/ana/code/tidepool-web',
          worktree: null,
          status: 'idle',
          metrics: emptyMetrics(),
          bypassPermissions: true,
          sessionId: null,
          webAccountId: null,
          createdAt: Date.now(),
          closedAt: null,
        };
        patch({ panes: [...state.panes, pane] });
        return pane;
      },
      'pane:close': ({ paneId }) => {
        patch({ panes: state.panes.filter(({ id }) => id !== paneId) });
        return { closed: true };
      },
      'pane:write': ({ paneId, data }) => {
        bridge.print(paneId, data.replaceAll('\r', '\r\n')); // a program that echoes
        return { ok: true };
      },
      'pane:send': ({ paneId, prompt }) => {
        bridge.print(paneId, `\r\n❯ ${prompt}\r\n`);
        return { accepted: true };
      },
      'pane:resize': { ok: true },
      'pane:drafting': { ok: true },
      'pane:question': {
        question: 'Run this command?\nnpm run db:migrate -- --to 0042',
        choices: ['Yes, once', 'No'],
        firstNumber: 1,
        takesAnswer: true,
      },
      'pane:interrupt': { ok: true },
      'pane:sendSecret': { accepted: true },
      'pane:setEffort': ({ paneId, effort }) => {
        patch({ panes: state.panes.map((pane) => (pane.id === paneId ? { ...pane, effort } : pane)) });
        const adapter = state.panes.find(({ id }) => id === paneId)?.adapter;
        return { ok: true, case: adapter === 'claude' ? 'deferred' : 'nextPane' };
      },
      ...extensionReplies(),
      ...knowledgeReplies(),
      ...boardReplies(state, patch),
      ...botReplies(state, patch, (event) => bridge.push('bots:event', event)),
      ...scheduleReplies((event) => bridge.push('bots:event', event)),
      ...webSessionReplies(state),
      ...teachReplies((event) => bridge.push('bots:event', event)),
      ...integrationReplies(state, patch),
      ...setupReplies((channel, payload) => bridge.push(channel, payload)),
      ...remoteReplies((channel, payload) => bridge.push(channel, payload)),
      ...evolutionReplies((channel, payload) => bridge.push(channel, payload)),
      ...updateReplies((channel, payload) => bridge.push(channel, payload)),
      ...browserReplies((channel, payload) => bridge.push(channel, payload)),

      ...missionReplies(state, patch, (mission) => bridge.push('mission:update', mission)),
      'mission:pause': withStatus('paused'),
      'mission:resume': withStatus('running'),
      'mission:abort': withStatus('aborted'),
      'mission:close': withStatus('done'),
      ...replies,
    },
  });
  for (const [paneId, output] of Object.entries(sampleOutput)) bridge.print(paneId, output);
  return bridge;
};
