import { execFile, execSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { promisify } from 'node:util';
import { expect, onTestFinished, test } from 'vitest';
import { PNG } from '../peers/fakeCli/dialects/dialect.ts';
import { fakeLogin, installFakeClis } from '../peers/fakeCli/install.ts';
import { prepareFolder, startApp, until } from '../support/window.ts';

test('a maestro has a picture drawn for a card', async () => {
  const folder = prepareFolder();
  const project = `${folder}/home/shop`;
  installFakeClis(`${folder}/bin`, ['claude']);
  installFakeClis(`${folder}/bin`, ['codex'], `${folder}/codex.json`); // both run without a terminal
  writeFileSync(`${folder}/codex.json`, JSON.stringify({ codex: [[{ image: 'ig_1.png' }, { say: 'DONE' }]] }));
  fakeLogin(`${folder}/home`, 'claude', 'in');
  fakeLogin(`${folder}/home`, 'codex', 'in');
  execSync(
    `git init -q ${project} && cd ${project} && git -c user.name=A -c user.email=a@b commit -q --allow-empty -m one`,
  );
  const env = { FAKE_CLI_SCRIPT: `${folder}/script.json` };
  const app = await startApp({ folder, env });
  onTestFinished(() => app.discard());
  const { activeWorkspaceId: workspaceId } = await app.evaluate(`evu.workspace.open('${project}')`);
  const request = { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Draw a logo', maxUsd: 5 };
  const { id: missionId } = await app.evaluate(`evu.mission.create(${JSON.stringify(request)})`);
  const maestro = [
    { mcp: 'board_columns_set', args: { missionId, columns: ['Backlog'] }, save: { backlog: 'columns.0.columnId' } },
    {
      mcp: 'board_card_create',
      args: { missionId, columnId: '$backlog', type: 'task', title: 'Logo' },
      save: { card: 'cardId' },
    },
    { mcp: 'generate_image', args: { prompt: 'a logo', cardId: '$card' }, expect: { width: 1, height: 1 } },
    { say: 'The logo is there.' },
  ];
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify({ maestro: [maestro] }));
  await app.evaluate(`evu.mission.start('${missionId}')`);
  const attachments = () => app.evaluate(`evu.app.snapshot().then(({ boardCards }) => boardCards[0]?.attachments)`);
  const attachment = await until('the picture', async () => (await attachments())?.[0]);
  expect(attachment).toMatchObject({ title: 'Generated image' });
  expect(readFileSync(attachment.path).equals(PNG)).toBe(true);
  await expect.poll(() => readdirSync(`${folder}/home/.codex/generated_images`)).toEqual([]);
});

test('a picture of the window can be taken without a person', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-'));
  const picture = path.join(folder, 'window.png');
  const args = ['src/main/shell/start.js', '--headless', `--user-data-dir=${folder}`];
  const env = { ...process.env, EVU_SCREENSHOT: picture };
  await promisify(execFile)(process.execPath, args, { env });
  expect(statSync(picture).size).toBeGreaterThan(9000); // an empty page has 6,000
});
