/** A person shows a task once, and a bot repeats it with other values. Pictures of the steps lie in dist/road. */
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { CUSTOMER_PAGES } from '../peers/webSite/customers.ts';
import { startWebSite } from '../peers/webSite/server.ts';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { openBots, reviewNote, saveNote, showNote } from '../support/teachNote.ts';
import { startApp } from '../support/window.ts';

const pictures = path.join(import.meta.dirname, '../../dist/road');
const WORDING = { name: 'Note for a customer', description: 'Finds a customer and saves a note.' };
const run = (params: object, expected: object): Step => ({
  mcp: 'bot_skill_run',
  args: { skillId: '$skill', params },
  expect: expected,
});
const SCRIPT = {
  claude: [[{ say: JSON.stringify(WORDING) }]],
  'bot:Ada': [
    [
      { mcp: 'bot_skill_list', args: {}, save: { skill: 'skills.0.skillId' } },
      run({ customer: 'Ana Costa' }, { ok: false }),
      run({ customer: 'Ana Costa', note: 'Wants an offer' }, { status: 'done' }),
      { say: 'It is noted.' },
    ],
  ],
};

test('a task that was shown for one customer is done for another, and nothing typed is kept', async () => {
  const site = await startWebSite();
  Object.assign(site.pages, CUSTOMER_PAGES);
  const { folder, project, log, failures, env } = prepareProject();
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify(SCRIPT));
  const start = () => startApp({ folder, env });
  let app = await start();
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') console.log(app.log, failures());
    await app.discard();
    site.close();
  });
  await openWorkspace(app, project);
  await showNote(app, site.origin);
  await app.pictures(path.join(pictures, 'teach-1-recording'));

  await reviewNote(app);
  await app.pictures(path.join(pictures, 'teach-2-review'));
  await saveNote(app, WORDING.name);
  await app.quit();
  const files = globSync(path.join(folder, 'home/.evu/skills/leave-a-note/*.{json,md}'));
  expect(files.length).toBeGreaterThanOrEqual(2);
  const kept = [log, ...files].map((file) => readFileSync(file, 'utf8'));
  expect(kept.join() + app.log).not.toMatch(/maria|phoned/i);

  app = await start();
  await openBots(app);
  await app.click('.bots-rail [title=Ada]');
  await app.click('Message to Ada');
  await app.type('Note that Ana wants an offer\n');
  await app.sees('It is noted.');
  expect(site.got('/found')).toHaveLength(2);
  expect(site.got('/customers/17/notes')).toHaveLength(1);
  expect(site.got('/customers/18/notes').map((form) => form.get('note'))).toEqual(['Wants an offer']);
  await app.quit();
});
