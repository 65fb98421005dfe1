import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { startStandInPortal } from '../../../../test/peers/portal/standIn.ts';
import { lacks } from '../../../../test/support/systemPackages.ts';
import { DesktopControlService } from '../service.ts';
import { WaylandDesktopDriver } from './driver.ts';
import { WaylandPortal } from './portal.ts';
import { fileTokenStore } from './tokenStore.ts';
import { HelperTransport, startHelper } from './transport.ts';

const setUp = async (options: ConstructorParameters<typeof WaylandPortal>[2] = {}) => {
  const desktop = await startStandInPortal();
  const folder = mkdtempSync(join(tmpdir(), 'portal-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const tokenFile = join(folder, 'desktop-portal.json');
  const helpers: ChildProcess[] = [];
  const open = async () => {
    const transport = new HelperTransport(() => {
      const helper = startHelper(desktop.env);
      helpers.push(helper);
      return helper;
    }, 60_000);
    const portal = new WaylandPortal(transport, fileTokenStore(tokenFile), options);
    onTestFinished(() => portal.close());
    expect(await portal.available()).toMatchObject({ ok: true, screenshot: true });
    return portal;
  };
  return { desktop, folder, tokenFile, helpers, open, portal: await open() };
};
const failure = (work: Promise<unknown>) => work.then(() => expect.unreachable()).catch((error: unknown) => error);

describe.skipIf(lacks('portal'))('the real helper against a stand-in portal', () => {
  test('two actions share one dialog, and after a restart the token spares it', async () => {
    const { desktop, portal, tokenFile, open } = await setUp();
    await Promise.all([portal.moveMouse(1, 2), portal.ready(), desktop.answer({ share: 3 })]);
    expect(statSync(tokenFile).mode & 0o777).toBe(0o600);
    portal.close();

    await (await open()).moveMouse(3, 4);
    await expect.poll(desktop.input).toHaveLength(2);
    expect(desktop.calls('dialog')).toHaveLength(1);
    expect(desktop.calls('SelectDevices')[1]![1]).toMatchObject({
      types: 3,
      persist_mode: 2,
      restore_token: 'token-1',
    });
    expect(JSON.parse(readFileSync(tokenFile, 'utf8'))).toEqual({ restoreToken: 'token-2' });
  });

  test('input arrives as the events of its monitor and keys, and bad input as none', async () => {
    const { desktop, portal } = await setUp();
    await expect(portal.press(' + ')).rejects.toMatchObject({ code: 'BAD_KEY' }); // before any dialog
    await Promise.all([portal.ready(), desktop.answer({ share: 3 })]);
    await expect(portal.click(3200, 5, 'left')).rejects.toThrow(
      '(1920x1080+0+0, 1280x1024+1920+0). Nothing was moved.',
    );
    await expect(portal.press('ctrl+NoSuchKey')).rejects.toThrow('unknown key "NoSuchKey"');

    await portal.click(2000, 30, 'right', true);
    await portal.scroll(3.9, 80);
    await portal.press('Ctrl+/');
    await portal.type('Ç\r\n');
    const keys = (...events: string[]) => events.map((event) => `NotifyKeyboardKeysym ${event}`);
    await expect.poll(desktop.input).toEqual([
      ...[1, 0, 1, 0].flatMap((state) => ['NotifyPointerMotionAbsolute 42 80 30', `NotifyPointerButton 273 ${state}`]),
      'NotifyPointerAxisDiscrete 0 50',
      'NotifyPointerAxisDiscrete 1 3',
      ...keys('65505 1', '65505 0'), // wakes the keyboard
      ...keys('65507 1', '47 1', '47 0', '65507 0'),
      ...keys('199 1', '199 0', '65293 1', '65293 0'),
    ]);
  });

  test('an action that gave up on the dialog is never done, and the late answer serves the next', async () => {
    const { desktop, portal } = await setUp({ startTimeoutMs: 1 });
    await expect(portal.click(1, 1, 'left')).rejects.toMatchObject({ code: 'DESKTOP_PERMISSION_PENDING' });
    await desktop.answer({ share: 3 });
    await expect.poll(() => portal.sharedScreens()).toHaveLength(2);
    await portal.moveMouse(7, 8);
    await expect.poll(desktop.input).toEqual(['NotifyPointerMotionAbsolute 41 7 8']);
  });

  test.each([
    [{ cancel: true } as const, 'The user declined'],
    [{ share: 1 }, '"Allow Remote Interaction" was left off'],
  ])('after %o nothing is asked for two minutes', async (does, message) => {
    let time = 0;
    const { desktop, portal, tokenFile } = await setUp({ now: () => time });
    const [error] = await Promise.all([failure(portal.type('a')), desktop.answer(does)]);
    expect(error).toMatchObject({ code: 'DESKTOP_PERMISSION', message: expect.stringContaining(message) });
    expect(readFileSync(tokenFile, 'utf8')).toBe('{"restoreToken":null}');
    time = 119_999;
    await expect(portal.type('a')).rejects.toThrow('The user declined');
    time = 120_000;
    await Promise.all([portal.ready(), desktop.answer({ share: 3 })]);
    expect(desktop.calls('dialog')).toHaveLength(2);
    expect(desktop.input()).toEqual([]);
  });

  test('a killed helper and an ended session are started again, and the helper ends with its input', async () => {
    const { desktop, portal, helpers } = await setUp();
    const first = failure(portal.ready());
    await expect.poll(() => desktop.calls('dialog')).toHaveLength(1);
    helpers[0]!.kill('SIGKILL');
    expect(await first).toMatchObject({ message: 'The Remote Desktop portal failed: the portal helper exited.' });

    const second = portal.ready();
    await expect.poll(() => desktop.calls('dialog')).toHaveLength(2);
    await Promise.all([second, desktop.answer({ share: 3 })]);
    desktop.endSession();
    await expect.poll(() => portal.sharedScreens()).toBeNull();
    await portal.moveMouse(1, 1);
    await expect.poll(() => desktop.calls('Start')).toHaveLength(3);

    portal.close();
    expect(await once(helpers[1]!, 'exit')).toEqual([0, null]);
  });

  test('the driver goes through the portal, and a refusal is not hidden behind a program of the system', async () => {
    const { desktop, portal, folder } = await setUp();
    vi.stubEnv('TMPDIR', folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    const driver = new WaylandDesktopDriver({ WAYLAND_DISPLAY: 'wayland-0', PATH: folder }, portal, async () => []);
    const service = new DesktopControlService(driver);
    expect(await service.status()).toMatchObject({ input: { tool: 'xdg-desktop-portal (RemoteDesktop)' } });
    const [shot] = await Promise.all([service.screenshot(), desktop.answer({ cancel: true })]);
    expect(shot).toMatchObject({ ok: false, code: 'DESKTOP_PERMISSION' });
  });

  test('two screenshots share one request, and its file does not stay among the pictures', async () => {
    const { desktop, portal, folder } = await setUp();
    const [picture, a, b] = ['my picture', 'a', 'b'].map((name) => join(folder, name)) as [string, string, string];
    writeFileSync(picture, 'pixels');
    await Promise.all([portal.screenshot(a), portal.screenshot(b), desktop.answer({ picture })]);
    expect([readFileSync(a, 'utf8'), readFileSync(b, 'utf8'), existsSync(picture)]).toEqual([
      'pixels',
      'pixels',
      false,
    ]);
    expect(desktop.calls('Screenshot')).toHaveLength(1);

    const [error] = await Promise.all([failure(portal.screenshot(a)), desktop.answer({ cancel: true })]);
    expect(error).toMatchObject({ code: 'DESKTOP_PERMISSION' });
  });
});

test.each([
  ['no-such-python', [], 'ENOENT', 60_000],
  [process.execPath, ['-e', 'console.log(\'{"event":"fatal","message":"no bindings"}\')'], 'no bindings', 60_000],
  [process.execPath, ['-e', 'process.stdin.resume()'], 'did not start in', 1],
])('a helper that does not start leaves the portal unavailable: %s %s', async (program, args, why, limit) => {
  const transport = new HelperTransport(() => spawn(program, args, { stdio: ['pipe', 'pipe', 'ignore'] }), limit);
  const available = await new WaylandPortal(transport, fileTokenStore('unused')).available();
  expect(available).toEqual({ ok: false, why: expect.stringContaining(why), screenshot: false, frame: false });
});
