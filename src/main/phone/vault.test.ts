import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { Secrets } from '../../runtime/secrets.ts';
import { turnsEnded } from '../common/inTurn.ts';
import { aMission } from '../state/testing.ts';
import { RemoteLinkService } from './link.ts';
import { testLink, until, jumpingClock } from './testing.ts';

const paired = async () => {
  const desktop = await testLink({ missions: [aMission()] });
  await desktop.state.missions.startMission('m1');
  const phone = await desktop.pair();
  const { vaultFile: file, secrets } = desktop.options;
  return {
    desktop,
    phone,
    file,
    say: (text: string) => phone.call('mission.send', { missionId: 'm1', text }),
    said: () => desktop.chat.list('m1', 0, 100).flatMap(({ kind, text }) => (kind === 'message' ? text : [])),
    lastRequest: () => desktop.relay.boxes.findLast(({ from }) => from === phone.id)!,
    rewrite: (change: (record: any) => unknown) => {
      const record = JSON.parse(secrets!.open(readFileSync(file)));
      change(record);
      writeFileSync(file, secrets!.seal(JSON.stringify(record)));
    },
  };
};

test('after a crash the phone works without pairing, and its last command does not run again', async () => {
  const { desktop, file, say, said, lastRequest } = await paired();
  let atCommand = Buffer.alloc(0);
  desktop.chat.onMessage(() => (atCommand = readFileSync(file)));
  await say('First');
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(atCommand.toString('latin1')).not.toContain('secretKey');

  await desktop.restart(() => writeFileSync(file, atCommand));
  await desktop.online();
  desktop.relay.forge(lastRequest());
  await say('Second');
  expect(said()).toEqual(['First', 'Second']);
});

test('a command that cannot be noted on the disk is refused, and may come again', async () => {
  const { desktop, file, say, said, lastRequest } = await paired();
  await turnsEnded();
  rmSync(file);
  mkdirSync(file);
  await expect(say('Go')).rejects.toThrow('INTERNAL: Internal error.');
  expect(said()).toEqual([]);
  rmSync(file, { recursive: true });
  desktop.relay.forge(lastRequest());
  await expect.poll(said).toEqual(['Go']);
});

test('a locked keyring or a failed read is no first start', async () => {
  const { desktop, file, say } = await paired();
  await desktop.restart(async () => {
    const [bytes, requests] = [readFileSync(file), desktop.relay.requests.length];
    const open = (changes: object) =>
      RemoteLinkService.open({ ...desktop.options, ...changes }).catch(({ code }) => code);
    expect(await open({ secrets: null })).toBe('REMOTE_VAULT_LOCKED');
    expect(await open({ secrets: new Secrets(Buffer.alloc(0), true) })).toBe('REMOTE_VAULT_LOCKED');
    renameSync(file, `${file}.good`);
    mkdirSync(file);
    expect(await open({})).toBe('REMOTE_VAULT_LOCKED');
    rmSync(file, { recursive: true });
    renameSync(`${file}.good`, file);
    expect([readFileSync(file), desktop.relay.requests.length]).toEqual([bytes, requests]);
  });
  await desktop.online();
  await say('Still here');
});

test('with another key the phones are gone, but their file stays for the right one', async () => {
  const { desktop, file, say } = await paired();
  const { secrets } = desktop.options;
  const bytes = () => readFileSync(file);
  let phones = Buffer.alloc(0);
  await desktop.restart(() => {
    phones = bytes();
    desktop.options.secrets = new Secrets(Buffer.alloc(32), true);
  });
  expect([desktop.link.listDevices(), bytes()]).toEqual([[], phones]);
  await desktop.restart(() => (desktop.options.secrets = secrets));
  await desktop.online();
  await say('Still here');

  await desktop.restart(() => {
    phones = bytes();
    desktop.options.secrets = new Secrets(Buffer.alloc(32), true);
  });
  await desktop.pair();
  const folder = path.dirname(file);
  const kept = readdirSync(folder).filter((name) => name.includes('damaged'));
  expect(kept.map((name) => readFileSync(path.join(folder, name)))).toEqual([phones]);
});

test('a vault that holds no usable key gives a new identity', async () => {
  const { desktop, phone, rewrite } = await paired();
  await desktop.restart(() => rewrite((record) => (record.secretKey = 'AAAA')));
  expect([desktop.link.listDevices(), desktop.log.at(-1)]).toEqual([[], expect.stringContaining('fresh identity')]);
  expect((await desktop.pair()).fingerprint).not.toBe(phone.fingerprint);
});

test('when its replay state is lost, a phone waits five minutes', async () => {
  jumpingClock();
  const { desktop, say, said, rewrite } = await paired();
  await desktop.restart(() => rewrite((record) => delete record.devices[0].replay));
  expect(desktop.notices.at(-1)).toContain('replay protection was reset');
  await desktop.online();
  void say('Too early');
  await until(() => desktop.log.at(-1)!.endsWith('rejected: stale'));
  vi.setSystemTime(Date.now() + 300_001);
  await say('In time');
  expect(said()).toEqual(['In time']);
});
