import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { shellPath } from './shellPath.ts';

const NAMES = [
  'Invoice $(touch x) #.pdf',
  "Ann's `touch x`; not \\'Bob's\\.pdf",
  'Übersicht {a,b} [1] * ? ~ !! & | < > "%PATH%" = ^.pdf',
];

test.skipIf(process.platform === 'win32')('a shell reads a path as it is, also behind an open quote', () => {
  const read = (line: string) => execFileSync('bash', ['-c', line]).toString();
  for (const name of NAMES) expect(read(`printf %s ${shellPath(`/a/${name}`)}`)).toBe(`/a/${name}`);
  expect(read(`printf %s 'it${shellPath("/'$(echo ran)")}`)).toBe(String.raw`it/\$(echo ran)`);
});

test('in PowerShell, four signs end a quote', () =>
  expect(shellPath("C:\\Ann’s 'a' $(x).pdf", 'win32')).toBe("'C:\\Ann’’s ''a'' $(x).pdf'"));
