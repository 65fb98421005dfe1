/** Answers for the records that the state holds. Settings have handlers of their own, as crash reports follow them. */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname } from 'node:path';
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import type { Handlers, Result } from '@halvek/shared/ipc/channels/index';
import { chooseFolder } from '../../runtime/dialogs.ts';
import type { Window } from '../../runtime/window.ts';
import { choiceTyped, firstNumberOf } from '../panes/choiceTyped.ts';
import type { AppState } from './index.ts';
import { say } from './texts.ts';

const emptyTree: ProjectMemoryTree = { updatedAt: null, sections: [], raw: '' };

/** The next project probably lies beside the last one. */
const likelyFolder = (state: Pick<AppState, 'get'>): string =>
  state
    .get()
    .workspaces.toSorted((a, b) => b.lastOpenedAt - a.lastOpenedAt)
    .map(({ path }) => dirname(path))
    .find(existsSync) ?? homedir();

/** While there is no window, dialogs answer as if cancelled. */
export const stateHandlers = (state: AppState, getWindow: () => Window | null) => {
  const { workspaces, panes, board, attachments, missions, squads, skillReview } = state;
  return {
    'app:snapshot': () => state.get() as Result<'app:snapshot'>,
    'app:catalog': () => squads.catalog(),
    'onboarding:complete': () => ({ onboarded: state.completeOnboarding() }),

    'workspace:open': async ({ path }) => {
      // One that is known keeps its missions also while its drive is away.
      const isKnown = state.get().workspaces.some((workspace) => workspace.path === path);
      const isFolder =
        isKnown ||
        (await stat(path).then(
          (found) => found.isDirectory(),
          () => false,
        ));
      if (!isFolder) throw new Error(say('noFolder', { path }));
      return workspaces.openWorkspace(path);
    },
    'workspace:pick': async () =>
      (getWindow() && (await chooseFolder(say('pickFolder'), likelyFolder(state), say('noFolderDialog')))) ?? null,
    'workspace:inspect': ({ path }) => workspaces.inspectWorkspace(path),
    'workspace:activate': ({ workspaceId }) => workspaces.activateWorkspace(workspaceId),
    'workspace:close': ({ workspaceId }) => workspaces.closeWorkspace(workspaceId),
    'workspace:skillReviewOffered': ({ workspaceId }) => workspaces.stampSkillReviewOffered(workspaceId),
    'workspace:setFigmaSources': ({ workspaceId, sources }) =>
      workspaces.setWorkspaceFigmaSources(workspaceId, sources),
    'workspace:setAppUrl': ({ workspaceId, appUrl }) => workspaces.setWorkspaceAppUrl(workspaceId, appUrl),
    'supabase:connect': ({ workspaceId, connection }) => workspaces.connectSupabase(workspaceId, connection),
    'supabase:disconnect': ({ workspaceId, connectionId }) => workspaces.disconnectSupabase(workspaceId, connectionId),
    'vercel:connect': ({ workspaceId, connection }) => workspaces.connectVercel(workspaceId, connection),
    'vercel:disconnect': ({ workspaceId, connectionId }) => workspaces.disconnectVercel(workspaceId, connectionId),

    'pane:create': async (input) => {
      panes.assertPaneModel(input);
      try {
        return await panes.createPane({ ...input, byPerson: true });
      } catch (error) {
        const path = workspaces.findWorkspace(input.workspaceId)?.path;
        if (path === undefined || existsSync(path)) throw error;
        throw new Error(say('folderGone', { path }), { cause: error });
      }
    },
    'pane:close': async ({ paneId }) => ({ closed: await panes.closePane(paneId) }),
    'pane:send': async ({ paneId, prompt, attachments: files }) => {
      const accepted = await state.missions.sendUserPaneMessage(paneId, prompt, files);
      return { accepted, why: accepted ? undefined : panes.whyNotSent(paneId) };
    },
    'pane:sendSecret': async ({ paneId, secret }) => ({ accepted: await panes.sendSecretToPane(paneId, secret) }),
    'pane:write': ({ paneId, data }) => {
      panes.writeToPane(paneId, data);
      return { ok: true };
    },
    'pane:drafting': ({ paneId, isDrafting }) => {
      panes.noteDraft(paneId, isDrafting);
      return { ok: true };
    },
    'pane:interrupt': async ({ paneId }) => ({ ok: await panes.interruptPane(paneId) }),
    'pane:setEffort': ({ paneId, effort }) => panes.setPaneEffort(paneId, effort),
    'pane:scrollback': ({ paneId }) => panes.scrollbackWithEnd(paneId),
    'pane:question': ({ paneId }) => {
      const pane = panes.findPane(paneId);
      const missionId = pane?.engine === 'maestro' ? pane.missionId : null;
      if (missionId) {
        const decision = state.watchdog?.pendingDecision(missionId);
        if (decision) return { question: decision.question, choices: [...decision.choices] };
        // It waits for these too, also after a restart.
        const onCards = board.boardOpenQuestions(missionId).map(({ cardTitle, text }) => `${cardTitle}: ${text}`);
        return { question: onCards.join('\n') || null, choices: [] };
      }
      const pending = panes.pendingPrompt(paneId);
      // That of a password can name a user and a host.
      if (!pending || pending.kind === 'password') return { question: null, choices: [] };
      const { question, choices, isNotice } = pending;
      return { question, choices: [...choices], firstNumber: firstNumberOf(pending), takesAnswer: !isNotice };
    },
    'pane:answer': async ({ paneId, question, text }) => {
      const pending = panes.pendingPrompt(paneId);
      if (pending?.question !== question) return { accepted: false };
      const choice = choiceTyped(pending, text);
      const result = await panes.answerPane(paneId, choice, choice === null ? text : null);
      return { accepted: result === 'taken' };
    },
    'pane:resize': ({ paneId, cols, rows }) => {
      panes.resizePane(paneId, cols, rows);
      return { ok: true };
    },

    'browser:annotate:send': ({ paneId, note, target }) =>
      workspaces.sendBrowserAnnotations(paneId, { ...(note !== undefined && { note }), target }),
    'browser:openApp': ({ workspaceId, missionId }) => workspaces.openWorkspaceApp(workspaceId, missionId ?? null),

    'attachment:pick': async ({ missionId }) => ({ files: await attachments.pickFiles(getWindow(), missionId) }),
    'attachment:saveData': ({ missionId, name, data }) => attachments.saveData(missionId, name, data),

    'board:attachment:read': ({ cardId, attachmentId }) => board.boardAttachmentRead(cardId, attachmentId),
    'board:card:answer': ({ cardId, questionId, text, attachmentIds }) =>
      board.boardCardAnswer(cardId, questionId, { text, attachmentIds }),
    'board:card:skipQuestion': ({ cardId, questionId }) => board.boardCardSkipQuestion(cardId, questionId),
    'board:card:attachFile': ({ cardId, sourcePath, title }) =>
      board.boardCardAttach(cardId, sourcePath, title, 'user'),

    'mission:create': (input) => missions.createMission(input),
    'mission:leader': (choices) => state.maestros.leaderOf(choices),
    'mission:start': ({ missionId }) => missions.startMission(missionId),
    'mission:pause': ({ missionId }) => missions.pauseMission(missionId),
    'mission:resume': ({ missionId }) => missions.resumeMission(missionId),
    'mission:abort': ({ missionId }) => missions.abortMission(missionId),
    'mission:archive': ({ missionId }) => missions.archiveMission(missionId),
    'mission:delete': async ({ missionId }) => {
      const result = await missions.deleteMission(missionId);
      await state.attachments.removeMissionDir(missionId);
      return result;
    },
    'mission:skillReview': ({ workspaceId }) => skillReview.startSkillReviewMission(workspaceId),
    'mission:close': ({ missionId }) => missions.closeMissionByUser(missionId),
    'mission:sendMessage': ({ missionId, text, attachments }) => missions.sendUserMessage(missionId, text, attachments),
    'mission:setBudget': ({ missionId, maxUsd }) => missions.setMissionBudgetAndResume(missionId, maxUsd),

    'squad:create': (input) => squads.createSquad(input),
    'squad:update': (squad) => squads.updateSquad(squad),
    'squad:delete': ({ squadId }) => ({ removed: squads.deleteSquad(squadId) }),

    'projectMemory:read': ({ workspaceId }) => state.memory.projectMemory(workspaceId)?.readTree() ?? emptyTree,
    'projectMemory:history': ({ workspaceId, limit }) =>
      state.memory.projectMemoryHistory(workspaceId)?.history(limit) ?? [],
    'projectMemory:readAt': ({ workspaceId, hash }) =>
      state.memory.projectMemoryHistory(workspaceId)?.readAt(hash) ?? emptyTree,
  } satisfies Partial<Handlers>;
};
