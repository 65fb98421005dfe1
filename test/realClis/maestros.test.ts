import { expect, test } from 'vitest';
import { startWithRealClis } from './fixture.ts';

test.each(['claude-code', 'codex', 'gemini'])('%s can ask the user', async (maestro) => {
  const { call, model, workspaceId } = await startWithRealClis(({ results }) =>
    results.length ? { say: 'Asked.' } : { call: 'ask_user', args: { question: 'Which colour?' } },
  );
  await call('settings.set', { maestro });
  const { id } = await call('mission.create', { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Paint' });
  await call('mission.start', id);
  await expect.poll(() => model.requests[1]?.results[0]).toMatch(/"ok": ?true/);
});
