import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { isBuildInUse } from './buildInUse.ts';

test('a build is in use until the last app that runs from it has ended, however it ends', async () => {
  const root = mkdtempSync(path.join(tmpdir(), 'evu-build-'));
  onTestFinished(() => rmSync(root, { recursive: true }));
  expect(isBuildInUse(root)).toBe(false);

  const module = JSON.stringify(path.join(import.meta.dirname, 'buildInUse.ts'));
  const script = `import(${module}).then(({ keepBuild }) => {
    keepBuild(${JSON.stringify(root)});
    console.log('runs');
    setInterval(() => {}, 1000);
  })`;
  const apps = [1, 2].map(() => spawn(process.execPath, ['-e', script]));
  await Promise.all(apps.map(({ stdout }) => once(stdout, 'data')));
  for (const app of apps) {
    expect(isBuildInUse(root)).toBe(true);
    app.kill('SIGKILL');
    await once(app, 'exit');
  }
  expect(isBuildInUse(root)).toBe(false);
});
