import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { withCopies } from './geminiFiles.ts';

test('of all files that the app keeps, an agent gets those that it is told of', () => {
  const folder = mkdtempSync(join(tmpdir(), 'given-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [store, own] = [join(folder, 'attachments'), join(folder, 'own')];
  mkdirSync(join(store, 'm1'), { recursive: true });
  for (const name of ['a plan', 'a plan (2).md', 'secret.txt']) writeFileSync(join(store, 'm1', name), name);
  symlinkSync(folder, join(store, 'm1/link'));
  writeFileSync(join(folder, 'login.json'), 'key');
  const login = `${store}/m1/link/login.json`;
  expect(withCopies(login, [store], own)).toBe(login);
  const told = withCopies(`- ${store}/m1/a plan (2).md (text/markdown, 1 KB)`, [store, join(folder, 'none')], own);
  expect(told).toBe(`- ${own}/m1/a plan (2).md (text/markdown, 1 KB)`);
  expect(readdirSync(join(own, 'm1'))).toEqual(['a plan (2).md']);
  expect(readFileSync(join(own, 'm1/a plan (2).md'), 'utf8')).toBe('a plan (2).md');
  expect(withCopies('Add a page', [store], own)).toBe('Add a page');
});
