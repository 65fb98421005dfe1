import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { geminiFailure, withoutFiles } from './gemini.ts';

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

test("a refusal by Google's service is told in its own words, with the code of a limit", () => {
  const quoted = (message: string, code: number) => JSON.stringify({ error: { message, code, status: 'X' } });
  const cases = {
    [`[API Error: ${quoted('API key not valid.', 400)}]`]: 'API key not valid. (400)',
    [`[API Error: ${quoted(quoted('Please retry in 32s.', 429), 429)}]`]: 'Please retry in 32s. (429)',
    '[API Error: fetch failed]': '[API Error: fetch failed]',
  };
  expect(Object.keys(cases).map(geminiFailure)).toEqual(Object.values(cases));
});
