import type { Pane } from '@halvek/shared/domain/pane';

export interface MemoryGovernorPort {
  /** Whether there is memory for one more pane. */
  admit(request: { adapter: Pane['adapter']; model: string; paneKind: 'agent' | 'shell' }): Promise<{
    admit: boolean;
    reason: string;
    suggestion: string;
  }>;
}
