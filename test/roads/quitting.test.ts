import { once } from 'node:events';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { openDisplay } from '../support/display.ts';
import { lacks } from '../support/systemPackages.ts';
import { startApp } from '../support/window.ts';

test.skipIf(lacks('realKeys'))('the app asks before it closes over work in a web page, and only then', async () => {
  const html = `<title>Wiki</title><textarea autofocus></textarea>
    <button onclick="onbeforeunload = (event) => event.preventDefault()">Draw</button><a href="/film.mp4" download>Film</a>`;
  let film: ServerResponse | undefined;
  const site = createServer(({ url }, response) => {
    if (url !== '/film.mp4') return void response.setHeader('Content-Type', 'text/html').end(html);
    film = response.writeHead(200, { 'Content-Type': 'video/mp4' });
    film.write('The first part');
  });
  await once(site.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void site.close());
  const display = await openDisplay();
  onTestFinished(display.close);
  const { folder, project } = prepareProject();
  const app = await startApp({ folder, args: [], env: display.env });
  onTestFinished(() => app.discard());
  await app.evaluate(`evu.settings.set({ locale: 'en' })`);
  const workspaceId = await openWorkspace(app, project);
  const request = { workspaceId, adapter: 'browser', engine: 'browser' };
  const { id } = await app.evaluate(`evu.pane.create(${JSON.stringify(request)})`);
  const address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
  await app.evaluate(`evu.browser.navigate('${id}', '${address}')`);
  const page = await app.pageAt(address);
  const unsaved = async () => (await app.evaluate(`evu.browser.unsaved(['${id}'])`)).titles;
  const downloads = async () => (await app.evaluate(`evu.browser.unsaved([])`)).downloads;

  const stayAfter = async (close: () => Promise<unknown>, question = 'Leave this page?') => {
    await close();
    await app.sees(question);
    await app.click('Stay');
    await app.waitFor(`document.querySelector('[role=dialog]') === null`);
  };
  /** As the keyboard passes from the window to the page, a key is lost that follows the click at once: then once more. */
  const write = async (text: string) => {
    await page.click('textarea');
    const tried = async () => {
      await page.press('Control+a');
      await (text ? page.type(text) : page.press('Backspace'));
      return page.evaluate('document.querySelector("textarea").value');
    };
    await expect.poll(tried).toBe(text);
  };
  const byDesktop = () => display.xdotool('key', 'alt+F4');

  await page.click('Draw');
  await expect.poll(unsaved).toEqual(['Wiki']);
  await stayAfter(byDesktop);
  await page.evaluate('onbeforeunload = null');
  await write('My long report');
  await expect.poll(unsaved).toEqual(['Wiki']);
  await stayAfter(byDesktop);
  await stayAfter(() => app.click('Close', { patience: 10_000 }));
  expect(await page.evaluate('document.querySelector("textarea").value')).toBe('My long report');

  await write('');
  await expect.poll(unsaved).toEqual([]);
  await page.click('Film');
  await expect.poll(downloads).toEqual(['film.mp4']);
  await stayAfter(() => app.click('Close'), 'Close the app?'); // the desktop's way, the browser itself asks first
  film!.end();
  await expect.poll(downloads).toEqual([]);
  await byDesktop();
  expect(await app.end).toBe(0);
});
