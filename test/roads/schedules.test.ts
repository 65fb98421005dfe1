/** A schedule runs by hand and then by itself, with its notes and its board. Pictures lie in dist/road. */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { expect, onTestFinished, test } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { startApp } from '../support/window.ts';

const pictures = path.join(import.meta.dirname, '../../dist/road');
const NOTE = 'Mornings <b>work</b> best';
const [ANA, BO] = ['https://people.example/ana', 'https://people.example/bo'];

const RUNS: Step[][] = [
  [
    { mcp: 'journey_playbook_set', args: { stages: [{ name: 'Visit' }, { name: 'Invite' }] } },
    { mcp: 'journey_track', args: { key: ANA, label: 'Ana Souza' } },
    { mcp: 'journey_track', args: { key: BO, label: 'Bo Lind' } },
    { say: `Met two people.<harness_update>{"add":[{"kind":"insight","text":"${NOTE}"}]}</harness_update>` },
  ],
  [
    { mcp: 'journey_advance', args: { key: ANA, toStage: 'invite' } },
    {
      mcp: 'journey_advance',
      args: { key: 'http://www.people.example/bo?utm_source=x', toStage: 'invite' },
      expect: { ok: false, code: 'journey/frozen' },
    },
    { say: 'Invited Ana.' },
  ],
];

test('a schedule learns and keeps a board, runs once after a long pause, and leaves alone who opted out', async () => {
  const { folder, project, log, env } = prepareProject();
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify({ 'bot:Scout': RUNS }));
  const start = () => startApp({ folder, env });
  let app = await start();
  onTestFinished(async ({ task }) => {
    if (!app.ended && task.result?.state === 'fail') await app.picture(path.join(pictures, 'schedules-failed.png'));
    await app.discard();
  });
  const look = (name: string) => app.pictures(path.join(pictures, `schedules-${name}`));
  const prompts = (): string[] =>
    readFileSync(log, 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line))
      .flatMap(({ event, text }) => (event === 'prompt' ? text : []));
  const openSchedules = async () => {
    await app.click('Bots');
    await app.click('.bots-rail [title=Scout]');
    await app.click('Schedules');
  };
  const ranWell = (runs: string) =>
    app.waitFor(`/OK\\s+RUNS\\s+${runs}/i.test(document.querySelector('.metas')?.innerText)`);
  await openWorkspace(app, project);
  await app.evaluate(`evu.bots.create({ name: 'Scout' })`);

  await openSchedules();
  await app.click('New schedule');
  await app.click('Morning summary');
  await app.type('Leads');
  await app.click('What should the bot do every time this runs?');
  await app.type('Find new leads');
  await app.click('Create schedule');
  await app.click('Run now');
  await ranWell('1 run');
  await look('1-list');
  expect(prompts()[0]).toMatch(/^(?=.*Find new leads)(?=.*No notes yet)(?=.*can keep a BOARD)/s);

  await app.click('Intelligence');
  await app.click('.mind-leaf');
  await app.sees(NOTE);
  await look('2-notes');
  await app.click('Back to schedules');
  await app.sees('Met two people.'); // it comes last, and moves the buttons down
  await app.click('Journey');
  await app.sees('Bo Lind'); // before that, the button that moves him has the nearest name
  await app.click('Bo Lind');
  await app.click('.journey-detail .btn-outline');
  await app.waitFor(`document.querySelector('.lane[aria-label="Opted out"]').textContent.includes('Bo Lind')`);
  await app.sees('Status: Active → Opted out');
  await look('3-board');
  await app.quit();

  const db = new DatabaseSync(path.join(folder, 'data/evu.db'));
  db.prepare(`UPDATE bot_schedules SET data = json_set(data, '$.nextRunAt', ?)`).run(BigInt(Date.now() - 10_800_000));
  db.close();
  app = await start();
  await openSchedules();
  await ranWell('2 runs');
  await app.sees('in 1 hour');
  await app.sees('Invited Ana.');
  expect(prompts()).toHaveLength(2);
  expect(prompts()[1]).toMatch(/^(?=.*Mornings)(?=.*Ana Souza)(?!.*Met two people)/s);
  await app.click('Journey');
  await app.waitFor(`document.querySelector('.lane[aria-label="Invite"]')?.textContent.includes('Ana Souza')`);
  expect(app.log).not.toMatch(/\[(?:bots|headless|schedule)/);
});
