import type { z } from 'zod';
import type { Effort, EffortApplyCase } from '@halvek/shared/domain/adapter';
import type { Attachment } from '@halvek/shared/domain/attachment';
import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import type { PaneCreateInput } from '@halvek/shared/ipc/records';
import type { AnswerResult, Delivery, PendingPrompt, SendOptions } from '../../panes/contract.ts';
import type { WholeContext } from '../core/context.ts';
import { paneClosing, paneRemoval } from './close.ts';
import { assertPaneModel, paneCreation, resolvePaneCwd } from './create.ts';
import { paneEffort } from './effort.ts';
import { paneEvents } from './events.ts';
import { paneIo } from './io.ts';
import { PaneFacts } from './facts.ts';
import { paneLine } from './line.ts';

export type PaneRequest = z.input<typeof PaneCreateInput> & Partial<Pick<Pane, 'byPerson'>>;

/** Panes: create, close, type, interrupt; their events and their effort. An unknown id is never an error. */
export interface Panes {
  findPane(paneId: string | null | undefined): Pane | undefined;
  /** The working folder of a new pane. */
  resolvePaneCwd(request: { cwd?: string | undefined }, workspacePath?: string | null): string;
  /** Refuses a model that belongs to another program. */
  assertPaneModel(request: PaneRequest): void;
  /** The web account whose profile the pane may use; null for none. */
  resolvePaneWebAccount(request: PaneRequest): string | null;
  createPane(request: PaneRequest): Promise<Pane>;
  /** False when there is no such pane. */
  closePane(paneId: string): Promise<boolean>;
  /**
   * Closes every pane that matches, also those that open meanwhile. For the end of a whole workspace or mission: no card
   * is released.
   */
  closePanesWhere(matches: (pane: Pane) => boolean): Promise<void>;

  setPaneEffort(paneId: string, effort: Effort): Promise<{ ok: boolean; case: EffortApplyCase }>;
  sendToPane(
    paneId: string,
    prompt: string,
    options?: SendOptions & { attachments?: readonly Attachment[] | undefined },
  ): Promise<Delivery>;
  /** Why the pane's last prompt was not taken; null when that is not known. */
  whyRefused(paneId: string): string | null;
  /** The same for the person, in the UI's language. */
  whyNotSent(paneId: string): string | undefined;
  /**
   * Like `sendToPane`, but interrupts nothing: at a pane that works, the prompt waits in line, at this place counted from 1.
   * `onTaken` is called once the agent has it. One that never gets there is reported to the maestro of `missionId`, also
   * after a restart.
   */
  sendInTurn(
    to: { paneId: string; missionId: string },
    prompt: string,
    options: SendOptions,
    onTaken: () => void,
  ): Promise<Exclude<Delivery, 'busy'> | { place: number }>;
  /** How many prompts wait in the pane's line: those of one mission, or all. */
  waitingPrompts(paneId: string, missionId?: string): number;
  /** Whether it goes on by itself once it rests. What a paused mission has sent waits longer. */
  hasNextPrompt(paneId: string): boolean;
  takeBackWaitingPrompts(paneId: string, why: string): void;
  writeToPane(paneId: string, data: string): void;
  sendSecretToPane(paneId: string, secret: string): Promise<boolean>;
  noteDraft(paneId: string, isDrafting: boolean): void;
  /** Whether the person would lose what they have typed there, or begun to write to its agent. */
  holdsText(paneId: string): Promise<boolean>;
  interruptPane(paneId: string): Promise<boolean>;
  scrollback(paneId: string): string;
  /** An agent's screen as plain lines; null for other panes. */
  screenText(paneId: string): string | null;
  /** All that its agent has said since the last prompt; empty for other panes. */
  lastAnswer(paneId: string): Promise<string>;
  /** `end` is the offset of the next "data" event: the text ends exactly there. */
  scrollbackWithEnd(paneId: string): { data: string; end: number };
  resizePane(paneId: string, cols: number, rows: number): void;
  pendingPrompt(paneId: string): PendingPrompt | null;
  whenPaneReady(paneId: string): Promise<void>;
  answerPane(paneId: string, choice: number | null, text: string | null): Promise<AnswerResult>;
  /** Since the pane's last event of any kind; null when it has had none. */
  paneSilentMs(paneId: string): number | null;
  /** In this run of the app. */
  paneStatusChanges(paneId: string): number;
  /** The files that the pane's tools have named since it last handed on its work, as they named them. */
  paneFilesTouched(paneId: string): readonly string[];
  forgetFilesTouched(paneId: string): void;

  /** Where every pane engine reports. */
  onPaneEvent(event: PaneEvent): void;
  maybeCheckpointNudge(pane: Pane): void;
}

export const createPanes = (ctx: WholeContext): Panes => {
  const facts = new PaneFacts();
  const removal = paneRemoval(ctx, facts);
  const { setPaneEffort, applyPendingEffort } = paneEffort(ctx, facts);
  return {
    findPane: (paneId) => ctx.store.snapshot.panes.find(({ id }) => id === paneId),
    resolvePaneCwd,
    assertPaneModel,
    ...paneCreation(ctx, removal.removePane),
    ...paneClosing(ctx, removal),
    setPaneEffort,
    ...paneIo(ctx, facts),
    ...paneLine(ctx),
    ...paneEvents(ctx, facts, applyPendingEffort),
  };
};
