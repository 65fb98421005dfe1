import type { Attachment } from '@halvek/shared/domain/attachment';
import type { BoardCard, BoardCardQuestion } from '@halvek/shared/domain/board';
import type { Mission } from '@halvek/shared/domain/mission';
import type { MissionCreateInput, MissionDeleteResult } from '@halvek/shared/ipc/records';
import type { MaestroTurnState } from '../../maestro/contract.ts';
import type { WholeContext } from '../core/context.ts';
import type { Said } from './conversation.ts';
import { createMissionEnd } from './end.ts';
import { createLifecycle } from './lifecycle.ts';
import { createMessages } from './messages.ts';
import { createResume } from './resume.ts';

/** Missions: create, start, pause, abort, delete; messages to their maestro; resuming. */
export interface Missions extends MissionLifecycle, MissionEnd, MissionMessages, MissionResume {}

/** Operations on an id that names no mission fail with "mission <id> not found", unless they say otherwise. */
export interface MissionLifecycle {
  findMission(missionId: string | null | undefined): Mission | undefined;
  requireMission(missionId: string): Mission;
  /** Tells the UI of a change and has it saved. */
  missionChanged(mission: Mission): Mission;
  /** Starts nothing. Fails with "MAESTRO_UNAVAILABLE" when no agent CLI can lead. */
  createMission(input: MissionCreateInput): Promise<Mission>;
  /** A running mission is left as it is. A failed start shows in the mission's status, not as an error. */
  startMission(missionId: string): Promise<Mission>;
  /** Nothing new begins: the maestro is stopped, and the executors end the turn that they are in. */
  pauseMission(missionId: string): Mission;
  archiveMission(missionId: string): Mission;
  /** null: no such mission, or a blank name. */
  renameMission(missionId: string, name: string): Mission | null;
  /** Before its start, which may still move it to one that can run. */
  setMissionMaestro(missionId: string, maestro: Mission['maestro']): void;
  setMissionWorktree(missionId: string, branch: string): void;
  setMissionBudget(missionId: string, maxUsd: number | null): Mission;
  /** When the new ceiling leaves room, also resumes a mission that its budget had stopped, or that has a message waiting. */
  setMissionBudgetAndResume(missionId: string, maxUsd: number | null): Promise<Mission>;
  /** Cancels the waiting steps of a scripted mission. */
  clearTimers(missionId: string): void;
  /** Cancels the waiting steps of all scripted missions. */
  clearAllTimers(): void;
}

export interface MissionEnd {
  abortMission(missionId: string, reason?: string, byBudget?: boolean): Promise<Mission>;
  /** Ends the mission as done, with a summary counted from its tasks, which names a branch that is left unmerged. */
  finishMission(missionId: string, unmerged?: string | null): Mission;
  /** The maestro's own end of a mission. null: no such mission. */
  finishMissionWithSummary(missionId: string, summary: string): Mission | null;
  /** What every end has in common: its record, its skill review and its browser panes. */
  endMission(mission: Mission, end: Partial<Mission>): Mission;
  /** Deletes the mission with its panes, plan and board. An unknown id changes nothing. */
  deleteMission(missionId: string): Promise<MissionDeleteResult>;
}

interface UserMessageResult {
  /** The maestro has it, or hears it as the first thing when the mission goes on. */
  accepted: boolean;
  /** The mission was over and runs again. */
  reopened?: true;
  /** The mission goes on only with a higher ceiling. */
  blocked?: 'budget';
  /** Why no maestro reads it yet, for the user. */
  message?: string;
}

export interface MissionMessages {
  /** The user's own words to a mission: one that is paused or over goes on with them. They may also let it close. */
  sendUserMessage(missionId: string, text: string, attachments?: readonly Attachment[]): Promise<UserMessageResult>;
  /** The user's own words to a pane. Text for a maestro's pane is a message to its mission. */
  sendUserPaneMessage(paneId: string, prompt: string, attachments?: readonly Attachment[]): Promise<boolean>;
  /** False: no live maestro took it. */
  deliverToMaestro(missionId: string, text: string): boolean;
  closeMissionByUser(missionId: string): Promise<Mission>;
  confirmMissionClose(missionId: string): Mission;
  markMissionCloseAsked(missionId: string): void;
  /** The maestro has asked the person. Only its last question counts: an earlier one, whether to close, is withdrawn. */
  userAsked(missionId: string, question: string, options?: { closes?: boolean; choices?: readonly string[] }): void;
  /** What the maestro has asked was answered elsewhere. Returns that question. */
  withdrawQuestion(missionId: string): string | null;
  /** Whether the maestro has asked the person something, and has no answer yet. */
  awaitsUser(missionId: string | null | undefined): boolean;
  /** Whether something was asked on the card that the person has not answered, and nobody has finished without. */
  cardAwaitsUser(card: BoardCard): boolean;
  /** The card's questions that wait for the person. Many answer in a message, which leaves them open on the card. */
  unanswered(card: BoardCard): BoardCardQuestion[];
  recordCloseAnswer(missionId: string, text: string): void;
  revokeCloseConfirmation(missionId: string, options?: { keepAsk?: boolean }): void;
  isCloseConfirmation(text: string): boolean;
  missionReopenable(missionId: string): boolean;
  /** Whether it stands still, and a message of the user's makes it go on. */
  goesOnByMessage(missionId: string): boolean;
  reopenBlockedByBudget(missionId: string): boolean;
  budgetBlockedMessage(): string;
  maestroTurnState(missionId: string): MaestroTurnState;
  maestroStalled(missionId: string, reason: string): void;
}

interface ResumeOptions {
  /** The user's message with the block of its attachments. */
  userMessage?: string;
  /** The maestro was killed from outside, with this exit code; its executors live on. */
  externalKill?: { code: number };
}

export interface MissionResume {
  /** Returns the mission unchanged when there is nothing to resume. */
  resumeMission(missionId: string, options?: ResumeOptions): Promise<Mission>;
  reopenMissionWithMessage(missionId: string, text: string): Promise<Mission>;
  /** Tells a new maestro where the work stands. */
  resumeContext(missionId: string, budgetResume?: boolean, userMessage?: string): string;
  externalKillResumeContext(missionId: string, code: number): string;
  /** Tells a maestro that begins its next turn without knowing of the earlier ones. `next` is what follows. */
  nextTurnContext(missionId: string, next: string): string;
  /** The mission's own branch, when the project still lacks work of it. */
  unmergedBranch(missionId: string): Promise<string | null>;
  /** What that branch itself still lacks, and what to do about it. */
  workBesideBranch(missionId: string): Promise<string | null>;
  /** Messages of the user that a maestro did not hear any more: the next one begins with them. */
  keepUnheard(missionId: string, messages: readonly string[]): void;
  /** For the maestros that follow. */
  rememberSaid(missionId: string, from: Said['from'], text: string, options?: Pick<Said, 'asks'>): void;
  /** Whether the user has asked for something in these words of theirs, in the brief, a message or an answer on a card. */
  hasUserSaid(missionId: string, words: string): boolean;
  forgetSaid(missionId: string): void;
}

export const createMissions = (ctx: WholeContext): Missions => ({
  ...createLifecycle(ctx),
  ...createMissionEnd(ctx),
  ...createMessages(ctx),
  ...createResume(ctx),
});
