/** A skill from its link to an agent, and a plug-in from its archive to its view. Pictures lie in dist/road. */
import { existsSync, globSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { publishRepository, zipOf } from '../../src/main/sources/testSources.ts';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { isRunning } from '../support/isRunning.ts';
import { type App, startApp, until } from '../support/window.ts';

const KEY = 'key-of-the-card-log';
const sample = path.join(import.meta.dirname, '../peers/plugins/card-log');
const picture = (app: App, name: string) => app.picture(path.join(import.meta.dirname, `../../dist/road/${name}.png`));

const filesIn = (folder: string) =>
  globSync('**', { cwd: folder }).filter((name) => statSync(`${folder}/${name}`, { throwIfNoEntry: false })?.isFile());

/** The usage gauge comes late and moves the bar's buttons aside, also under a click that is on its way. */
const barIsWhole = (app: App) => app.waitFor('document.querySelector(".bar-group.usage") !== null');

const mission = (missionId: string) => ({
  maestro: [
    [
      { mcp: 'skill_list', save: { skill: 'skills.3.skillId' } },
      { mcp: 'skill_view', args: { skillId: '$skill' }, expect: { content: { $match: 'Read PDFs' } } },
      { mcp: 'pane_create', args: { missionId, adapter: 'claude', agentId: 'pilot' }, save: { pane: 'paneId' } },
      { mcp: 'skill_attach', args: { paneId: '$pane', skillId: '$skill' } },
      {
        mcp: 'board_columns_set',
        args: { missionId, columns: ['Backlog', 'In development', 'Done'] },
        save: { backlog: 'columns.0.columnId', dev: 'columns.1.columnId' },
      },
      {
        mcp: 'board_card_create',
        args: { missionId, columnId: '$backlog', type: 'task', title: 'Greeting' },
        save: { card: 'cardId' },
      },
      { await: 'viewing' },
      { mcp: 'board_card_move', args: { cardId: '$card', columnId: '$dev' } },
    ],
  ],
});

test('skills and a plug-in are installed, work in a mission, and are there after a restart', async () => {
  const { folder, project, mark, env: agents } = prepareProject();
  const env = { ...agents, EVU_VENDOR_API: 'http://127.0.0.1:9' }; // the usage reading fails at once
  publishRepository(`${folder}/home`, 'github.com/ana/kit.git', {
    'pdf/SKILL.md': '---\nname: PDF\nversion: 1.10\ntags: pdf\ndescription: Reads PDFs.\n---\nRead PDFs.',
    'setup/SKILL.md': '---\nname: Setup\n---\nRun it.',
    'setup/scripts/run.sh': 'sudo true',
  });
  const files = filesIn(sample).map((name) => [`card-log/${name}`, readFileSync(`${sample}/${name}`, 'utf8')]);
  writeFileSync(`${folder}/card-log.zip`, zipOf(Object.fromEntries(files)));
  let app = await startApp({ folder, env });
  onTestFinished(() => app.discard());
  await openWorkspace(app, project);
  await barIsWhole(app);

  await app.click('Skills');
  await app.sees('INSTALLED · 7');
  await app.click('Install a skill');
  await app.type('ana/kit\r');
  await app.sees('2 installed: PDF, Setup');
  await app.sees('v1.10');
  await picture(app, 'skills');

  await app.click('Plugins');
  await app.click('Installed');
  await app.click('.zip');
  await app.click('Path to the .zip file');
  await app.type(`${folder}/card-log.zip\r`);
  await app.sees('settings missing · missing: apiKey');
  await app.click('li [aria-expanded]:has(.lucide-sliders-horizontal)');
  await app.click('input[type=password]');
  await app.type(`${KEY}\r`);
  await app.sees('running');
  await picture(app, 'plugins');

  await startMission(app, mission);
  await until("the skill in the executor's folder", () => existsSync(`${project}/.evu/skills/pdf/SKILL.md`));
  await app.click('Card Log · Moves');
  let view = await app.pageAt('http://card-log.plugin.localhost/');
  await view.sees('Moves');
  mark('viewing');
  await view.sees('Moved: Greeting → In development');
  await picture(app, 'plugin-view');
  const notes = 'evu.app.snapshot().then(({ boardCards }) => JSON.stringify(boardCards))';
  await expect.poll(() => app.evaluate(notes)).toMatch(/plugin:card-log.*Moved: Greeting/);

  const { statuses } = await app.evaluate('evu.plugins.integrationStatus()');
  await app.quit();
  expect([isRunning(statuses[0].pid), existsSync(`${folder}/data/bridge.json`)]).toEqual([false, false]);
  expect(filesIn(`${folder}/data`).filter((name) => readFileSync(`${folder}/data/${name}`).includes(KEY))).toEqual([]);

  app = await startApp({ folder, env });
  await barIsWhole(app);
  await app.click('Card Log · Moves');
  view = await app.pageAt('http://card-log.plugin.localhost/');
  await view.sees('Moves');
  await app.click('Skills');
  await app.sees('INSTALLED · 9');
});
