/** A person shows a task once, and a bot repeats it with other values. Pictures of the steps lie in dist/road. */
import { globSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { CUSTOMER_PAGES } from '../peers/webSite/customers.ts';
import { startWebSite } from '../peers/webSite/server.ts';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { startApp, until } from '../support/window.ts';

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
  const { folder, project, env } = prepareProject();
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify(SCRIPT));
  const log = path.join(folder, 'cli.log');
  const start = () => startApp({ folder, env: { ...env, FAKE_CLI_LOG: log } });
  let app = await start();
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') console.log(app.log, readFileSync(log, 'utf8').match(/.*"failure".*/g));
    await app.discard();
    site.close();
  });
  const openBots = async () => {
    await app.waitFor(`document.querySelector('.bar-group.usage') !== null`); // it moves the bar's buttons
    await app.click('Bots');
  };
  await openWorkspace(app, project);
  await app.evaluate(`(async () => {
    const { bot } = await evu.bots.create({ name: 'Ada' });
    const { account } = await evu.webSessions.createAccount({ label: 'Shop', site: '${site.origin}' });
    await evu.webSessions.updateAccount(account.id, { status: 'active', actionsAllowed: true });
    await evu.webSessions.setGrant(bot.id, account.id, 'always');
  })()`);

  await openBots();
  await app.click('Teach');
  await app.sees('No skills yet');
  await app.click('Teach');
  await app.click('What are you teaching?');
  await app.type('Leave a note');
  await app.click('Start page (optional)');
  await app.type(`${site.origin}/customers\n`);
  const page = await app.pageAt(site.origin);
  const arrives = (title: string) =>
    until(title, () => page.evaluate(`document.readyState + document.title === 'complete${title}'`).catch(() => false));
  await arrives('Customers');
  await page.click('input[name=q]');
  await page.type('Maria Silva\n');
  await app.sees('3 steps');
  await arrives('Found');
  await page.click('Maria Silva');
  await arrives('Maria Silva');
  await page.click('textarea');
  await page.type('Phoned yesterday');
  await page.click('Save note');
  await app.sees('6 steps');
  await app.pictures(path.join(pictures, 'teach-1-recording'));

  await app.click('Stop and generate skill');
  await app.sees('Review your skill');
  await app.pictures(path.join(pictures, 'teach-2-review'));
  for (const step of [3, 6]) await app.click(`ol > li:nth-child(${step}) input[type=checkbox]`); // the two sends
  await app.click('Ada');
  await app.click('Save skill');
  await app.sees(`Skill “${WORDING.name}” saved`);
  await app.quit();
  const files = globSync(path.join(folder, 'home/.evu/skills/leave-a-note/*.{json,md}'));
  expect(files.length).toBeGreaterThanOrEqual(2);
  const kept = [log, ...files].map((file) => readFileSync(file, 'utf8'));
  expect(kept.join() + app.log).not.toMatch(/maria|phoned/i);

  app = await start();
  await openBots();
  await app.click('.bots-rail [title=Ada]');
  await app.click('Message to Ada');
  await app.type('Note that Ana wants an offer\n');
  await app.sees('It is noted.');
  expect(site.got('/found')).toHaveLength(2);
  expect(site.got('/customers/17/notes')).toHaveLength(1);
  expect(site.got('/customers/18/notes').map((form) => form.get('note'))).toEqual(['Wants an offer']);
  await app.quit();
}, 300_000);
