/** What the state asks of the file that keeps it. */
import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import type { BotHarness } from '@halvek/shared/domain/bot/harness';
import type { BotJourney, BotJourneyEntity } from '@halvek/shared/domain/bot/journey';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { ServiceCredentials } from '../settings/credentials.ts';
import type { StoredReport } from '../inbox/entry.ts';
import type { MissionChatMessage } from '../missions/chatMessage.ts';
import type { Said } from '../missions/conversation.ts';
import type { Dirty } from './domains.ts';

/** Keeps the state. A repository that also keeps what bots say and learn has the operations of `RowStores`, too. */
export interface StateRepository {
  readonly serviceCredentials: ServiceCredentials;
  /** Whether secrets that the user has entered are lost when the app ends, as the keyring is locked. */
  readonly losesSecrets?: boolean;
  load(): Promise<AppSnapshot>;
  /**
   * Written when it returns; throws after a rollback. Unless it `waits` for the disk, only a power cut before the next save
   * can undo it.
   */
  save(snapshot: AppSnapshot, dirty?: 'all' | Dirty, waits?: boolean): void;
}

export type RowStores = BotMessageRepository & BotHarnessRepository & BotJourneyRepository & MissionLists;

export interface MissionLists {
  /** What the user and the mission's maestro have told each other. */
  getMissionTalk(missionId: string): Said[];
  putMissionTalk(missionId: string, said: readonly Said[]): void;
  /** What its executors and the app have reported to the maestro. */
  getMissionReports(missionId: string): StoredReport[];
  putMissionReports(missionId: string, reports: readonly StoredReport[]): void;
  /** Its conversation, as the phone and the web show it, from the oldest on. */
  getMissionChat(missionId: string): MissionChatMessage[];
  /** Keeps the newest `most`. */
  addMissionChat(message: MissionChatMessage, most: number): void;
  deleteMissionLists(missionId: string): void;
}

export interface BotMessageRepository {
  appendBotMessage(message: BotMessage): void;
  updateBotMessage(message: BotMessage): void;
  /** One page, oldest first. It ends before the message with the id `before`, or with the one that `upTo` names. */
  listBotMessages(query: { conversationId: string; before?: string; upTo?: string | undefined; limit: number }): {
    messages: BotMessage[];
    hasMore: boolean;
  };
  deleteBotMessages(conversationId: string): number;
}

export interface BotHarnessRepository {
  getBotHarness(scheduleId: string): BotHarness | null;
  putBotHarness(harness: BotHarness): void;
  deleteBotHarness(scheduleId: string): boolean;
}

export interface BotJourneyRepository {
  getBotJourney(scheduleId: string): BotJourney | null;
  putBotJourney(journey: BotJourney): void;
  listBotJourneyEntities(scheduleId: string): BotJourneyEntity[];
  getBotJourneyEntity(scheduleId: string, entityId: string): BotJourneyEntity | null;
  findBotJourneyEntityByKey(scheduleId: string, key: string): BotJourneyEntity | null;
  putBotJourneyEntity(entity: BotJourneyEntity): void;
  deleteBotJourneyEntity(scheduleId: string, entityId: string): boolean;
  deleteBotJourneyEntities(scheduleId: string): number;
  deleteBotJourney(scheduleId: string): boolean;
}
