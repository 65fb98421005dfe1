/** Two bots are built in the real window, and one asks the other. Pictures of the steps lie in dist/road. */
import { readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { answers, asksPeer } from '../bots/team.ts';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { startApp } from '../support/window.ts';

const pictures = path.join(import.meta.dirname, '../../dist/road');

const SCRIPT: Record<string, Step[][]> = {
  'bot:Atlas': [
    [
      { say: 'I will ask somebody who knows.' },
      ...asksPeer('trains'),
      { say: 'Take the **07:10** from Santa Apolónia.' },
      { usage: [1200, 80] },
    ],
    [{ say: 'The last one back leaves at 20:32.' }],
  ],
  'bot:Rail': [
    [
      { mcp: 'bot_task_progress', args: { taskId: '$task', line: 'Reading the timetable' } },
      { await: 'seen' },
      answers('The first train leaves at 07:10.'),
      { usage: [900, 40] },
    ],
  ],
};

test('a bot asks another with the approval of the person, and all is there after a restart', async () => {
  const { folder, project, mark, log, env } = prepareProject();
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify(SCRIPT));
  const start = () => startApp({ folder, env });
  let app = await start();
  onTestFinished(async ({ task }) => {
    if (!app.ended && task.result?.state === 'fail') await app.picture(path.join(pictures, 'bots-failed.png'));
    await app.discard();
  });
  const look = (name: string) => app.pictures(path.join(pictures, `bots-${name}`));
  const describe = async (name: string, specialty: string) => {
    await app.click('e.g. Flight Finder');
    await app.type(name);
    await app.click('Finds flights, fares and schedules');
    await app.type(specialty);
  };
  const write = async (text: string) => {
    await app.click('Message to Atlas');
    await app.type(`${text}\n`);
  };
  await openWorkspace(app, project);

  await app.click('Bots');
  await app.click('Create your first bot');
  await describe('Rail', 'Finds trains');
  await app.click('Save and chat');
  await app.sees('Say hello to Rail');
  await app.click('New bot');
  await describe('Atlas', 'Plans journeys');
  await app.click('Can ask other bots for help');
  await look('1-builder');
  await app.click('Save and chat');
  await app.sees('Say hello to Atlas');

  await write('How do I get to Porto?');
  await app.sees('Needs your OK');
  await look('2-approval');
  await app.waitFor(`!!document.querySelector('.bots-rail [title=Atlas] [data-status=waiting_for_input]')`);
  await app.click('Allow once');
  await app.waitFor(`document.activeElement.ariaLabel === 'Message to Atlas'`);
  await app.sees('Reading the timetable');
  await look('3-working');
  mark('seen');
  await app.sees('Take the 07:10 from Santa Apolónia.');
  await app.sees('Atlas asked Rail');
  await app.click('Show behind the scenes');
  await app.sees('1 hop');
  await look('4-answer');
  await app.click('.bots-rail [title=Rail]');
  await app.sees('Asked by Atlas');
  expect(await app.text()).not.toContain('1 bot matches'); // that was the search of Atlas
  await look('5-specialist');
  expect(app.log).not.toMatch(/\[(?:bots|headless)\]/);

  await app.click('.bots-rail [title=Atlas]');
  await app.type('And');
  await app.quit();
  app = await start();
  await app.click('Bots');
  await app.click('.bots-rail [title=Atlas]');
  await app.type(' back?\n');
  await app.sees('The last one back leaves at 20:32.');
  await app.click('Show delegation');
  await app.sees('The first train leaves at 07:10.');
  expect(readFileSync(log, 'utf8')).toMatch(/Santa Apolónia\.\\n\[\/conversation so far\]\\n\\nAnd back\?/);
});
