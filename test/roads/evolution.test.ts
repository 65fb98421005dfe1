/** From an agent's failures to a better version of it, and back, in the real window. Pictures lie in dist/road. */
import { readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { startApp, until } from '../support/window.ts';
import { fiveCards, HOSTILE, prompting, proposing } from './evolutionScenario.ts';

const CURE = 'Open each page before you report.';

test('a promoted version is told to the next pane, and after a rollback no longer', async () => {
  const { folder, project, log, env } = prepareProject();
  const app = await startApp({ folder, env });
  const look = (name: string) => app.picture(path.join(import.meta.dirname, `../../dist/road/evolution-${name}.png`));
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') await look('failed');
    await app.discard();
  });
  /** The whole prompt with these words of the maestro. */
  const promptOf = async (words: string) => {
    const find = () => {
      const entries = readFileSync(log, 'utf8')
        .split('\n')
        .slice(0, -1)
        .map((line) => JSON.parse(line));
      expect(entries.filter(({ event }) => event === 'failure')).toEqual([]);
      return entries.find(({ event, text }) => event === 'prompt' && text.includes(words))?.text as string;
    };
    return (await until(`the prompt "${words}"`, find)).replaceAll('\r', '\n');
  };
  const run = async (script: (missionId: string) => object) => {
    const id = await startMission(app, script);
    return () => app.evaluate(`evu.mission.abort('${id}')`);
  };
  await openWorkspace(app, project);

  // Five cards
  const analyst = { proposal: proposing(`${CURE} ${HOSTILE}`), cure: CURE };
  let end = await run((id) => ({ ...fiveCards(id), analyst }));
  expect(await promptOf('Build the pages.')).toBe('Build the pages.');
  await app.click('Agent Evolution');
  await app.click('tbody tr');
  await app.sees('59 / 100');
  await app.click('Timeline');
  await app.sees('Evolution opportunity on v1.0: The agent reported the task as failed (3 of 5 runs).');

  // The analysis
  await app.click('Request analysis');
  await app.sees('v1.1 is waiting for your approval.', 120_000);
  await app.waitFor(`document.querySelector('.workspacebar [aria-label*="1 awaiting"]') !== null`);
  await look('1-timeline');
  await app.click('Review');
  await app.click('aside .btn-outline:first-child');
  await app.sees('3 runs · 3 failures');
  await app.click('Failure 0/3 3/3');
  await app.sees('Page 1 <img src=');
  await app.sees(`${CURE} <img src=`);
  expect(await app.evaluate(`document.querySelector('main img')`)).toBeNull();
  await look('2-detail');
  await app.click('Approve');
  await app.click('Promote');
  await app.sees('Measuring impact — 0 of 5 runs');
  await end();

  // The next mission
  end = await run(() => prompting('Build the footer.', 'Build the header.'));
  expect(await promptOf('Build the header.')).toBe('Build the header.');
  const told = await promptOf('Build the footer.');
  expect(told).toMatch(/^\[AGENT PROFILE — Piloto v1\.1,/);
  expect(told).toContain(`Instructions:\n- ${CURE}`);
  await end();

  // The rollback
  await app.click('Piloto · Lineage');
  await app.click('Lineage');
  await app.click('Roll back…');
  await app.sees('This reverts 1 change:');
  await app.type('It takes too long.');
  await app.click('.dialog .btn-danger');
  await app.waitFor(`document.querySelector('svg[role=group] [marker-end]') !== null`);
  await look('3-rolled-back');
  await run(() => prompting('Build the menu.'));
  const afterwards = await promptOf('Build the menu.');
  expect(afterwards).toMatch(/^\[AGENT PROFILE — Piloto v1\.0,[^]*\[rolled_back\] It takes too long\./);
  expect(afterwards).not.toContain('Instructions:');

  const memory = readFileSync(path.join(project, '.evu/memory/PROJECT.md'), 'utf8');
  expect(memory.match(/\[evolution\]/g)).toHaveLength(2);
  expect(memory).toMatch(
    /# Decisions[^]*Piloto v1\.1 promoted over v1\.0[^]*# Pitfalls[^]*v1\.1 rolled back to v1\.0: It takes/,
  );
});
