import type { Effort } from '@halvek/shared/domain/adapter';

/** What is known of running panes and never saved; all by pane id. */
export class PaneFacts {
  /** How many UTF-16 units each has put out. It only grows, also when the engine drops old output. */
  readonly paneOffsets = new Map<string, number>();
  /** When each last reported anything. */
  readonly paneActivityAt = new Map<string, number>();
  /** How often each has begun or ended to work, or asked something. */
  readonly paneStatusChanges = new Map<string, number>();
  /** Efforts that wait until the current turn ends. */
  readonly pendingEffortApply = new Map<string, Effort>();
  /** The files that each one's tools have named. */
  readonly paneFilesTouched = new Map<string, Set<string>>();
  /** Panes that were told to save their work since their context last grew past the threshold. */
  readonly checkpointNudged = new Set<string>();
  /** Panes to whose agents the person has begun to write. */
  readonly drafts = new Set<string>();

  forget(paneId: string): void {
    this.drafts.delete(paneId);
    this.paneOffsets.delete(paneId);
    this.paneStatusChanges.delete(paneId);
    this.pendingEffortApply.delete(paneId);
    this.paneFilesTouched.delete(paneId);
    this.checkpointNudged.delete(paneId);
  }
}
