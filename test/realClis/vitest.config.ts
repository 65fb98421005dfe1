import path from 'node:path';
import { defineConfig } from 'vitest/config';

export default defineConfig({
  root: path.join(import.meta.dirname, '../..'),
  test: {
    include: ['test/realClis/*.test.ts'],
    globalSetup: ['scripts/prepare.ts', 'test/realClis/setup.ts'],
    maxWorkers: '40%', // each app with its CLI takes more than two cores
    // These only end a test that has failed. On a busy machine, Gemini CLI alone needs 10 s to start.
    expect: { poll: { timeout: 90_000, interval: 100 } },
    testTimeout: 300_000,
    hookTimeout: 60_000,
  },
});
