/** The agents draw by cursor moves. Whoever reads their panes elsewhere still gets sentences. */
import { expect, onTestFinished, test } from 'vitest';
import { ACCESS_KEY } from '../peers/accessKey.ts';
import { Relay } from '../peers/phone/relay.ts';
import { freePort } from '../support/companion.ts';
import { pairPhone } from '../support/pairPhone.ts';
import { startWithRealClis } from './fixture.ts';

const SENTENCE = 'The greeting page runs at http://localhost:5173/hello now.';

test.each(['claude', 'codex', 'gemini'])(
  "%s's answer reaches a phone, and the companion its server",
  async (adapter) => {
    const [relay, port] = await Promise.all([new Relay().start(), freePort()]);
    onTestFinished(() => relay.kill());
    const { call, app, showCockpit, workspaceId } = await startWithRealClis(
      () => ({ say: `Done:\n\n1. ${SENTENCE}\n2. Its texts are translated.\n\nShall I go on?` }),
      {
        env: {
          EVU_REMOTE_API_URL: relay.url,
          EVU_ACCESS_KEY: ACCESS_KEY,
          EVU_BRIDGE: '1',
          EVU_BRIDGE_PORT: `${port}`,
          EVU_BRIDGE_TOKEN: 'token',
        },
      },
    );
    await showCockpit();
    await call('remote.setAllowPaneControl', true);
    const phone = await pairPhone(app(), 'Pixel');
    const { id: paneId } = await call('pane.create', { workspaceId, adapter });
    await phone.call('pane.subscribe', { paneId });
    await phone.call('pane.send', { paneId, text: 'Show me the shop' });

    const heard = () =>
      phone
        .heard('pane.output')
        .map(({ chunk }) => chunk)
        .join('');
    await expect.poll(heard).toContain('Shall I go on?');
    await expect.poll(heard).toContain(SENTENCE); // Codex draws an answer's last line first, now and then
    expect(heard().split(SENTENCE)).toHaveLength(2); // told once
    expect((await phone.call('pane.scrollback', { paneId })).text).toContain(SENTENCE);

    const services = async () => {
      const response = await fetch(`http://127.0.0.1:${port}/api/preview/services?token=token`);
      return ((await response.json()) as any).data.services.map(({ url }: any) => url);
    };
    await expect.poll(services).toEqual(['http://localhost:5173/hello']);
  },
);
