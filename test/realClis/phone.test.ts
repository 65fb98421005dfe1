import { expect, onTestFinished, test } from 'vitest';
import { ACCESS_KEY } from '../peers/accessKey.ts';
import { Relay } from '../peers/phone/relay.ts';
import { pairPhone } from '../support/pairPhone.ts';
import { startWithRealClis } from './fixture.ts';

const step = 'Add a greeting page with a warm welcome.';

test.each(['claude', 'codex', 'gemini'])("a phone reads %s's answer in whole sentences", async (adapter) => {
  const relay = await new Relay().start();
  onTestFinished(() => relay.kill());
  const { call, app, showCockpit, workspaceId } = await startWithRealClis(
    () => ({ say: `Here is the plan:\n\n1. ${step}\n2. Translate it.\n\nShall I begin?` }),
    { env: { EVU_REMOTE_API_URL: relay.url, EVU_ACCESS_KEY: ACCESS_KEY } },
  );
  await showCockpit();
  await call('remote.setAllowPaneControl', true);
  const phone = await pairPhone(app(), 'Pixel');
  const { id: paneId } = await call('pane.create', { workspaceId, adapter });
  await phone.call('pane.subscribe', { paneId });
  await phone.call('pane.send', { paneId, text: 'Plan the shop, please' });

  const heard = () =>
    phone
      .heard('pane.output')
      .map(({ chunk }) => chunk)
      .join('');
  await expect.poll(heard).toContain(step);
  await expect.poll(heard).toContain('Shall I begin?');
  expect(heard().split(step)).toHaveLength(2); // told once
  expect((await phone.call('pane.scrollback', { paneId })).text).toContain(step);
});
