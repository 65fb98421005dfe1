/** From the QR code on the screen to a mission that is steered from the phone, and to the phone's revocation. */
import { randomBytes } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { ACCESS_KEY } from '../peers/accessKey.ts';
import { Relay } from '../peers/phone/relay.ts';
import { startVoiceServices } from '../peers/voiceServices/server.ts';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { pairPhone } from '../support/pairPhone.ts';
import { newShell, open } from '../support/shells.ts';
import { until } from '../support/window.ts';

test('a phone is paired, steers a mission, outlasts a restart, and is revoked', async () => {
  const relay = await new Relay().start();
  onTestFinished(() => relay.kill());
  const { folder, project, log, env: scripted } = prepareProject();
  const voice = await startVoiceServices();
  onTestFinished(() => voice.stop());
  const addresses = { EVU_REMOTE_API_URL: `${relay.url}/`, EVU_SERVICE_URL: voice.url };
  const env = { ...scripted, ...addresses };
  let app = await open({ folder, env: { ...env, EVU_ACCESS_KEY: ACCESS_KEY } });
  await openWorkspace(app, project);
  expect([existsSync(`${folder}/data/remote-link.bin`), relay.requests]).toEqual([false, []]);

  // The dialog goes with its page, and the pairing with it.
  await app.click('Sync your phone');
  await until('the pairing', () => relay.pairings.size === 1 && relay.hasDesktop);
  await app.reload();
  await until('its end', () => relay.pairings.size === 0 && !relay.hasDesktop);

  const phone = await pairPhone(app, 'Pixel');

  const missionId = await startMission(app, (id) => ({
    maestro: [
      [{ mcp: 'board_columns_set', args: { missionId: id, columns: ['Backlog', 'Done'] } }, { say: 'Planned.' }],
      [{ say: 'Teal it is.' }],
    ],
  }));
  const hears = (text: string) =>
    until(text, () => phone.heard('mission.message').some(({ message }) => message.text === text));
  await hears('Planned.');
  expect((await phone.call('mission.get', { missionId })).board.columns[0]).toMatchObject({ role: 'backlog' });

  const photo = Buffer.concat([Buffer.from('ffd8ff', 'hex'), randomBytes(300_000)]);
  const uploadId = await phone.upload('sketch.jpeg', 'image/jpeg', photo);
  const { attachmentId } = await phone.call('upload.commit', { missionId, uploadId });
  await phone.call('mission.send', { missionId, text: 'Make it teal', attachmentIds: [attachmentId] });
  await hears('Teal it is.');
  const [, file] = /Make it teal.*- (\S+sketch\.jpg)/.exec(readFileSync(log, 'utf8'))!;
  expect(readFileSync(file!).equals(photo)).toBe(true);

  voice.replies['/v1/voice/transcriptions'] = [{ body: { text: 'Round the corners' } }];
  const uploadedNote = await phone.upload('note.m4a', 'audio/aac', Buffer.from('\0\0\0 ftypM4A sound'));
  await phone.call('voice.send', { missionId, uploadId: uploadedNote });
  await until('the spoken words', () => readFileSync(log, 'utf8').includes('Round the corners'));

  await phone.call('mission.control', { missionId, action: 'pause' });
  await until('the push', () => phone.heard('snapshot.changed').at(-1)?.missions[0].status === 'paused');
  await app.click('Add a greeting page');
  await app.waitFor('/paused/i.test(document.body.innerText)');

  const paneId = await newShell(app);
  await expect(phone.call('pane.subscribe', { paneId })).rejects.toThrow('FORBIDDEN');
  await app.click('Settings');
  await app.click('Allow operating panes from the phone');
  await app.waitFor('evu.remote.status().then(({ allowPaneControl }) => allowPaneControl)');
  await phone.call('pane.subscribe', { paneId });
  await phone.call('pane.send', { paneId, text: 'echo $((6*7))!' });
  await until('the output', () => JSON.stringify(phone.heard('pane.output')).includes('42!'));

  const requests = relay.boxes.filter(({ from }) => from === phone.id);
  await app.stop('SIGKILL');
  await until('the end of its socket', () => !relay.hasDesktop);
  app = await open({ folder, env });
  await until('the link', () => relay.hasDesktop);
  const answered = phone.replies.length;
  for (const request of requests) relay.forge(request);
  await phone.call('snapshot');
  expect(phone.replies).toHaveLength(answered + 1);

  await app.click('Settings');
  await app.click('Revoke');
  await app.sees('Revoke Pixel?');
  await app.click('Revoke');
  await until('the revocation', () => phone.heard('remote.revoked').length && !relay.phones.size && !relay.hasDesktop);

  const kept = relay.seen.join();
  const secrets = ['Make it teal', photo.subarray(0, 300).toString('base64url'), phone.qr.qn];
  expect(secrets.filter((secret) => kept.includes(secret))).toEqual([]);
});
