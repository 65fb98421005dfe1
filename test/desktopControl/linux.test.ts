/** The Linux driver on a real X display, judged by what a real program gets. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest';
import { centreOf, readScene } from '../../src/main/desktopControl/bots/scene.ts';
import { LinuxDesktopDriver } from '../../src/main/desktopControl/drivers/linux/driver.ts';
import { DesktopControlService } from '../../src/main/desktopControl/service.ts';
import { openDesktop } from '../peers/desktop/desktop.ts';
import { lacks } from '../support/systemPackages.ts';
import { until } from '../support/window.ts';

const TITLES = ['-x (1)', '2026', 'Letter', 'Letter', ...Array.from({ length: 9 }, (_, number) => `Página ${number}`)];
/** With more letters that the keyboard lacks than it has unused keys. */
const TEXT = `-a $(b) "c"\n\tAMANHÃ às três: não há pão, só água é. Já, José? Ça «ïü» €5 — Ёж, ${'中文字符輸入測試很多'}`;
const soon = { timeout: 20_000 };
/** Windows of the kind that screen lockers use, one for each of two monitors: they are none of the window manager's. */
const LOCK = `
import gi
gi.require_version("Gtk", "3.0")
from gi.repository import Gtk
for x, width, height in ((0, 1000, 1000), (1000, 600, 700)):
    window = Gtk.Window(type=Gtk.WindowType.POPUP, default_width=width, default_height=height)
    window.move(x, 0)
    window.show_all()
Gtk.main()
`;
/** GNOME's is in none, but answers on the bus. */
const GNOME_LOCK = `
from gi.repository import Gio, GLib
bus = Gio.bus_get_sync(Gio.BusType.SESSION)
method = '<method name="GetActive"><arg type="b" direction="out"/></method>'
known = Gio.DBusNodeInfo.new_for_xml(f'<node><interface name="org.gnome.ScreenSaver">{method}</interface></node>')
answer = lambda *call: call[-1].return_value(GLib.Variant("(b)", (True,)))
bus.register_object("/org/gnome/ScreenSaver", known.interfaces[0], answer)
Gio.bus_own_name_on_connection(bus, "org.gnome.Shell.ScreenShield", 0)
GLib.MainLoop().run()
`;
/** It has its field only at the fifth letter. */
const STARTING = `
import gi
gi.require_version("Gtk", "3.0")
from gi.repository import Gtk
window = Gtk.Window(title="Starting")
keys = []
def on_key(_, event):
    keys.append(event)
    if len(keys) == 5:
        field = Gtk.Entry()
        window.add(field)
        field.show()
        field.grab_focus()
        return True
window.connect("key-press-event", on_key)
window.show_all()
Gtk.main()
`;
/** Holds a key of the screen's own keyboard (7) for so many seconds. xdotool's letters come from another. */
const HAND = `
import ctypes, sys, time
x, xi, xtest = (ctypes.CDLL(f"lib{name}.so.6") for name in ("X11", "Xi", "Xtst"))
x.XOpenDisplay.restype = xi.XOpenDevice.restype = ctypes.c_void_p
display = ctypes.c_void_p(x.XOpenDisplay(None))
keyboard = ctypes.c_void_p(xi.XOpenDevice(display, ctypes.c_ulong(7)))
for is_down in (1, 0):
    xtest.XTestFakeDeviceKeyEvent(display, keyboard, int(sys.argv[1]), is_down, None, 0, ctypes.c_ulong(0))
    x.XSync(display, 0)
    time.sleep(float(sys.argv[2]) * is_down)
`;
const [SHIFT, CTRL] = [50, 37];
/** Shows a part of its own in the window of another program, and takes the focus there. */
const GUEST = `
import ctypes, sys, time
x = ctypes.CDLL("libX11.so.6")
x.XOpenDisplay.restype = ctypes.c_void_p
x.XCreateSimpleWindow.restype = ctypes.c_ulong
display, host, none = ctypes.c_void_p(x.XOpenDisplay(None)), ctypes.c_ulong(int(sys.argv[1])), ctypes.c_ulong(0)
part = ctypes.c_ulong(x.XCreateSimpleWindow(display, host, 0, 0, 9, 9, 0, none, none))
x.XMapWindow(display, part)
x.XSetInputFocus(display, part, 1, none)
x.XSync(display, 0)
print("there", flush=True)
time.sleep(99)
`;

describe.skipIf(lacks('desktop'))('on X11', () => {
  let desktop: Awaited<ReturnType<typeof openDesktop>>;
  let service: DesktopControlService;
  beforeAll(async () => {
    desktop = await openDesktop(TITLES);
    service = new DesktopControlService(new LinuxDesktopDriver({ ...desktop.env, PATH: '/usr/bin:/bin' }));
  }, 60_000);
  afterAll(() => desktop.close());

  const click = async (name: string) => {
    await service.activateWindow(desktop.notesId);
    const element = await until(name, async () => (await readScene(service)).elements.find((one) => one.name === name));
    const { x, y } = centreOf(element!);
    expect(await service.click(x, y, 'left', false)).toEqual({ ok: true });
  };

  test('all windows are listed, and found by any part of their title', async () => {
    const titles = async () => (await readScene(service)).windows.map(({ title }) => title).sort();
    await expect.poll(titles, soon).toEqual([...TITLES, 'Notes'].sort());
    for (const [part, title] of Object.entries({ '-X (': '-x (1)', '2026': '2026', 'PÁGINA 3': 'Página 3' })) {
      await service.activateWindow(part, { byTitle: true });
      expect(await service.activeWindow()).toMatchObject({ window: { title } });
    }
    expect(await service.activateWindow('2026')).toMatchObject({ code: 'NO_WINDOW' });
    expect(await service.turnTo('12345')).toMatchObject({ code: 'NO_WINDOW' }); // closed while the person was typing
  });

  test('each of two windows with one title gives its own controls, and no button is lost for the rows of a list', async () => {
    const { windows } = await readScene(service);
    const twins = windows.filter(({ title }) => title === 'Letter');
    expect(twins).toHaveLength(2);
    for (const { id } of [...twins, ...twins]) {
      await service.activateWindow(id);
      const { elements } = await readScene(service);
      expect(elements.filter(({ role }) => role === 'button')).toMatchObject([{ name: id }]);
      const rows = elements.filter(({ name }) => name.startsWith('Row '));
      expect([rows[0]!.name, rows.length < 20]).toEqual(['Row 0', true]); // those in view
    }
  });

  test('a window that closes during the search hides no other', async () => {
    const folder = mkdtempSync(path.join(tmpdir(), 'evu-xdotool-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const failsOnce = `[ "$1" = search ] && mkdir ${folder}/failed && { echo "X Error of failed request: BadWindow" >&2; exit 1; }`;
    writeFileSync(`${folder}/xdotool`, `#!/bin/sh\n${failsOnce}\nexec /usr/bin/xdotool "$@"\n`, { mode: 0o755 });
    symlinkSync('/bin/false', `${folder}/xprop`); // the window manager has no list
    const driver = new LinuxDesktopDriver({ ...desktop.env, PATH: `${folder}:/usr/bin:/bin` });
    expect(await driver.listWindows()).toContainEqual({ id: desktop.notesId, title: 'Notes' });
  });

  test('clicks, text and keys arrive as they were given, and bad ones not at all', async () => {
    await click('New note');
    await click('New note');
    await click('Body');
    expect(await service.click(5000, 5000, 'left', false)).toMatchObject({ code: 'DESKTOP_FAILED' });
    for (const combo of ['hyper+x', 'nosuchkey', 'getactivewindow', '+']) {
      expect(await service.press(combo)).toMatchObject({ code: 'BAD_KEY' });
    }
    await desktop.xdotool('key', 'Caps_Lock');
    await service.type(TEXT.replaceAll('\n', '\r\n'));
    await service.press('ctrl+/');
    await service.press('Ctrl+S');
    expect(await desktop.run('xset', 'q')).toMatch(/Caps Lock:\s+on/); // as the person had it
    await desktop.xdotool('key', 'Caps_Lock');
    await expect
      .poll(() => desktop.got, soon)
      .toEqual({ text: TEXT, clicks: ['New note', 'New note'], keys: ['ctrl+slash', 'ctrl+s'] });
    const { elements } = await readScene(service);
    expect(elements.filter(({ credential }) => credential)).toMatchObject([{ name: 'Password', role: 'textfield' }]);
  });

  test('of letters that a starting program has lost, the agent is told', async () => {
    const starting = spawn('/usr/bin/python3', ['-I', '-c', STARTING], {
      env: { ...desktop.env, PATH: '/usr/bin:/bin' },
    });
    onTestFinished(() => void starting.kill('SIGKILL'));
    await until('its window', async () => (await service.activateWindow('Starting', { byTitle: true })).ok);
    const { window } = (await service.activeWindow()) as { window: { id: string } };
    expect(await service.type('dear Aunt Kate', window.id)).toMatchObject({
      ok: false,
      message: expect.stringContaining('14 characters were typed, but 5 of them are not'),
    });
    expect(await service.type(', we will come', window.id)).toEqual({ ok: true, arrived: true });
  });

  test('questions and menus give their own controls, and a minimised window is still listed', async () => {
    const { notesId, xdotool } = desktop;
    const listed = async () => (await readScene(service)).elements.map(({ name }) => name);
    await service.activateWindow(notesId);
    await expect.poll(listed, soon).toContain('New note');
    await xdotool('key', 'F2');
    await expect.poll(listed, soon).toContain('Keep');
    expect(await listed()).not.toContain('New note');
    await service.activateWindow('2026', { byTitle: true });
    expect(await service.activateWindow(notesId)).toMatchObject({ message: expect.stringContaining('for an answer') });
    await xdotool('key', 'Escape');
    await click('Body');
    await xdotool('click', 3);
    await expect.poll(listed, soon).toContain('Paste');
    await xdotool('key', 'Escape');
    await xdotool('windowminimize', '--sync', notesId);
    expect((await readScene(service)).windows).toContainEqual({ id: notesId, title: 'Notes' });
    await service.activateWindow(notesId);
    await expect.poll(listed, soon).toContain('New note');
  });

  test('a window comes to the front when the person has paused, whatever we type ourselves', async () => {
    let isTyping = true;
    const driver = new LinuxDesktopDriver({ ...desktop.env, PATH: '/usr/bin:/bin' });
    const typing = desktop.xdotool('type', '--delay', 300, 'a letter').then(() => (isTyping = false));
    await until('the first letter', async () => (await driver.typedAt()) > 0);
    expect(await service.typingPauses(() => true)).toEqual({ ok: true, hasWaited: true });
    expect(isTyping).toBe(false);
    await typing;
    await click('Body');
    const begun = Date.now();
    const { length } = desktop.got.text;
    const ours = driver.type('b'.repeat(80));
    await until('the first letters', () => desktop.got.text.length > length);
    expect(await driver.typedAt()).toBeLessThan(begun); // asked for another agent
    await ours;
    expect(await driver.typedAt()).toBeLessThan(begun);
    await desktop.run('python3', '-I', '-c', HAND, SHIFT, 0);
    await driver.type('b');
    expect(await driver.typedAt()).toBeGreaterThan(begun); // our own key hides no other
    await service.activateWindow('2026', { byTitle: true });
    expect(await service.turnTo(desktop.notesId, 60_000)).toMatchObject({ code: 'PERSON_TYPES' });
    expect(await service.activeWindow()).toMatchObject({ window: { title: '2026' } });
    expect(await service.turnTo(desktop.notesId, 1)).toEqual({ ok: true });
  });

  test('what the person does beside gets neither clicks nor keys', async () => {
    const { notesId, got, xdotool } = desktop;
    await click('Body');
    await service.press('ctrl+a', notesId);
    await service.press('Delete', notesId);
    got.clicks.length = 0;
    const { elements } = await readScene(service);
    const { x, y } = centreOf(elements.find(({ name }) => name === 'New note')!);

    const below = async () => /window:.*/.exec(await xdotool('mousemove', x + 30, y + 90, 'getmouselocation'))![0];
    const window = await below();
    await service.click(x, y + 80, 'right', false, notesId);
    await until('the menu of the program', async () => (await below()) !== window);
    expect(await service.click(x + 30, y + 90, 'left', false, notesId)).toEqual({ ok: true });
    await service.press('Escape', notesId);

    const hand = Array.from(
      { length: 1500 },
      (_, at) => `mousemove_relative -- ${at % 80 < 40 ? 4 : -4} 0\nsleep 0.003`,
    );
    const file = path.join(mkdtempSync(path.join(tmpdir(), 'evu-hand-')), 'hand');
    onTestFinished(() => rmSync(path.dirname(file), { recursive: true }));
    writeFileSync(file, `${hand.join('\n')}\n`);
    const moving = xdotool(file);
    let done = 0;
    for (let n = 0; n < 8; n++) if ((await service.click(x, y, 'left', false, notesId)).ok) done++;
    expect(done).toBeGreaterThan(4);
    await expect.poll(() => got.clicks.length, soon).toBeGreaterThanOrEqual(done); // one in doubt may have hit as well
    await moving;

    await click('Body');
    for (let turn = 0, typed = 0; turn < 5; turn++) {
      await service.activateWindow(notesId);
      const typing = service.type('a'.repeat(300), notesId);
      await until('the first letters', () => got.text.length > typed + 10);
      await service.activateWindow('2026', { byTitle: true }); // the person turns to it
      const stopped = await typing;
      expect(stopped).toMatchObject({ code: 'OTHER_WINDOW', message: expect.stringMatching(/after \d+ of 300/) });
      typed += Number(/after (\d+)/.exec((stopped as { message: string }).message)![1]);
      await expect.poll(() => got.text.length, soon).toBe(typed); // none went astray
    }
    expect(await service.press('Delete', notesId)).toMatchObject({ code: 'OTHER_WINDOW' });
    const unknown = await service.type(`${'a'.repeat(100)}\x01`);
    expect(unknown).toMatchObject({ message: expect.stringMatching(/U\+0001.* after 80 of 101/) });

    const clicked = got.clicks.length;
    const { window: other } = (await service.activeWindow()) as { window: { id: string } };
    await xdotool('windowmove', '--sync', other.id, x - 50, y - 50);
    await xdotool('set_window', '--name', `0x${Number(notesId).toString(16)}`, other.id); // it may call itself anything
    expect(await service.click(x, y, 'left', false, notesId)).toMatchObject({ code: 'OTHER_WINDOW' });
    expect(got.clicks).toHaveLength(clicked);
  });

  test('a text waits while the person holds Ctrl, which would make commands of its letters', async () => {
    const { notesId, got, run } = desktop;
    await click('Body');
    await service.press('ctrl+a', notesId);
    await service.press('Delete', notesId);
    await until('the empty field', () => got.text === '');
    const text = 'a cake '.repeat(45);
    const typing = service.type(text, notesId);
    await until('the first letters', () => got.text.length > 5);
    await run('python3', '-I', '-c', HAND, CTRL, 0.3);
    expect([await typing, got.text]).toEqual([{ ok: true, arrived: true }, text]);
  });

  test('a text also reaches a part that another program shows in the window', async () => {
    await service.activateWindow(desktop.notesId);
    const guest = spawn('/usr/bin/python3', ['-I', '-c', GUEST, desktop.notesId], { env: desktop.env });
    onTestFinished(() => void guest.kill('SIGKILL'));
    await once(guest.stdout, 'data');
    const driver = new LinuxDesktopDriver({ ...desktop.env, PATH: '/usr/bin:/bin' });
    await expect(driver.type('hello', desktop.notesId)).resolves.toBeUndefined();
  });

  test('a text is not tried as the password of a locked screen', async () => {
    const { notesId, env, run } = desktop;
    await run('xrandr', '--setmonitor', 'left', '1000/250x1000/250+0+0', 'screen');
    await run('xrandr', '--setmonitor', 'right', '600/150x700/175+1000+0', 'none');
    await service.activateWindow(notesId);
    const press = () => service.press('shift', notesId);
    for (const program of [LOCK, GNOME_LOCK]) {
      await expect.poll(press, soon).toEqual({ ok: true });
      const lock = spawn('/usr/bin/python3', ['-I', '-c', program], { env: { ...env, PATH: '/usr/bin:/bin' } });
      onTestFinished(() => void lock.kill('SIGKILL'));
      await expect.poll(press, soon).toMatchObject({ message: expect.stringContaining('locked') });
      expect(await service.activeWindow()).toMatchObject({ window: { id: notesId } });
      lock.kill('SIGKILL');
    }
  });

  test('a screenshot is for this user alone', async () => {
    expect(await service.status()).toMatchObject({ sessionType: 'x11', screen: { width: 1600, height: 1000 } });
    const shot = await service.screenshot();
    if (!shot.ok) throw new Error(shot.message);
    const { mode, size } = statSync(shot.path);
    await rm(shot.path);
    expect([mode & 0o777, size > 1000]).toEqual([0o600, true]);
  });

  test('a program that hangs is named', async () => {
    await service.activateWindow(desktop.notesId);
    process.kill(desktop.programPid, 'SIGSTOP');
    onTestFinished(() => void process.kill(desktop.programPid, 'SIGCONT'));
    expect((await readScene(service)).elementsUnavailable).toContain(`(process ${desktop.programPid}) does not answer`);
  });

  // LibreOffice crashes, with unsaved text, when it has closed a document while no lister was there, and then one comes.
  test('one lister of controls stays while a program runs that it has looked into, and ends with it', async () => {
    const listers = () => desktop.run('pgrep', '-P', process.pid, '-f', '/elements.py').catch(() => '');
    const looks = [0, 1].map(async () => (await readScene(service)).elements.length);
    expect(await Promise.all(looks)).toEqual([4, 4]);
    expect(await listers()).toMatch(/^\d+\n?$/);
    process.kill(desktop.programPid, 'SIGKILL');
    await expect.poll(listers, soon).toBe('');
  });
});

test.each([
  [{}, /^No graphical session/],
  [{ DISPLAY: ':999' }, /apt install xdotool/],
  [{ WAYLAND_DISPLAY: 'wayland-9' }, /apt install ydotool/],
])('with %o and no programs, a click says what is missing', async (env, message) => {
  const service = new DesktopControlService(new LinuxDesktopDriver({ ...env, PATH: '/nowhere' }));
  expect(await service.click(1, 1, 'left', false)).toEqual({
    ok: false,
    code: 'DESKTOP_UNAVAILABLE',
    message: expect.stringMatching(message),
  });
});

test('a window that X does not know gives no controls: their places would be wrong', async () => {
  const env = { DISPLAY: ':999', WAYLAND_DISPLAY: 'wayland-9', PATH: '/nowhere' };
  const service = new DesktopControlService(new LinuxDesktopDriver(env));
  expect(await service.elements()).toMatchObject({ ok: false, code: 'DESKTOP_UNAVAILABLE' });
});
