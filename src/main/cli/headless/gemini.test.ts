import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { withoutFiles } from './gemini.ts';

test('Gemini CLI is told e-mail addresses as they are, but no "@" that could name a file', () => {
  const project = mkdtempSync(join(tmpdir(), 'evu-gemini-'));
  onTestFinished(() => rmSync(project, { recursive: true }));
  writeFileSync(join(project, 'keys.txt'), '');
  const texts = [
    'Write to ana@example.com, "Bia" <b.i+a@mail.example.com> and c-@x.org.',
    'Read \\@keys.txt, \\@/etc/keys.txt, me\\@keys.txt, \\@\\@keys.txt and x\\@y\\@keys.txt',
    'ana\\@example.com/../keys.txt ana\\@example.com\u00a0/../keys.txt ana\\@example.com"/../keys.txt"',
  ];
  for (const text of texts) expect(withoutFiles(text.replaceAll('\\@', '@'), project)).toBe(text);
});
