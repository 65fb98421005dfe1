import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { isCodexOverloaded } from './codex.ts';
import { isGeminiOverloaded } from './gemini.ts';

/** As Codex 0.169 writes it for these answers of the service. */
test.each<[string, unknown, boolean]>([
  ['overloaded', 'server_overloaded', true],
  ['500', 'internal_server_error', true],
  ['502', { http_connection_failed: { http_status_code: 502 } }, true],
  ['a refused key', { http_connection_failed: { http_status_code: 401 } }, false],
  ['a limit', { response_too_many_failed_attempts: { http_status_code: 429 } }, false],
  ['a used-up plan', 'usage_limit_exceeded', false],
  ['nothing', undefined, false],
])('whether Codex has met an overloaded service: %s', async (_, info, expected) => {
  const home = mkdtempSync(join(tmpdir(), 'codex-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  vi.stubEnv('CODEX_HOME', home);
  const folder = join(home, 'sessions/2026/12/31');
  mkdirSync(folder, { recursive: true });
  const ends = ['server_overloaded', info].map((why) => ({
    type: 'event_msg',
    payload: { type: 'task_complete', ...(why !== undefined && { error: { codex_error_info: why } }) },
  }));
  writeFileSync(join(folder, 'rollout-2026-t1.jsonl'), ends.map((end) => `${JSON.stringify(end)}\n`).join(''));
  expect(await isCodexOverloaded(1, 't1')).toBe(expected);
});

test('Gemini CLI tells by its exit code whether the service was overloaded', () => {
  const codes = {
    503: 247,
    500: 244,
    'on Windows': 503,
    'a limit': 173,
    'a refused key': 144,
    forbidden: 147,
    other: 1,
  };
  const found = Object.entries(codes).filter(([, code]) => isGeminiOverloaded(code));
  expect(found.map(([name]) => name)).toEqual(['500', '503', 'on Windows']);
});
