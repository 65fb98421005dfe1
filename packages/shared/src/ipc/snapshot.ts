import { z } from 'zod';
import { AdapterId } from '../domain/adapter.ts';
import { BoardCard, BoardColumn } from '../domain/board.ts';
import { Bot } from '../domain/bot/bot.ts';
import { BotConversation } from '../domain/bot/conversation.ts';
import { BotDelegation } from '../domain/bot/delegation.ts';
import { BotDelegationGrant } from '../domain/bot/grant.ts';
import { BotSchedule } from '../domain/bot/schedule.ts';
import { CliInfo } from '../domain/cliInfo.ts';
import { MemoryEntry } from '../domain/memory.ts';
import { Mission } from '../domain/mission.ts';
import { ModelOptionSchema } from '../domain/modelCatalog.ts';
import { ClosedPanes, Pane } from '../domain/pane.ts';
import { InstalledPlugin } from '../domain/plugin.ts';
import { Agent, Recipe, Skill, Squad } from '../domain/squad.ts';
import { Task } from '../domain/task.ts';
import { WebAccount, WebAccountGrant } from '../domain/web/account.ts';
import { WebLoginRequest } from '../domain/web/login.ts';
import { Workspace } from '../domain/workspace.ts';
import { Settings } from './settings.ts';

/** The whole state that the UI mirrors. Bot messages are not in it: they are read a page at a time. */
export const AppSnapshot = z.object({
  workspaces: z.array(Workspace), // closed tabs too
  activeWorkspaceId: z.string().nullable(),
  panes: z.array(Pane),
  closedPanes: z.array(ClosedPanes).default([]),
  missions: z.array(Mission),
  tasks: z.array(Task),
  boardColumns: z.array(BoardColumn).default([]),
  boardCards: z.array(BoardCard).default([]),
  memory: z.array(MemoryEntry),
  customSquads: z.array(Squad).default([]),
  plugins: z.array(InstalledPlugin).default([]),
  settings: Settings,
  onboarded: z.boolean(),
  modelWindows: z.record(z.string(), z.int().positive()).default({}), // of this run, never stored
  discoveredModels: z.partialRecord(AdapterId, z.array(ModelOptionSchema)).default({}), // likewise
  clis: z.array(CliInfo).default([]), // likewise; empty until they were looked for
  bots: z.array(Bot).default([]),
  botConversations: z.array(BotConversation).default([]),
  botDelegations: z.array(BotDelegation).default([]),
  botGrants: z.array(BotDelegationGrant).default([]),
  botSchedules: z.array(BotSchedule).default([]),
  webAccounts: z.array(WebAccount).default([]),
  webAccountGrants: z.array(WebAccountGrant).default([]),
  webLoginRequests: z.array(WebLoginRequest).default([]),
});
export type AppSnapshot = z.infer<typeof AppSnapshot>;

/** Checked when they were read or made. A check would copy them, and the window's bridge knows them by their identity. */
const asTheyAre = <Row>() => z.custom<Row[]>(Array.isArray).default([]);

/** The whole state as the page gets it. */
export const SnapshotReply = AppSnapshot.extend({
  boardColumns: asTheyAre<BoardColumn>(),
  boardCards: asTheyAre<BoardCard>(),
});

/** What missions can choose from: agents, squads, recipes and skills. */
export const Catalog = z.object({
  agents: z.array(Agent),
  squads: z.array(Squad), // templates first, then the user's own
  recipes: z.array(Recipe),
  skills: z.array(Skill),
});
export type Catalog = z.infer<typeof Catalog>;
