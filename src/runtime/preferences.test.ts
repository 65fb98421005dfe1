import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { withoutTranslation } from './preferences.ts';

test('translation is off in a new profile and in an old one, which keeps all else', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-preferences-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = path.join(folder, 'Default/Preferences');
  const read = () => JSON.parse(readFileSync(file, 'utf8')) as unknown;
  await withoutTranslation(folder);
  expect(read()).toEqual({ translate: { enabled: false } });

  writeFileSync(file, '{"translate":{"x":1},"profile":{"name":"Evu"}}');
  await withoutTranslation(folder);
  expect(read()).toEqual({ translate: { x: 1, enabled: false }, profile: { name: 'Evu' } });

  writeFileSync(file, '{"profile"');
  await expect(withoutTranslation(folder)).rejects.toThrow(SyntaxError);
  expect(readFileSync(file, 'utf8')).toBe('{"profile"');
});
