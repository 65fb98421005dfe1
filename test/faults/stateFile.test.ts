import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { SAVE_LATEST_MS } from '../../src/main/state/core/saveQueue.ts';
import { createSqliteRepository } from '../../src/main/state/repository/index.ts';

test('killed at any moment, the app loses at most the last seconds and never half a change', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-killed-'));
  let messages = 0;
  for (let round = 0; round < 2; round++) {
    const writer = spawn(process.execPath, [path.join(import.meta.dirname, 'stateWriter.ts'), folder], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    let last = 0;
    const lines = createInterface(writer.stdout).on('line', (line) => {
      last = Number(line);
      messages += 1;
    });
    await once(lines, 'line');
    await sleep(SAVE_LATEST_MS + Math.random() * 1500);
    writer.kill('SIGKILL');
    await once(lines, 'close');

    const repo = createSqliteRepository({ folder, secrets: null });
    expect(repo.db.prepare('PRAGMA integrity_check').get()).toEqual({ integrity_check: 'ok' });
    const { boardCards, botConversations } = await repo.load();
    const times = boardCards.map(({ updatedAt }) => updatedAt);
    expect(times).toEqual([times[0], times[0], times[0]]);
    expect(last - times[0]!).toBeLessThan(SAVE_LATEST_MS + 1000);

    const stored = repo.listBotMessages({ conversationId: 'c', limit: 100_000 }).messages;
    expect(stored.length).toBeGreaterThanOrEqual(messages);
    messages = stored.length;
    expect(botConversations[0]).toMatchObject({ messageCount: messages, lastMessageAt: stored.at(-1)!.createdAt });
    repo.db.close();
  }
  rmSync(folder, { recursive: true });
});
