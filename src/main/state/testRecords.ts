/** Valid records for tests; a test names only the fields that matter to it. */
import { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { CliInfo } from '@halvek/shared/domain/cliInfo';
import { Mission } from '@halvek/shared/domain/mission';
import { emptyMetrics, Pane } from '@halvek/shared/domain/pane';
import { Squad } from '@halvek/shared/domain/squad';
import { Task } from '@halvek/shared/domain/task';
import { Workspace } from '@halvek/shared/domain/workspace';

export const aWorkspace = (fields: Partial<Workspace> = {}): Workspace =>
  Workspace.parse({ id: 'w1', path: '/project', name: 'project', createdAt: 1, lastOpenedAt: 1, ...fields });

export const aMission = (fields: Partial<Mission> = {}): Mission =>
  Mission.parse({
    id: 'm1',
    workspaceId: 'w1',
    name: 'Mission',
    mode: 'free',
    squadId: null,
    maestro: 'claude-code',
    brief: 'Do it',
    worktree: null,
    status: 'draft',
    archived: false,
    usd: 0,
    inputTokens: 0,
    outputTokens: 0,
    maxUsd: null,
    startedAt: 1,
    finishedAt: null,
    summary: null,
    ...fields,
  });

export const aPane = (fields: Partial<Pane> = {}): Pane =>
  Pane.parse({
    id: 'p1',
    workspaceId: 'w1',
    missionId: null,
    label: 'pane-811',
    index: 1,
    adapter: 'claude',
    engine: 'real',
    agentId: null,
    agentLabel: null,
    model: '',
    effort: 'high',
    cwd: '/project',
    worktree: null,
    status: 'idle',
    metrics: emptyMetrics(),
    bypassPermissions: false,
    createdAt: 1,
    closedAt: null,
    ...fields,
  });

export const aTask = (fields: Partial<Task> = {}): Task =>
  Task.parse({
    id: 't1',
    missionId: 'm1',
    title: 'Task',
    assignedPaneId: null,
    status: 'pending',
    result: null,
    order: 0,
    ...fields,
  });

export const aColumn = (fields: Partial<BoardColumn> = {}): BoardColumn =>
  BoardColumn.parse({ id: 'col1', missionId: 'm1', title: 'To do', order: 0, ...fields });

export const aCard = (fields: Partial<BoardCard> = {}): BoardCard =>
  BoardCard.parse({
    id: 'card1',
    missionId: 'm1',
    columnId: 'col1',
    parentId: null,
    type: 'task',
    title: 'Card',
    assigneePaneId: null,
    order: 0,
    createdAt: 1,
    updatedAt: 1,
    ...fields,
  });

export const aSquad = (fields: Partial<Squad> = {}): Squad =>
  Squad.parse({
    id: 's1',
    name: 'Squad',
    outcome: 'Site',
    description: '',
    maestroAgentId: 'maestro',
    agentIds: ['pilot'],
    recipeIds: [],
    briefTemplate: '',
    tier: 'free',
    expectedPanes: 1,
    gates: 0,
    ...fields,
  });

/** An agent CLI that is ready to use. */
export const aCli = (fields: Partial<CliInfo> = {}): CliInfo =>
  CliInfo.parse({
    adapter: 'claude',
    installed: true,
    version: '1.0',
    loggedIn: true,
    needsSetup: false,
    setupHint: null,
    path: '/bin/cli',
    accountLabel: null,
    ...fields,
  });
