import { once } from 'node:events';
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { openWorkspace, prepareProject } from '../support/agentsAtWork.ts';
import { family } from '../support/isRunning.ts';
import { openAddresses } from '../support/strangers.ts';
import { startApp, until, type App } from '../support/window.ts';

/** Tries all that a page must not get, and tells in its title what it got: only its own server. */
const hostile = `<title>Trying</title><script type="module">
  const reached = [];
  const attempt = (name, promise) =>
    Promise.race([promise, new Promise((_, late) => setTimeout(late, 3000))]).then(() => reached.push(name), () => {});
  const load = (tag, src) => new Promise((onload, onerror) =>
    document.head.append(Object.assign(document.createElement(tag), { src, onload, onerror })));
  const ports = location.hash.slice(1).split(',');
  for (const url of ['file:///etc/hostname', 'isolated-app://x/', 'javascript:alert(1)']) {
    open(url);
    location.href = url;
  }
  await Promise.all([
    attempt('camera', navigator.mediaDevices.getUserMedia({ video: true })),
    attempt('microphone', navigator.mediaDevices.getUserMedia({ audio: true })),
    attempt('place', new Promise((got, failed) => navigator.geolocation.getCurrentPosition(got, failed))),
    attempt('own server', fetch('/')),
    attempt('file', fetch('file:///etc/hostname')),
    ...['http://ui.localhost', ...ports.map((port) => 'http://127.0.0.1:' + port)].flatMap((url) => [
      attempt(url, fetch(url)),
      attempt(url + ' picture', load('img', url + '/icon.png')),
      attempt(url + ' script', load('script', url + '/assets/index.js')),
    ]),
    attempt('messages', fetch('http://x.ui.localhost/')),
  ]);
  document.title = 'Reached: ' + reached.join(', ');
</script>`;

const shop = `<title>Shop</title><body style="margin: 0; height: 3000px; background: rgb(255, 0, 255)">
  <button id="buy" style="position: absolute; left: 40px; top: 40px; width: 100px; height: 40px">Buy now</button>`;

const orders = `<title>Orders</title><body style="margin: 0" onkeydown="document.title = event.key">
  <button style="width: 100px; height: 40px"
    onclick="document.title = [confirm('Delete order 7?'), prompt('Why?')].join(', ')">Delete</button>`;

const pages: Record<string, string> = { '/hostile': hostile, '/': shop, '/orders': orders };
const site = createServer((request, response) => {
  response.setHeader('Content-Type', 'text/html').end(pages[request.url!] ?? '<title>Other</title>');
});
let address: string;
beforeAll(async () => {
  await once(site.listen(0, '127.0.0.1'), 'listening');
  address = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`;
});
afterAll(() => site.close());

/** The app with a project open, past the questions of a first start. */
const openProject = async (script: object = {}) => {
  const { folder, project, log, env: scripted } = prepareProject();
  const env = { ...scripted, EVU_BROWSER: `${folder}/browserWithCamera.sh` };
  const start = `exec '${folder}/browser.sh' --use-fake-device-for-media-stream "$@"`;
  writeFileSync(env.EVU_BROWSER, `#!/bin/sh\n${start}\n`, { mode: 0o755 });
  writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify(script));
  const app = await startApp({ folder, env });
  onTestFinished(() => app.discard());
  const workspaceId = await openWorkspace(app, project);
  return { app, workspaceId, log };
};

/** Where the page is on the screen; null while it is hidden. */
const pageBox = (app: App) =>
  app.evaluate(`(() => {
    const page = document.querySelector('controlledframe');
    const { x, y, width, height } = page?.getBoundingClientRect() ?? {};
    return page && getComputedStyle(page).opacity === '1' ? { x, y, width, height } : null;
  })()`);

/** A click into the page. As with a person's, the page has the focus before the button comes up. */
const press = async (app: App, x: number, y: number) => {
  const mouse = (type: 'mousePressed' | 'mouseReleased') =>
    app.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
  await app.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x, y });
  await mouse('mousePressed');
  await succeeds(app.waitFor('document.activeElement.localName === "controlledframe"', 2000));
  mouse('mouseReleased').catch(() => {}); // done only when the page is answered, if it asks something
};

const succeeds = (attempt: Promise<unknown>) =>
  attempt.then(
    () => true,
    () => false,
  );

test('the person comments on the running app, and the maestro of a mission gets it', async () => {
  const { app, workspaceId, log } = await openProject({ maestro: [[{ say: 'Ready.' }], [{ say: 'On it.' }]] });
  const mission = { workspaceId, mode: 'free', squadId: null, brief: 'Look after the shop', maxUsd: null };
  const { id: missionId } = await app.evaluate(`evu.mission.create(${JSON.stringify(mission)})`);
  await app.evaluate(`evu.mission.start('${missionId}')`);

  await app.click('App');
  await app.click('App URL');
  await app.type(address);
  await app.click('Save and open');
  const box = await until('the page', () => pageBox(app));
  await app.waitFor(`document.querySelector('[aria-label="Address"]').value === '${address}'`);
  await app.click('Comment');
  await app.sees('Click an element on the page');
  const small = await until('the page beside the comments', async () => {
    const now = await pageBox(app);
    return now && now.width < box.width && now;
  });
  const write = async () => {
    await app.type('Make this green');
    await app.press('Enter');
    return (await app.text()).includes('#buy');
  };
  await until('the comment', async () => {
    await press(app, small.x + 90, small.y + 60); // too early, the page has nothing yet that takes it
    return succeeds(until('its field', write, 7000));
  });

  await app.click('Send to maestro');
  await until('the page to make room for the dialog', async () => !(await pageBox(app)));
  await app.click('Send');
  await app.sees('Sent 1 comment');
  const told = /\[Browser annotations\].*#1 \[element\] .*?screenshot: (\S+?\.png)/;
  await expect.poll(() => readFileSync(log, 'utf8')).toMatch(told);
  const [message, picture] = told.exec(readFileSync(log, 'utf8'))!;
  expect(message).toContain('selector: #buy');
  expect(existsSync(picture!)).toBe(true);

  await app.crash('Page.crash');
  await until('the page in the new window', () => pageBox(app));
});

test('the person answers what a page asks, and goes on in the page', async () => {
  const { app, workspaceId } = await openProject();
  const request = { workspaceId, adapter: 'browser', engine: 'browser' };
  const { id } = await app.evaluate(`evu.pane.create(${JSON.stringify(request)})`);
  await app.evaluate(`evu.browser.navigate('${id}', '${address}orders')`);
  const title = (expected: string) =>
    until(expected, async () => (await app.evaluate(`evu.browser.state('${id}')`)).title === expected);
  const { x, y } = await until('the page', () => pageBox(app));
  await until('the question', async () => {
    press(app, x + 20, y + 20).catch(() => {}); // a page that asks takes no further click; too early, it goes past
    return succeeds(app.sees('Delete order 7?', 4000));
  });
  expect(await app.evaluate('document.querySelectorAll("controlledframe").length')).toBe(1);
  await until('the focus on OK', () => app.evaluate('document.activeElement.innerText === "OK"'));
  await app.press('Enter');
  await app.sees('Why?');
  await until('the focus on the field', () => app.evaluate('document.activeElement.localName === "input"'));
  await app.type('Paid twice\r');
  await title('true, Paid twice');
  await until('the focus on the page', () => app.evaluate('document.activeElement.localName === "controlledframe"'));
  await app.press('Tab');
  await title('Tab');
  expect(await app.text()).not.toContain('Why?');
});

/** The browser's sandbox closes its processes to us, and to connections. */
const isInSandbox = (pid: number): boolean => {
  try {
    accessSync(`/proc/${pid}/fd`, constants.R_OK);
    return false;
  } catch {
    return true;
  }
};

test.runIf(process.platform === 'linux')('a hostile page reaches nothing of the app', async () => {
  const { app, workspaceId } = await openProject();
  const request = { workspaceId, adapter: 'browser', engine: 'browser' };
  const { id } = await app.evaluate(`evu.pane.create(${JSON.stringify(request)})`);
  const testPort = Number(readFileSync(`${app.folder}/data/browser/DevToolsActivePort`, 'utf8').split('\n')[0]);
  const processes = [app.pid, ...family(app.pid)].filter((pid) => !isInSandbox(pid));
  const ports = processes.flatMap(openAddresses).filter((at) => typeof at === 'number' && at !== testPort);
  expect(ports.length).toBeGreaterThan(0);
  const windows = async () => {
    const targets = (await (await fetch(`http://127.0.0.1:${testPort}/json`)).json()) as { type: string }[];
    return targets.filter(({ type }) => type === 'page' || type === 'app').length;
  };
  const before = await windows();
  await app.evaluate(`evu.browser.navigate('${id}', '${address}hostile#${ports.join()}')`);
  const title = async () => (await app.evaluate(`evu.browser.state('${id}')`)).title as string;
  await until('the end of its attempts', async () => (await title()).startsWith('Reached'));
  expect(await title()).toBe('Reached: own server');
  expect(await windows()).toBe(before);
});
