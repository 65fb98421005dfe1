import { expect, onTestFinished, test } from 'vitest';
import { startWebSite } from '../peers/webSite/server.ts';
import { startWithRealClis } from './fixture.ts';

test('Claude Code words a recording without a tool; when it fails, the template stands in', async () => {
  let hasCredit = false;
  const { app, call, model } = await startWithRealClis(() =>
    hasCredit ? { say: '```json\n{"name": "Open the club"}\n```' } : { status: 400, say: 'No credit left' },
  );
  const site = await startWebSite();
  onTestFinished(() => site.close());
  const { account } = await call('webSessions.createAccount', { label: 'Club', site: site.origin });
  const teach = async () => {
    const { id } = await call('bots.teachStart', { description: 'Look in', accountId: account.id });
    await app().waitFor(`evu.bots.teachRecording().then(({ steps }) => steps.length > 0)`);
    await call('bots.teachStop', id);
    return app().waitFor(`evu.bots.teachRecording().then(({ draft }) => draft)`, 100_000);
  };

  expect(await teach()).toMatchObject({ name: 'Look in', compiledBy: 'template' });
  hasCredit = true;
  expect(await teach()).toMatchObject({ name: 'Open the club', compiledBy: 'claude' });
  expect(model.requests.flatMap(({ prompts }) => prompts).join()).toContain('s1 navigate: Open');
  expect(model.requests.flatMap(({ tools }) => tools)).toEqual([]);
});
