import { expect, onTestFinished, test } from 'vitest';
import { startWebSite } from '../peers/webSite/server.ts';
import { startWithRealClis } from './fixture.ts';
import { jsonIn } from './modelServer.ts';

test.each(['sonnet', 'gpt-6-sol', 'flash'])('a bot on %s waits for a login, and reads as the person', async (model) => {
  const site = await startWebSite();
  onTestFinished(() => site.close());
  const { app, call, workspaceId } = await startWithRealClis(({ results }) => {
    const last = results.length > 0 && jsonIn(results.at(-1)!);
    if (!last) return { call: 'web_login_request', args: { site: site.origin, reason: 'To see when you meet' } };
    if (results.length === 1) return { call: 'web_login_wait', args: { requestId: last.requestId } };
    if (results.length === 2) {
      return { call: 'web_page_read', args: { accountId: last.request.accountId, url: site.origin } };
    }
    return { say: last.page.includes('The meeting is on Friday') ? 'On Friday.' : results.at(-1) };
  });
  const { bot } = await call('bots.create', { name: 'Ada', model });
  const { conversation } = await call('bots.createConversation', bot.id);
  await call('bots.send', conversation.id, 'When do we meet?');

  const requests = async () => (await call('webSessions.loginRequests')).requests;
  await expect.poll(requests).toMatchObject([{ status: 'pending' }]);
  const [{ id: requestId, accountId }] = await requests();
  await call('webSessions.openAccount', { accountId, workspaceId, requestId });
  const page = await app().pageAt(site.origin);
  await page.click('input[name=user]');
  await page.type('tester\tsecret\n');
  await expect.poll(() => site.got('/').length).toBeGreaterThan(1);
  await call('webSessions.confirmLogin', requestId);

  const answer = async () => (await call('bots.messages', { conversationId: conversation.id })).messages.at(-1);
  await expect.poll(answer).toMatchObject({ status: 'complete', text: 'On Friday.' });
});
