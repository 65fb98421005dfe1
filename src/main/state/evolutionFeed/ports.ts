/** What the state tells agent evolution. */
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import type { Pane, PaneMetrics, PaneStatus } from '@halvek/shared/domain/pane';

/** What agent evolution observes. */
export interface EvidencePort {
  onPaneCreated(pane: Pane): void;
  onPaneClosed(pane: Pane): void;
  onPaneStatus(pane: Pane, previous: PaneStatus, next: PaneStatus): void;
  onPaneMetrics(pane: Pane, previous: PaneMetrics, next: PaneMetrics): void;
  onPaneMessage(paneId: string, source: 'user' | 'maestro'): void;
  onCardAssigned(cardId: string, paneId: string | null): void;
  onCardMoved(event: {
    cardId: string;
    fromRole: BoardColumnRole | null;
    toRole: BoardColumnRole | null;
    assigneeBefore: string | null;
  }): void;
  onSecurityVerdict(cardId: string, verdict: 'passed' | 'failed', gatePaneId: string | null): void;
  onReport(event: { paneId: string; cardId: string | null; status: keyof AgentExecution['reports'] }): void;
  onMissionFinished(missionId: string, outcome: 'done' | 'aborted', abortedByBudget: boolean): void;
  /** Writes what is still waiting. */
  flush(): void;
}

export interface EvolutionServicePort {
  recordSettingsChange(before: EvolutionSettings, after: EvolutionSettings): void;
}
