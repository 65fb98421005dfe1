/** Makes, before the tests of the whole app, the browser's folder that they begin with: as a first start leaves it. */
import { cpSync, renameSync, rmSync, statSync } from 'node:fs';
import { browserProfile, startApp } from './window.ts';

const timeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs ?? 0;

export default async () => {
  if (timeOf(browserProfile) > timeOf('dist/main/main.js')) return;
  rmSync(browserProfile, { recursive: true, force: true });
  const app = await startApp();
  await app.quit();
  const copy = `${browserProfile}-${process.pid}`; // complete, or not there
  cpSync(`${app.folder}/data/browser`, copy, { recursive: true });
  renameSync(copy, browserProfile);
  await app.discard();
};
