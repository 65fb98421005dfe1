import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { Runtime } from '../../src/runtime/runtime.ts';
import type { View } from '../../src/runtime/view.ts';
import { openDisplay } from '../support/display.ts';
import { lacks } from '../support/systemPackages.ts';

const start = async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-keyboard-'));
  const screen = await openDisplay();
  vi.stubEnv('DISPLAY', screen.env.DISPLAY);
  vi.stubEnv('XDG_DATA_HOME', folder);
  mkdirSync(path.join(folder, 'ui'));
  writeFileSync(path.join(folder, 'ui/index.html'), '<!doctype html><title>UI</title>');
  writeFileSync(path.join(folder, 'ui/third.html'), '<!doctype html><title>Third</title>');
  copyFileSync(path.join(import.meta.dirname, '../../src/ui/public/icon.png'), path.join(folder, 'ui/icon.png'));
  const runtime = await Runtime.start({
    folder: path.join(folder, 'browser'),
    ui: path.join(folder, 'ui'),
    name: 'App',
  });
  onTestFinished(async () => {
    await runtime.close();
    screen.close();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const options = { bounds: { width: 600, height: 400 }, answer: () => undefined };
  const first = await runtime.openWindow(options);
  await expect.poll(() => first.hasKeyboard()).toBe(true);
  return { screen, runtime, options, first };
};

type Screen = Awaited<ReturnType<typeof openDisplay>>;

/** Moves the real mouse to elements of the page. */
const mouseIn = async ({ xdotool }: Screen, view: View) => {
  await xdotool('mousemove', 200, 200);
  const corner = async (): Promise<[number, number]> => {
    await view.run(
      `onmousemove = (event) => (window.corner = [event.screenX - event.clientX, event.screenY - event.clientY])`,
    );
    await xdotool('mousemove_relative', '--sync', 1, 1);
    return view.run('window.corner');
  };
  await expect.poll(corner).toBeTruthy();
  const [left, top] = await corner();
  return async (element: string) => {
    const { x, y } = await view.run(`document.querySelector('${element}').getBoundingClientRect().toJSON()`);
    await xdotool('mousemove', left + x + 5, top + y + 5);
  };
};

test.skipIf(lacks('realKeys'))(
  'Ctrl and + enlarge all text, and an agent still looks and clicks where it means to',
  async () => {
    const { screen, first } = await start();
    const view = await first.addView({ profile: 'one' });
    await view.load('data:text/html,<body style="background: linear-gradient(90deg, red 200px, blue 200px)">');
    await view.place({ x: 50, y: 50, width: 400, height: 300 }, true);
    const look = () => view.run('devicePixelRatio');
    const before = await look();
    await screen.xdotool('key', 'ctrl+plus');
    await expect.poll(look).toBeGreaterThan(before);
    await view.run(
      'onclick = ({ clientX, clientY }) => (document.title = Math.hypot(clientX - 120, clientY - 80) < 2)',
    );
    await view.click(120, 80);
    await expect.poll(() => view.run('document.title')).toBe('true');
    const picture = await view.capture({ area: { x: 205, y: 80, width: 5, height: 5 } });
    const colour = `createImageBitmap(new Blob([Uint8Array.fromBase64('${picture.toString('base64')}')])).then((picture) => {
    const canvas = new OffscreenCanvas(1, 1).getContext('2d');
    canvas.drawImage(picture, 0, 0);
    return canvas.getImageData(0, 0, 1, 1).data.join();
  })`;
    expect(await view.run(colour)).toBe('0,0,255,255');
    await screen.run('setxkbmap', 'fr');
    await screen.xdotool('key', 'ctrl+19'); // the key of 0, which writes "à" there
    await expect.poll(look).toBe(before);
  },
);

test.skipIf(lacks('realKeys'))('a page gets the keys after one in which a frame of another site had them', async () => {
  const { screen, first } = await start();
  const site = createServer(({ headers, url }, response) => {
    const frame = `<iframe src="http://127.0.0.1:${headers.host!.split(':')[1]}/frame"></iframe>`;
    response.setHeader('Content-Type', 'text/html').end(url === '/' ? frame : '<textarea></textarea>');
  });
  onTestFinished(() => void site.close());
  await once(site.listen(0), 'listening');
  const address = `http://localhost:${(site.address() as AddressInfo).port}`;
  const view = await first.addView({ profile: 'one' });
  await view.load(address);
  await view.place({ x: 0, y: 0, width: 600, height: 400 }, true);
  const pointAt = await mouseIn(screen, view);
  const clickFrame = async () => {
    await pointAt('iframe');
    await screen.xdotool('mousemove_relative', 20, 20, 'click', 1);
    return view.run('document.activeElement.localName');
  };
  await expect.poll(clickFrame).toBe('iframe');
  await view.load(`${address}/next`);
  const types = async () => {
    await pointAt('textarea');
    await screen.xdotool('click', 1, 'key', 'a');
    return view.run(`document.querySelector('textarea').value`);
  };
  await expect.poll(types).toMatch('a');
});

test.skipIf(lacks('realKeys'))('the menu of a web page copies the address of a link, and a picture', async () => {
  const { screen, first } = await start();
  const view = await first.addView({ profile: 'one' });
  await view.load('data:text/html,<a href="https://example.com/tea">Tea</a><p><canvas></canvas><p><textarea>');
  await view.place({ x: 0, y: 0, width: 600, height: 400 }, true);
  const pointAt = await mouseIn(screen, view);
  await view.run(`addEventListener('paste', ({ clipboardData }) => {
    window.pasted = clipboardData.files[0]?.type ?? clipboardData.getData('text');
  })`);
  const shown = async () => (await screen.xdotool('search', '--onlyvisible', '--name', '')).split('\n').length;
  const without = await shown();
  for (const [element, keys, copied] of [
    ['a', ['Down'], 'https://example.com/tea'],
    ['canvas', ['Down', 'Down'], 'image/png'],
  ] as const) {
    await pointAt(element);
    await screen.xdotool('click', 3);
    await expect.poll(shown).toBeGreaterThan(without);
    await screen.xdotool('key', ...keys, 'Return');
    await expect.poll(shown).toBe(without);
    await pointAt('textarea');
    const paste = async () => {
      await screen.xdotool('click', 1, 'key', 'ctrl+v');
      return view.run('window.pasted');
    };
    await expect.poll(paste).toBe(copied);
  }
});

test.skipIf(lacks('realKeys'))('a window takes no keyboard unasked, and closes only as its owner wants', async () => {
  const { screen, runtime, options, first } = await start();

  const second = await runtime.openWindow({ ...options, uninvited: true });
  expect([await first.hasKeyboard(), await second.hasKeyboard()]).toEqual([true, false]);

  /** As some window managers do with every new window. The title follows when the browser has read it. */
  const search = ['search', '--sync', '--name', '^App($| - Third)'];
  const giveKeyboard = () => void execFileSync('xdotool', [...search, 'windowactivate', '--sync']);
  const third = await runtime.openWindow({ ...options, page: 'third.html', uninvited: true, opened: giveKeyboard });
  await expect.poll(async () => [await first.hasKeyboard(), await third.hasKeyboard()]).toEqual([true, false]);

  let asked = 0;
  const kept = await runtime.openWindow({ ...options, closing: () => asked++ }); // nobody has clicked into it
  await expect.poll(() => kept.hasKeyboard()).toBe(true);
  for (const times of [1, 2]) {
    await screen.xdotool('key', 'alt+F4');
    await expect.poll(() => asked).toBe(times);
  }
  expect(await kept.hasKeyboard()).toBe(true);
  await kept.close();
  await expect.poll(() => kept.closed).toBe(true);
});
