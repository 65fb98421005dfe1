import { readdirSync } from 'node:fs';
import { expect } from 'vitest';
import { startedIn } from './agentsAtWork.ts';
import { type App, until } from './window.ts';

/**
 * The homes, sockets and settings that the app has made for agents, and its scratch; its TMPDIR is the folder's `tmp`.
 * The scratch folder itself stays, so that no other user takes its name.
 */
export const privateFolders = (folder: string) =>
  readdirSync(`${folder}/tmp`)
    .filter((name) => name.startsWith('evu-'))
    .flatMap((name) => (name === 'evu-scratch' ? readdirSync(`${folder}/tmp/${name}`) : name));

export const quitsClean = async (app: App) => {
  const asked = Date.now();
  await app.quit();
  expect(Date.now() - asked).toBeLessThan(6000); // 4 s, and what a busy machine adds
  await until('the end of all processes', () => startedIn(app.folder).length === 0, 5000);
  expect(privateFolders(app.folder)).toEqual([]);
};
