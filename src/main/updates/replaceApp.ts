/**
 * Puts a downloaded version in the place of the running one, without a question. All of it happens at once, since it
 * also has to work while the process ends. Only the AppImage has been tried; macOS and Windows have not.
 */
import { execFileSync, spawn } from 'node:child_process';
import { chmodSync, copyFileSync, mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import path from 'node:path';
import type { UpdateInstallMethod } from '@halvek/shared/domain/appUpdate';
import { relaunch } from '../../runtime/relaunch.ts';
import { macBundle } from './installMethod.ts';

export const replaceApp = (method: UpdateInstallMethod, file: string, restart: boolean): void => {
  if (method === 'appimage') replaceAppImage(file, restart);
  else if (method === 'mac') replaceMacBundle(file, restart);
  else if (method === 'nsis') runWindowsInstaller(file, restart);
  else throw new Error(`A version installed as "${method}" cannot replace itself.`);
};

const replaceAppImage = (file: string, restart: boolean) => {
  const target = process.env.APPIMAGE!;
  const next = `${target}.new`; // beside it, so that the last step is a rename
  try {
    copyFileSync(file, next);
    chmodSync(next, 0o755);
    renameSync(next, target);
  } catch (error) {
    rmSync(next, { force: true });
    throw error;
  }
  if (restart) relaunch(target, process.argv.slice(2));
};

const replaceMacBundle = (file: string, restart: boolean) => {
  const bundle = macBundle();
  const folder = mkdtempSync(path.join(path.dirname(bundle), '.halvek-evu-update-'));
  try {
    execFileSync('ditto', ['-x', '-k', file, path.join(folder, 'new')]);
    const name = readdirSync(path.join(folder, 'new')).find((entry) => entry.endsWith('.app'));
    if (!name) throw new Error('The downloaded archive holds no app.');
    const next = path.join(folder, 'new', name);
    execFileSync('codesign', ['--verify', '--deep', '--strict', next]);
    const old = path.join(folder, 'old.app');
    renameSync(bundle, old);
    try {
      renameSync(next, bundle);
    } catch (error) {
      renameSync(old, bundle); // or it would go with the folder
      throw error;
    }
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
  if (restart) relaunch();
};

/** The files of a running program cannot be replaced on Windows: first this process has to be gone. */
const runWindowsInstaller = (file: string, restart: boolean) => {
  const script =
    'Wait-Process -Id $env:EVU_OLD_PID -ErrorAction SilentlyContinue; ' +
    "Start-Process -Wait -FilePath $env:EVU_INSTALLER -ArgumentList '/S'" +
    (restart ? '; Start-Process -FilePath $env:EVU_EXECUTABLE -ArgumentList $env:EVU_ARGUMENTS' : '');
  const env = {
    ...process.env,
    EVU_OLD_PID: String(process.pid),
    EVU_INSTALLER: file,
    EVU_EXECUTABLE: process.execPath,
    EVU_ARGUMENTS: [...process.execArgv, ...process.argv.slice(1)].map((argument) => `"${argument}"`).join(' '),
  };
  const args = ['-NoProfile', '-NonInteractive', '-Command', script];
  spawn('powershell', args, { detached: true, stdio: 'ignore', windowsHide: true, env }).unref();
};
