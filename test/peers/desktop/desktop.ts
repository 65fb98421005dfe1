/** A screen and a bus of the test's own, with a real program on it. Needs `desktop` of systemPackages.ts. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { createInterface } from 'node:readline';
import { openDisplay } from '../../support/display.ts';
import { until } from '../../support/window.ts';

export const openDesktop = async (moreWindows: string[] = []) => {
  const display = await openDisplay();
  const home = mkdtempSync(path.join(tmpdir(), 'evu-desktop-'));
  const plain = { ...display.env, PATH: '/usr/bin:/bin', HOME: home, XDG_RUNTIME_DIR: home, LANG: 'C.UTF-8' };
  const bus = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'], {
    env: plain,
    detached: true, // a group, with the services that it starts
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const env = { ...display.env, DBUS_SESSION_BUS_ADDRESS: String((await once(bus.stdout, 'data'))[0]).trim() };
  const succeeds = (...args: string[]) => display.xdotool(...args).catch(() => '');
  await until('the window manager', () => succeeds('get_num_desktops'));

  const program = spawn('/usr/bin/python3', ['-I', path.join(import.meta.dirname, 'notes.py'), ...moreWindows], {
    env: { ...plain, ...env },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const got = { text: '', clicks: [] as string[], keys: [] as string[] };
  createInterface(program.stdout).on('line', (line) => {
    const { text, click, key } = JSON.parse(line);
    got.text = text ?? got.text;
    if (click) got.clicks.push(click);
    if (key) got.keys.push(key);
  });
  const notesId = (await until('the program', () => succeeds('search', '--onlyvisible', '--name', '^Notes$'))).trim();
  return {
    ...display,
    env,
    notesId,
    programPid: program.pid!,
    /** What has reached the program. */
    got,
    close: async () => {
      program.kill('SIGKILL'); // it may have been halted
      process.kill(-bus.pid!);
      display.close();
      await rm(home, { recursive: true, force: true, maxRetries: 5 });
    },
  };
};
