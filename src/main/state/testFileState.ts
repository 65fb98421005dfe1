import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, vi } from 'vitest';
import { SAVE_DELAY_MS } from './core/saveQueue.ts';
import { createSqliteRepository } from './repository/index.ts';
import { testState } from './testing.ts';

/** A state over a real file, for tests of what survives. Its clock stands until `expectSaved`. */
export const testFileState = () => {
  vi.useFakeTimers({ now: 1000 });
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-state-'));
  const repo = createSqliteRepository({ folder, secrets: null });
  onTestFinished(() => {
    vi.useRealTimers();
    repo.db.close();
    rmSync(folder, { recursive: true });
  });
  const context = testState({}, { repo });
  /** Fails when a change since the last call was not marked for saving. */
  const expectSaved = async () => {
    vi.advanceTimersByTime(SAVE_DELAY_MS);
    expect(await repo.load()).toEqual(context.snapshot);
  };
  return { ...context, expectSaved };
};
