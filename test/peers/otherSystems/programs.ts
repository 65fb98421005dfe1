/** Programs of macOS and Windows, on a PATH of the test's own. Each plays the `scene`, and notes what it gets. */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

const PROGRAMS = { osascript: 'osascript.js', screencapture: 'recorder.js', 'powershell.exe': 'recorder.js' };

export const standInPrograms = (scene: object = {}) => {
  const folder = mkdtempSync(join(tmpdir(), 'programs-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  for (const [name, file] of Object.entries(PROGRAMS)) {
    const script = `#!/bin/sh\nexec "${process.execPath}" "${join(import.meta.dirname, file)}" "$@"\n`;
    writeFileSync(join(folder, name), script, { mode: 0o755 });
  }
  const log = join(folder, 'log');
  writeFileSync(log, '');
  return {
    folder,
    env: { PATH: folder, SCENE: JSON.stringify(scene), LOG: log },
    events: () =>
      readFileSync(log, 'utf8')
        .split('\n')
        .filter(Boolean)
        .map((line) => JSON.parse(line)),
  };
};
