/** A project, a scripted Claude Code, and missions in the running app. */
import { execSync } from 'node:child_process';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { fakeLogin, installFakeClis } from '../peers/fakeCli/install.ts';
import { isRunning } from './isRunning.ts';
import { prepareFolder, until, type App } from './window.ts';

/** The folders of a first start, with a clean project in it and Claude Code on the PATH. */
export const prepareProject = (name = 'shop') => {
  const folder = prepareFolder();
  const project = `${folder}/home/${name}`;
  installFakeClis(`${folder}/bin`, ['claude']);
  fakeLogin(`${folder}/home`, 'claude', 'in');
  mkdirSync(project);
  const author = 'git config user.name A && git config user.email a@b';
  execSync(`git init -q && ${author} && git commit -q --allow-empty -m one`, { cwd: project });
  const script = `${folder}/script.json`;
  const share = (kind: string, name: string, text: string) => {
    mkdirSync(`${script}.shared/${kind}`, { recursive: true });
    writeFileSync(`${script}.shared/${kind}/${name}`, text);
  };
  /** Lets the agents go on that wait for it. */
  const mark = (name: string) => share('marks', name, '');
  const isMarked = (name: string) => existsSync(`${script}.shared/marks/${name}`);
  /** "$name" stands for the value in what the agents do from now on. */
  const save = (name: string, value: unknown) => share('saved', name, JSON.stringify(value));
  const log = `${folder}/cli.log`;
  /** What went otherwise than the script says. */
  const failures = () => readFileSync(log, 'utf8').match(/.*"event":"failure".*/g);
  const env = { FAKE_CLI_SCRIPT: script, FAKE_CLI_LOG: log };
  return { folder, project, mark, isMarked, save, log, failures, env };
};

/** The app has to run with the environment of that project. */
export const startMission = async (
  app: App,
  script: (missionId: string) => object,
  { project = 'shop', squadId = 'app-factory' } = {},
) => {
  const path = JSON.stringify(`${app.folder}/home/${project}`);
  const { activeWorkspaceId: workspaceId } = await app.evaluate(`evu.workspace.open(${path})`);
  const request = { workspaceId, mode: 'squad', squadId, brief: 'Add a greeting page', maxUsd: 5 };
  const { id } = await app.evaluate(`evu.mission.create(${JSON.stringify(request)})`);
  rmSync(`${app.folder}/script.json.shared`, { recursive: true, force: true }); // the turns that an earlier one has had
  writeFileSync(`${app.folder}/script.json`, JSON.stringify(script(id)));
  await app.evaluate(`evu.mission.start('${id}')`);
  return id as string;
};

/** Opens a folder as a person does who has seen the introduction. */
export const openWorkspace = async (app: App, folder: string): Promise<string> => {
  const onboardingTour = {
    introSeen: true,
    status: 'skipped',
    checklistDismissed: true,
    maestroModelStepDone: true,
    missionsIntroSeen: true,
  };
  const settings = { telemetryConsent: 'denied', depsSetupDone: true, onboardingTour };
  await app.evaluate(`evu.settings.set(${JSON.stringify(settings)})`);
  await app.evaluate('evu.onboarding.complete()');
  const { activeWorkspaceId: id } = await app.evaluate(`evu.workspace.open(${JSON.stringify(folder)})`);
  await app.evaluate(`evu.workspace.skillReviewOffered('${id}')`);
  await app.reload();
  const name = path.basename(folder).replace(/\s+/g, ' ');
  await until('the workspace', async () => (await app.text()).replace(/\s+/g, ' ').includes(name));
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
