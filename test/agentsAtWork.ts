/** A project, a scripted Claude Code, and missions in the running app. */
import { execSync } from 'node:child_process';
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { fakeLogin, installFakeClis } from './fakeCli/install.ts';
import { isRunning } from './isRunning.ts';
import { prepareFolder, type App } from './window.ts';

/** The folders of a first start, with a clean project in it and Claude Code on the PATH. */
export const prepareProject = () => {
  const folder = prepareFolder();
  const project = `${folder}/home/shop`;
  installFakeClis(`${folder}/bin`, ['claude']);
  fakeLogin(`${folder}/home`, 'claude', 'in');
  execSync(
    `git init -q ${project} && cd ${project} && git -c user.name=A -c user.email=a@b commit -q --allow-empty -m one`,
  );
  return { folder, project, env: { FAKE_CLI_SCRIPT: `${folder}/script.json` } };
};

/** The app has to run with the environment of that project. */
export const startMission = async (app: App, script: (missionId: string) => object): Promise<string> => {
  const { activeWorkspaceId: workspaceId } = await app.evaluate(`evu.workspace.open('${app.folder}/home/shop')`);
  const request = { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Add a greeting page', maxUsd: 5 };
  const { id } = await app.evaluate(`evu.mission.create(${JSON.stringify(request)})`);
  rmSync(`${app.folder}/script.json.shared`, { recursive: true, force: true }); // the turns that an earlier one has had
  writeFileSync(`${app.folder}/script.json`, JSON.stringify(script(id)));
  await app.evaluate(`evu.mission.start('${id}')`);
  return id;
};

/** Every process that the app of this folder has started, and those that outlived it. */
export const startedIn = (folder: string): { pid: number; command: string }[] =>
  readdirSync('/proc')
    .map(Number)
    .flatMap((pid) => {
      try {
        if (!pid || !readFileSync(`/proc/${pid}/environ`, 'utf8').includes(`HOME=${folder}/home`)) return [];
        const command = readFileSync(`/proc/${pid}/cmdline`, 'utf8').replaceAll('\0', ' ');
        return isRunning(pid) ? [{ pid, command }] : [];
      } catch {
        return []; // it has ended meanwhile, or is another user's
      }
    });
