/**
 * What the formulas read of every execution, kept in memory. Reading 50,000 from the file for each view would hold the
 * event loop for 800 ms.
 */
import { setImmediate as breathe } from 'node:timers/promises';
import type { AgentExecution } from '@halvek/shared/domain/evolution/execution';

export const figureOf = (row: AgentExecution) => ({
  id: row.id,
  workspaceId: row.workspaceId,
  role: row.role,
  startedAt: row.startedAt,
  endedAt: row.endedAt,
  outcome: row.outcome,
  failureCategory: row.failureCategory,
  deliveries: row.deliveries,
  qaFailed: row.qaFailed,
  securityFailed: row.securityFailed,
  rework: row.rework,
  recoveries: row.recoveries,
  humanCorrections: row.humanCorrections,
  durationMs: row.durationMs,
  usd: row.usd,
  totalTokens: row.tokens.input + row.tokens.output + row.tokens.cacheRead + row.tokens.cacheWrite,
});
export type Figure = ReturnType<typeof figureOf>;

export class Figures {
  readonly #byId = new Map<string, Figure>();
  readonly #byVersion = new Map<string, Figure[]>();

  /** Takes the stored rows a batch at a time, and lets key presses pass between. */
  async fill(batches: Iterable<readonly AgentExecution[]>): Promise<void> {
    for (const batch of batches) {
      for (const row of batch) this.put(row);
      await breathe();
    }
  }

  put(row: AgentExecution): void {
    const figure = figureOf(row);
    const known = this.#byId.get(row.id);
    if (known) return void Object.assign(known, figure); // its version and its start never change
    this.#byId.set(row.id, figure);
    const rows = this.#byVersion.get(row.versionId) ?? [];
    this.#byVersion.set(row.versionId, rows);
    rows.splice(rows.findLastIndex(({ startedAt }) => startedAt <= row.startedAt) + 1, 0, figure);
  }

  get(executionId: string): Figure | undefined {
    return this.#byId.get(executionId);
  }

  /** Oldest first. */
  ofVersion(versionId: string): readonly Figure[] {
    return this.#byVersion.get(versionId) ?? [];
  }
}
