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

/** One empty page, which wants to be printed once it is open. */
const PDF = `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R /OpenAction << /S /Named /N /Print >> >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 300 300] >> endobj
trailer << /Size 4 /Root 1 0 R >>
%%EOF
`;
/** Does not print by itself. */
const INVOICE = PDF.replace(/\/OpenAction.*?>> /, '');
const button = (top: number) => `style="position: fixed; left: 0; top: ${top}px; width: 200px; height: 100px"`;
const UPLOAD = `<button ${button(0)} onclick="setTimeout(() => { file.click(); fetch('/asked'); }, 300)">Later</button>
  <input type="file" id="file" ${button(200)}><script>onpointerup = ({ x }) => x > 200 && fetch('/pressed')</script>`;
const PAGES: Record<string, string> = {
  '/label': '<embed src="/file.pdf" type="application/pdf" width="500" height="400">',
  '/upload': UPLOAD,
  '/mail': `<iframe sandbox="allow-scripts allow-modals" srcdoc="<script>
    document.execCommand('print'); new Image().src = '/printed'</script>"></iframe>`,
};

const openWindow = async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-dialogs-'));
  const screen = await openDisplay();
  vi.stubEnv('DISPLAY', screen.env.DISPLAY);
  vi.stubEnv('XDG_DATA_HOME', folder);
  mkdirSync(path.join(folder, 'ui'));
  writeFileSync(path.join(folder, 'ui/index.html'), '<!doctype html><title>UI</title>');
  copyFileSync(path.join(import.meta.dirname, '../../src/ui/public/icon.png'), path.join(folder, 'ui/icon.png'));
  const requests: string[] = [];
  const site = createServer(({ url }, response) => {
    requests.push(url!);
    const page = PAGES[url!.split('?')[0]!];
    const pdf = url === '/invoice.pdf' ? INVOICE : PDF;
    response.setHeader('Content-Type', page ? 'text/html' : 'application/pdf').end(page ?? pdf);
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  const runtime = await Runtime.start({
    folder: path.join(folder, 'browser'),
    ui: path.join(folder, 'ui'),
    name: 'App',
  });
  onTestFinished(async () => {
    await runtime.close();
    site.close();
    screen.close();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const window = await runtime.openWindow({
    bounds: { x: 0, y: 0, width: 800, height: 600 },
    answer: () => undefined,
  });
  const view = await window.addView({ profile: 'one' });
  const show = (isShown: boolean) => view.place({ x: 100, y: 50, width: 600, height: 500 }, isShown);
  return { screen, window, view, show, requests, address: `http://127.0.0.1:${(site.address() as AddressInfo).port}` };
};

/** What becomes of the next print dialog. */
const printDialogs = async (view: View) => {
  const page = await view.debug();
  const open = new Set<string>();
  const seen: string[] = [];
  page.on('Target.targetInfoChanged', ({ targetInfo: { targetId, url } }) => {
    if (!url.startsWith('chrome://print') || open.has(targetId)) return;
    open.add(targetId);
    seen.push('opened');
  });
  page.on('Target.targetDestroyed', ({ targetId }) => open.delete(targetId) && seen.push('closed'));
  await page.send('Target.setDiscoverTargets', { discover: true });
  return seen;
};

test.skipIf(lacks('realKeys'))('a PDF that prints by itself holds the window only while it is shown', async () => {
  const { window, view, show, address } = await openWindow();
  const seen = await printDialogs(view);
  await view.load(`${address}/label`);
  await expect.poll(() => seen).toEqual(['opened', 'closed']);
  await expect.poll(() => window.hasKeyboard()).toBe(true);
  await show(true);
  await view.load(`${address}/label?again`);
  await expect.poll(() => seen).toEqual(['opened', 'closed', 'opened']);
  await expect.poll(() => window.hasKeyboard()).toBe(false);
});

test.skipIf(lacks('realKeys'))('a frame that began before it was watched does not hold the window either', async () => {
  const { window, view, address, requests } = await openWindow();
  // In most rounds it is too early for us. A third dialog would end the page, before it has asked for the picture or after.
  for (const round of [1, 2]) {
    await view.load(`${address}/mail`);
    await expect.poll(() => requests.filter((url) => url === '/printed').length).toBe(round);
  }
  await expect.poll(() => window.hasKeyboard()).toBe(true);
});

test.skipIf(lacks('realKeys'))("a page's file dialog opens for a click of the person's, never for ours", async () => {
  const { screen, view, show, address, requests } = await openWindow();
  const dialogs = async () => (await screen.xdotool('search', '--name', '^Open File$').catch(() => '')).trim();
  await view.load(`${address}/upload`);
  for (const [step, isShown] of [false, true].entries()) {
    await show(isShown);
    await view.click(50, 50);
    await expect.poll(() => requests.filter((url) => url === '/asked').length).toBe(step + 1);
    expect(await view.withoutFileDialog(() => view.click(50, 250))).toBe(true);
  }
  expect(await dialogs()).toBe('');
  /** As a hand does it. */
  const click = (x: number, y: number) => screen.xdotool('mousemove', x, y, 'mousedown', 1, 'sleep', 0.2, 'mouseup', 1);
  await click(400, 400);
  await expect.poll(() => requests).toContain('/pressed'); // no dialog takes the click
  await click(150, 300);
  await expect.poll(dialogs).not.toBe('');
});

test.skipIf(lacks('realKeys'))("our click on the PDF viewer's save button is asked about, and ended", async () => {
  const { window, address } = await openWindow();
  const asked: string[] = [];
  const view = await window.addView({ profile: 'one', mayDownload: (url) => asked.push(url) === 0 });
  await view.place({ x: 0, y: 0, width: 800, height: 500 }, true);
  await view.load(`${address}/invoice.pdf`);
  await expect
    .poll(async () => {
      await view.click(700, 28); // nothing tells when the viewer has drawn it
      return asked[0];
    })
    .toBe(`${address}/invoice.pdf`);
});
