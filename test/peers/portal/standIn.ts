/** `standIn.py` on a bus of its own, for as long as the test runs. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { expect, onTestFinished } from 'vitest';

type PersonDoes = { share: number } | { picture: string } | { cancel: true };

export const startStandInPortal = async () => {
  const bus = spawn('dbus-daemon', [`--config-file=${join(import.meta.dirname, 'bus.conf')}`, '--print-address']);
  onTestFinished(() => void bus.kill());
  const [address] = (await once(createInterface(bus.stdout), 'line')) as [string];
  const env = { PATH: process.env.PATH, DBUS_SESSION_BUS_ADDRESS: address };

  const portal = spawn('/usr/bin/python3', ['-I', join(import.meta.dirname, 'standIn.py')], { env });
  onTestFinished(() => void portal.kill());
  const log: { method: string; args: unknown[] }[] = [];
  createInterface(portal.stdout).on('line', (line) => log.push(JSON.parse(line)));
  /** The arguments of each call of a method so far; "dialog" for the dialogs that were shown. */
  const calls = (method: string) => log.filter((it) => it.method === method).map((it) => it.args);
  await expect.poll(() => calls('ready')).toHaveLength(1);

  let answered = 0;
  return {
    env,
    calls,
    /** Mouse and keyboard events, each with its values. */
    input: () =>
      log.filter((it) => it.method.startsWith('Notify')).map((it) => [it.method, ...it.args.slice(2)].join(' ')),
    /** Waits for the next dialog. `share` grants those devices: 3 is keyboard and pointer. */
    answer: async (does: PersonDoes) => {
      await expect.poll(() => calls('dialog').length).toBeGreaterThan(answered++);
      portal.stdin.write(`${JSON.stringify(does)}\n`);
    },
    endSession: () => void portal.stdin.write('{"endSession": true}\n'),
  };
};
