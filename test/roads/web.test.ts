/** A bot gets into a site as the person, in the real window. Pictures of the steps lie in dist/road. */
import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { McpStep, Step } from '../peers/fakeCli/scenario.ts';
import { startWebSite } from '../peers/webSite/server.ts';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { startApp, until } from '../support/window.ts';

const pictures = path.join(import.meta.dirname, '../../dist/road');
const POST = 'Olá, João!\nAté sexta à noite.';

const web = (tool: string, args: object, more: Partial<McpStep> = {}): Step => ({
  mcp: `web_${tool}`,
  server: 'evu-web',
  args,
  ...more,
});
const act = (args: object, more: Partial<McpStep> = { save: { token: 'stateToken' } }) =>
  web('page_act', { accountId: '$account', stateToken: '$token', ...args }, more);

const scriptFor = (site: string): Step[][] => {
  const read = web(
    'page_read',
    { accountId: '$account', url: site },
    { expect: { page: { $match: 'meeting is on Friday' } } },
  );
  return [
    [
      web(
        'login_request',
        { site, label: 'Club', reason: 'To see when you meet' },
        { save: { request: 'requestId', account: 'accountId' } },
      ),
      web(
        'login_wait',
        { requestId: '$request' },
        { expect: { request: { status: 'confirmed' }, durability: 'durable' } },
      ),
      read,
      web('page_elements', { accountId: '$account' }, { save: { token: 'stateToken' } }),
      act({ action: 'click', index: 1 }, { expect: { ok: false, code: 'web/actions-not-allowed' } }),
      { say: 'You meet on Friday, but I may not post.' },
    ],
    [act({ action: 'type', index: 0, text: POST }), act({ action: 'click', index: 1 }), { say: 'It is posted.' }],
    [read, { say: 'It is still on Friday.' }],
  ];
};

test('a bot asks for a login, reads, posts once it may, and still reads after a kill', async () => {
  const site = await startWebSite();
  const { folder, project, failures, env } = prepareProject();
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify({ 'bot:Ada': scriptFor(site.origin) }));
  const start = () => startApp({ folder, env });
  let app = await start();
  onTestFinished(async ({ task }) => {
    if (task.result?.state === 'fail') console.log(failures(), app.log);
    await app.discard();
    site.close();
  });
  const openChat = async () => {
    if (!(await app.evaluate(`!!document.querySelector('.bots-rail')`))) await app.click('Bots');
    await app.click('.bots-rail [title=Ada]');
  };
  const write = async (text: string) => {
    await openChat();
    await app.click('Message to Ada');
    await app.type(`${text}\n`);
  };
  await openWorkspace(app, project);
  await app.evaluate(`evu.bots.create({ name: 'Ada' })`);

  await write('When do we meet?');
  await app.sees('Ada needs you to log in');
  await app.click('Open the browser');
  const page = await app.pageAt(site.origin);
  await page.click('input[name=user]');
  await page.type('tester\tsecret');
  await page.click('Remember me');
  await page.click('Sign in');
  await until('the page for members', () => site.got('/').length > 1);
  await app.click("I'm logged in");
  await app.sees('You meet on Friday, but I may not post.');
  await app.pictures(path.join(pictures, 'web-1-signed-in'));

  await app.reload();
  await app.click('Web accounts');
  await app.click('Let bots act here');
  await app.waitFor(
    `document.querySelector('[aria-label="Let bots act here"]').getAttribute('aria-checked') === 'true'`,
  );
  await write('Say hello there.');
  await app.sees('It is posted.');
  expect(site.got('/posted').map((form) => form.get('text'))).toEqual([POST.replace('\n', '\r\n')]);
  expect(app.log).not.toMatch(/secret|João|error|exception|failed|could not/i);

  await app.stop('SIGKILL');
  app = await start();
  await write('And now?');
  await app.sees('It is still on Friday.');
  await app.quit();
});
