import { once } from 'node:events';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { BrowserAnnotateState } from '@halvek/shared/domain/browserAnnotation';
import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { withoutMenu } from '../../../test/support/menu.ts';
import { clickAsPerson, typeAsPerson, viewsOf } from '../../../test/support/person.ts';
import { Runtime } from '../../runtime/runtime.ts';
import { STUCK_MS, type Writer } from '../../runtime/hands.ts';
import type { View } from '../../runtime/view.ts';
import type { Window } from '../../runtime/window.ts';
import { browserHandlers } from './handlers.ts';
import { TypingRefusedError, TypingStoppedError } from './input.ts';
import { PaneRouter } from '../panes/router.ts';
import { oneEngine } from '../panes/testing.ts';
import type { BrowserPane } from './pane.ts';
import { probePage, takeScreenshot } from './reading.ts';
import { BrowserPaneService } from './service.ts';
import { followLanguage } from '../common/sentences.ts';

followLanguage(() => 'pt-BR');

const folder = mkdtempSync(path.join(tmpdir(), 'panes-'));
const downloads = path.join(folder, 'Baixados');
const icon =
  'iVBORw0KGgoAAAANSUhEUgAAAJAAAACQAQAAAADPPd8VAAAAGklEQVR42u3BMQEAAADCoPVPbQ0PoAAA4NcACrAAATGZd3oAAAAASUVORK5CYII=';

const at = (x: number, y: number) =>
  `style="position: absolute; left: ${x}px; top: ${y}px; width: 100px; height: 40px"`;
const pages: Record<string, string> = {
  '/shop': `<title>Shop</title><script>document.addEventListener('click', () => (document.title = 'clicked'))</script>
    <button id="buy" ${at(100, 100)} data-token="t">Buy now</button>
    <input type="password" name="pin" value="1234" title="Your code" ${at(300, 100)}>
    <a href="/cart?from=shop" ${at(100, 200)}>Cart</a><a href="/delete" ${at(300, 200)}>Old</a>`,
  '/cart': '<title>Cart</title>',
  '/moves-on': '<title>Moves on</title><script>onload = () => setTimeout(() => location.assign("/delete"))</script>',
  '/long': `<title>Long</title><style>body { height: 3000px; background: linear-gradient(#fff 1000px, #f0f 1000px) }</style>`,
  '/asks': `<title>Asks</title><script>
    const ask = () => (document.title = 'deleted: ' + confirm('Delete it?') + ', named: ' + prompt('Name?', 'Old'));
    </script><button onclick="ask()" ${at(0, 0)}>Now</button><button onclick="setTimeout(ask, 1500)" ${at(0, 100)}>Later</button>`,
  '/editor': `<title>Editor</title><textarea ${at(0, 0)}></textarea><script>
    onbeforeunload = (event) => document.querySelector('textarea').value && event.preventDefault()</script>`,
  '/post': `<title>Post</title><input ${at(0, 0)}><a href="/other" ${at(0, 100)}>Other</a>
    <button ${at(0, 300)}>Send</button><script>
    const editor = Object.assign(document.createElement('p'), { contentEditable: true });
    editor.style = 'position: absolute; left: 0; top: 200px; width: 100px; height: 40px; margin: 0';
    addEventListener('load', () => setTimeout(() => document.body.append(editor)));
    document.querySelector('button').onclick = async () => {
      await fetch('/save', { method: 'POST', body: JSON.stringify({ text: editor.innerText }) });
      document.querySelector('a').click();
    };
    navigation.onnavigate = (event) => {
      const { pathname } = new URL(event.destination.url);
      if (pathname === '/post/help') event.intercept({ handler: async () => void (document.title = 'Help') });
    }</script><a href="/post/help" ${at(0, 400)}>Help</a><a href="/export" ${at(0, 500)}>File</a>`,
  '/greets': '<title>Greets</title><script>alert("Too early"); setTimeout(alert, 500, "Welcome!")</script>',
  '/form': `<title>Form</title><form onsubmit="document.title = 'sent'; return false">
    <input ${at(0, 0)}><textarea ${at(0, 100)}></textarea></form>`,
  '/notes': `<title>Notes</title><a href="/other" ${at(0, 0)}>Other</a><textarea ${at(0, 100)}></textarea>
    <iframe srcdoc="<body contenteditable style='margin: 0; height: 40px'>" ${at(0, 200)}></iframe>`,
  '/files': `<title>Files</title><a href="/cart" download="invoice.txt" ${at(0, 0)}>Invoice</a>
    <a href="/export" ${at(0, 100)}>Export</a><a href="/slow" ${at(0, 200)}>Slow</a><p ${at(0, 300)}>Elsewhere</p>
    <a href="/slow" download ${at(0, 400)}>Save</a>`,
  '/eager': `<title>Eager</title><a href="/cart" download="unasked.txt"></a><input ${at(0, 0)}>
    <p ${at(0, 100)} onpointerenter="save()">Point here</p><p style="height: 3000px"><script>
    const save = () => document.querySelector('a').click();
    onscroll = () => save()</script>`,
  '/windows': `<title>Shop</title><input value="Kept" ${at(300, 0)}>
    <form action="/order" method="post" target="_blank"><button name="item" value="Chair" ${at(0, 0)}>Order</button></form>
    <a href="/ticket" target="_blank" ${at(0, 100)}>Ticket</a>
    <button onclick="const paper = window.open(''); paper.document.write(invoice); paper.document.close()" ${at(0, 200)}>Print</button>
    <button onclick="const later = window.open('about:blank'); setTimeout(() => (later.location = '/ticket'), 300)" ${at(0, 300)}>Get</button>
    <button onclick="window.open('about:blank'); window.open('javascript:alert(1)')" ${at(0, 400)}>Nothing</button>
    <button onclick="window.open('/sign-in')" ${at(0, 500)}>Connect</button>
    <script>const invoice = '<title>Invoice</title>Number 17'; onmessage = ({ data }) => (document.title = data)</script>`,
  '/sign-in': `<title>Sign in</title>
    <button onclick="opener.postMessage('Connected', '*'); window.close()" ${at(0, 0)}>Allow</button>`,
  '/next': `<a target="_blank" ${at(0, 0)}>Next</a><script>
    const number = Number(location.search.slice(1));
    document.querySelector('a').href = '?' + (number + 1);
    const unasked = window.open('/ticket');
    setInterval(() => { if (unasked.closed) document.title = 'Page ' + number; }, 10)</script>`,
  '/colours': `<title>Colours</title><input ${at(0, 0)}><button ${at(0, 100)}>Go</button>
    <select ${at(0, 200)}><option>Red</option><option>Dark green</option><option>Dark blue</option></select>
    <input readonly ${at(0, 300)}><input type="date" ${at(0, 400)}><my-tile tabindex="0" ${at(0, 500)}></my-tile>
    <div role="listbox" onkeydown="event.key === 'L' && lastChild.focus(); document.title += event.key;
      event.key === '!' && nextElementSibling.firstChild.focus()">
    <p role="option" tabindex="0" ${at(300, 0)}>Small</p><p role="option" tabindex="0">Large</p></div>
    <div role="listbox" onkeydown="document.title += ' other ' + event.key"><p role="option" tabindex="0">Red</p></div>
    <script>document.querySelector('my-tile').attachShadow({ mode: 'open' })</script>`,
  '/components': `<title>App</title><my-app></my-app><script>
    const define = (name, html) => customElements.define(name, class extends HTMLElement {
      connectedCallback() { this.attachShadow({ mode: 'open' }).innerHTML = html; }
    });
    define('my-button', '<button ${at(100, 100)}><slot></slot></button>');
    define('my-app', '<h1>Orders</h1><label for="in">Name</label><input id="in" ${at(300, 100)}>' +
      '<my-button onclick="document.title = \\'saved\\'">Save</my-button><a href="/cart" ${at(100, 200)}>Cart</a>' +
      '<pre></pre><textarea title="Code" ${at(300, 200)} onpaste="event.preventDefault(); ' +
      'previousSibling.append(event.clipboardData.getData(\\'text\\'))"></textarea>');</script>`,
};
/** Files that the site takes its time to make. */
const prepared: ServerResponse[] = [];
/** What a page has asked for by a window of its own. */
const windowRequests: string[] = [];
/** Where forms were sent. */
const orders: string[] = [];
const site = createServer((request, response) => {
  if (request.method === 'POST') orders.push(request.url!);
  if (request.url === '/ticket') windowRequests.push('GET ticket');
  if (request.url === '/order') request.on('data', (body) => windowRequests.push(`${request.method} ${body}`));
  if (request.url === '/lost') return void request.socket.end('no answer');
  if (request.url === '/slow') return void prepared.push(response);
  if (request.url === '/export') {
    response.setHeader('Content-Type', 'application/octet-stream');
    response.writeHead(200, { 'Content-Disposition': 'attachment; filename="../export.bin"', 'Content-Length': 1000 });
    return response.write('The rest never comes');
  }
  if (request.url === '/worker.js') {
    response.setHeader('Content-Type', 'text/javascript');
    return response.end(`onfetch = (event) => {
      const { url } = event.request;
      const headers = { 'Content-Type': url.endsWith('.txt') ? 'application/octet-stream' : 'text/html' };
      const editor = ${JSON.stringify(`${pages['/editor']}<a href="/offline" ${at(0, 100)}>Next</a>`)};
      const page = url.endsWith('/editor') ? editor : '<title>From the worker</title>';
      if (url.includes('/offline')) event.respondWith(new Response(page, { headers }));
    }`);
  }
  const page = pages[request.url!.split('?')[0]!];
  response.setHeader('Content-Type', 'text/html').end(page ?? '<title>Other</title>');
});

let runtime: Runtime;
let window: Window;
let views: View[];
let address: string;
let panes: BrowserPaneService;
let router: PaneRouter;
const events: PaneEvent[] = [];
const pushed: BrowserAnnotateState[] = [];
const vetting = {
  vetActivation: (_label: string, { href }: { href: string }) =>
    href.endsWith('/delete')
      ? { autoActivatable: false, refusal: 'destructive_term', href: '' }
      : { autoActivatable: true, refusal: null, href },
  vetRedirectHop: (url: string) => ({ allowed: !url.endsWith('/delete'), refusal: 'destructive_term' }),
};

/** A pane with a page, in full view. */
const open = async (page: string): Promise<BrowserPane> => {
  const id = `pane-${Math.random().toString(36).slice(2)}`;
  await router.create({ id, webAccountId: null } as Pane);
  const pane = panes.require(id);
  panes.setBounds(id, { x: 0, y: 0, width: 900, height: 600 }, true);
  expect(await pane.load(address + page)).toEqual({ ok: true, url: address + page });
  return pane;
};
/** As the tools of agents do. Gives whether the page wanted a file. */
const clickAsAgent = (pane: BrowserPane, x: number, y: number) =>
  pane.asAgent(() => pane.page().withoutFileDialog(() => pane.input.click(x, y)));
/** As a person does in Comment Mode. */
const comment = async (pane: BrowserPane, x: number, y: number, text: string) => {
  await pane.comments.setMode(true);
  await pane.input.click(x, y);
  await expect.poll(() => inPage(pane, 'document.activeElement.localName')).toBe('evu-annotations');
  await pane.input.type(text);
  await pane.input.press('Enter');
  await expect.poll(() => pane.comments.pins).toHaveLength(1);
};
const pinsShown = `globalThis[Symbol.for('evu.browserAnnotations.overlay')].pinCount()`;
const inPage = async (pane: BrowserPane, script: string) => pane.page().run(script, 'test');

/** From then on, it gives the pages below "/offline", and the browser asks us for none of them. */
const startWorker = (pane: BrowserPane) =>
  inPage(
    pane,
    `navigator.serviceWorker.register('/worker.js', { scope: '/offline' }).then((worker) => new Promise((resolve) => {
      const look = () => (worker.active ? resolve() : setTimeout(look, 20));
      look();
    }))`,
  );

beforeAll(async () => {
  process.env.PATH = withoutMenu(path.join(folder, 'bin'));
  process.env.XDG_CONFIG_HOME = folder;
  writeFileSync(path.join(folder, 'user-dirs.dirs'), `XDG_DOWNLOAD_DIR="${downloads}"\n`);
  const ui = path.join(folder, 'ui');
  mkdirSync(ui);
  writeFileSync(path.join(ui, 'index.html'), '<!doctype html><title>UI</title>');
  writeFileSync(path.join(ui, 'icon.png'), Buffer.from(icon, 'base64'));
  await once(site.listen(0, '127.0.0.1'), 'listening');
  address = `http://localhost:${(site.address() as AddressInfo).port}`;
  runtime = await Runtime.start({ folder: path.join(folder, 'browser'), ui, name: 'Test', headless: true });
  window = await runtime.openWindow({ bounds: { width: 1000, height: 700 }, answer: () => undefined });
  views = viewsOf(window);
  panes = new BrowserPaneService(
    (event) => events.push(event),
    () => window,
    {
      annotationsDir: path.join(folder, 'comments'),
      onAnnotateState: (state) => pushed.push(state),
      vetting: async () => vetting,
    },
  );
  router = new PaneRouter(oneEngine(panes));
});

afterAll(async () => {
  await runtime.close();
  site.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

test('a pane loads pages, tells of them, and goes back', async () => {
  const pane = await open('/shop');
  expect(await pane.load(`${address}/cart?secret=1`)).toMatchObject({ ok: true });
  await expect.poll(() => pane.state.canGoBack).toBe(true);
  expect(await pane.move('back')).toBe(true);
  await expect.poll(() => pane.state).toMatchObject({ url: `${address}/shop`, canGoBack: false, canGoForward: true });
  await expect.poll(() => pushed.at(-1)).toEqual(pane.state);

  expect(await pane.load('http://localhost:9/')).toMatchObject({ ok: false });
  expect(router.scrollback(pane.id)).toContain(`✓ Cart — ${address}/cart?secret=1\n`);
  expect(router.scrollback(pane.id)).toContain('✗ falhou: ERR_FAILED (-2) — http://localhost:9/\n');
  expect(pane.actions.slice(-2)).toEqual([`navigate ${address}/cart`, 'navigate http://localhost:9/']);
  await expect.poll(() => events.filter(({ paneId }) => paneId === pane.id).at(-1)).toMatchObject({ status: 'idle' });
  await expect.poll(() => router.panePids().find(({ paneId }) => paneId === pane.id)?.pid).toBeGreaterThan(0);
  expect(await pane.move('back')).toBe(true); // also from the browser's own page about the failure
  await expect.poll(() => pane.state.url).toBe(`${address}/shop`);
});

test('a key or button that means "back" leads back, unless the page has a use for it', async () => {
  const pane = await open('/shop');
  onTestFinished(() => router.close(pane.id));
  const typed = { paneId: pane.id, url: `${address}/cart` };
  expect(await browserHandlers(panes)['browser:navigate'](typed)).toMatchObject({ ok: true });
  const page = await pane.page().debug();
  const press = async (key: string, modifiers: number) => {
    const event = {
      key,
      code: key,
      modifiers,
      windowsVirtualKeyCode: { ArrowLeft: 37, ArrowRight: 39, F5: 116 }[key]!,
    };
    await page.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...event });
    await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  };
  expect(await pane.page().hasFocus()).toBe(true); // as after an address in any browser
  await press('ArrowLeft', 1);
  await expect.poll(() => pane.title).toBe('Shop');
  const event = { x: 50, y: 50, button: 'forward', clickCount: 1 } as const;
  await page.send('Input.dispatchMouseEvent', { type: 'mousePressed', ...event });
  await page.send('Input.dispatchMouseEvent', { type: 'mouseReleased', ...event });
  await expect.poll(() => pane.title).toBe('Cart');
  await pane.page().run(`onkeydown = (event) => event.preventDefault(); document.title = 'Busy'; 0`);
  await press('ArrowLeft', 1);
  await press('F5', 0);
  await pane.page().run('onkeydown = null; 0');
  expect(await pane.page().run('document.title')).toBe('Busy');
  await press('F5', 0);
  await expect.poll(() => pane.title).toBe('Cart');
});

test('the person is asked before they go back or close a page with text that is not saved', async () => {
  const pane = await open('/cart');
  const other = await open('/shop');
  for (const { id } of [pane, other]) onTestFinished(() => router.close(id));
  const question = () => pane.state.question;
  await pane.load(`${address}/editor`);
  expect(await panes.unsaved([pane.id, other.id])).toEqual([]);
  await pane.input.click(50, 20);
  await pane.input.type('Agent');
  expect([await panes.unsaved([pane.id, other.id]), await pane.holdsText()]).toEqual([['Editor'], false]);
  const toCart = `${address}/cart`;
  for (const leave of [
    () => pane.move('back'),
    () => pane.load(toCart, 'person'),
    () => router.send(pane.id, toCart, { byPerson: true }),
  ]) {
    const asked = Promise.withResolvers<void>();
    const left = pane.asAgent(async () => {
      const leaving = leave();
      await asked.promise;
      return leaving;
    });
    await expect.poll(question).toMatchObject({ kind: 'leave' });
    asked.resolve();
    await pane.asAgent(async () => {}); // leaves to the person what came of their step
    await pane.answer(question()!.id, false);
    await left;
  }
  await typeAsPerson(
    views.find(({ url }) => url.endsWith('/editor'))!,
    ' and person',
  );
  expect([await panes.unsaved([pane.id, other.id]), await pane.holdsText()]).toEqual([['Editor'], true]);

  const title = () => pane.state.title;
  for (const [leaves, shown] of [
    [false, 'Editor'],
    [true, 'Cart'],
  ] as const) {
    await pane.move('back');
    await expect.poll(question).toMatchObject({ kind: 'leave' });
    await pane.answer(question()!.id, leaves);
    await expect.poll(title).toBe(shown);
    const isStatus = ({ paneId, type }: PaneEvent) => paneId === pane.id && type === 'status';
    await expect.poll(() => events.findLast(isStatus)).toMatchObject({ status: 'idle' });
    expect(question()).toBeNull();
  }
});

test('a link asks before it costs a text that "Back" does not bring back', async () => {
  const pane = await open('/post');
  onTestFinished(() => router.close(pane.id));
  const view = views.at(-1)!;
  const press = (y: number) => clickAsPerson(view, 50, y);
  await expect.poll(() => inPage(pane, `document.querySelector('[contenteditable]') !== null`)).toBe(true);
  await press(20);
  await typeAsPerson(view, 'A line');
  await press(120);
  await expect.poll(() => pane.state.title).toBe('Other');
  await pane.move('back');
  await expect.poll(() => inPage(pane, `document.querySelector('[contenteditable]') !== null`)).toBe(true);

  await press(220);
  await typeAsPerson(view, 'A long text');
  const inFrame = (script: string) => inPage(pane, `frames[0]?.${script}`);
  await inPage(pane, `document.body.append(Object.assign(document.createElement('iframe'), { src: '/shop' }))`);
  await expect.poll(() => inFrame('document.title')).toBe('Shop');
  await inFrame(`location.assign('/other')`);
  await expect.poll(() => inFrame('document.title')).toBe('Other');
  await pane.move('back'); // only the frame goes
  await expect.poll(() => inFrame('document.title')).toBe('Shop');
  await press(420); // the page shows that itself
  await expect.poll(() => pane.state.title).toBe('Help');
  await press(520);
  await expect.poll(() => pane.state.downloads).toHaveLength(1);
  expect(pane.state.question).toBeNull();
  await pane.downloads.act(pane.state.downloads[0]!.id, 'cancel');
  await press(120);
  await expect.poll(() => pane.state.question).toMatchObject({ kind: 'leave' });
  await pane.answer(pane.state.question!.id, false);
  await expect.poll(() => inPage(pane, `document.querySelector('[contenteditable]').innerText`)).toBe('A long text');
  await press(320); // sends it, and leads on
  await expect.poll(() => pane.state.title).toBe('Other');
  expect(pane.state.question).toBeNull();
});

test('a click that leads on, but no script, asks before it costs the text of an editor in a frame', async () => {
  const pane = await open('/notes');
  onTestFinished(() => router.close(pane.id));
  const write = async () => {
    await views.at(-1)!.focus();
    await clickAsPerson(views.at(-1)!, 50, 220);
    await typeAsPerson(views.at(-1)!, 'A long text');
  };
  await write();
  await inPage(pane, `document.querySelector('a').click()`);
  await expect.poll(() => pane.state.title).toBe('Other');
  await pane.load(`${address}/notes`);
  await write();
  await inPage(pane, `document.querySelector('textarea').onclick = () => document.querySelector('a').click()`);
  await clickAsPerson(views.at(-1)!, 50, 120);
  await expect.poll(() => pane.state.question).toMatchObject({ kind: 'leave' });
});

test('"Back" asks also where a form has led to another page of the same address', async () => {
  const pane = await open('/post');
  onTestFinished(() => router.close(pane.id));
  await inPage(pane, `document.body.innerHTML = '<meta name="referrer" content="no-referrer"><form method="post">'`);
  await inPage(pane, 'document.forms[0].submit()');
  await expect.poll(() => inPage(pane, `document.querySelector('[contenteditable]') !== null`)).toBe(true);
  await clickAsPerson(views.at(-1)!, 50, 220);
  await typeAsPerson(views.at(-1)!, 'A long text');
  await pane.move('back');
  await expect.poll(() => pane.state.question).toMatchObject({ kind: 'leave' });
});

test('"Back" leads at once from a page that waits for a slow site, and asks again once that has been stopped', async () => {
  const pane = await open('/shop');
  onTestFinished(() => router.close(pane.id));
  await pane.load(`${address}/post`);
  const view = views.at(-1)!;
  await expect.poll(() => inPage(pane, `document.querySelector('[contenteditable]') !== null`)).toBe(true);
  await clickAsPerson(view, 50, 220);
  await typeAsPerson(view, 'A long text');
  const leadToSlowSite = async () => {
    await inPage(pane, `location.assign('/slow')`);
    await expect.poll(() => prepared.pop()).toBeDefined();
  };
  await leadToSlowSite();
  await view.stop();
  await pane.move('back');
  await expect.poll(() => pane.state.question).toMatchObject({ kind: 'leave' });
  await pane.answer(pane.state.question!.id, false);

  await leadToSlowSite();
  const begun = performance.now();
  await pane.move('back');
  await expect.poll(() => pane.state.title).toBe('Shop');
  expect(performance.now() - begun).toBeLessThan(2 * STUCK_MS); // the page itself answers nothing now
});

test('a page that objects is asked also where a service worker gives the next one', async () => {
  const pane = await open('/editor');
  onTestFinished(() => router.close(pane.id));
  await startWorker(pane);
  await pane.load(`${address}/offline/editor`);
  const view = views.at(-1)!;
  const question = () => pane.state.question;
  await clickAsPerson(view, 50, 20);
  await typeAsPerson(view, 'An hour of work');
  const ways = [
    () => pane.move('reload'),
    () => pane.move('back'),
    () => void pane.load(`${address}/offline`, 'person'),
    () => clickAsPerson(view, 50, 120),
  ];
  for (const leave of ways) {
    await leave();
    await expect.poll(question).toMatchObject({ kind: 'leave' });
    await pane.answer(question()!.id, false);
    await expect.poll(question).toBeNull();
  }
  expect(await inPage(pane, `document.querySelector('textarea').value`)).toBe('An hour of work');
  await clickAsPerson(view, 50, 120);
  await expect.poll(question).toMatchObject({ kind: 'leave' });
  await pane.answer(question()!.id, true);
  await expect.poll(() => pane.state.title).toBe('From the worker');
  expect(question()).toBeNull();
});

test.each(['/ordered', '/lost'])('a form is sent again to %s only when the person says so', async (to) => {
  const pane = await open('/shop');
  onTestFinished(() => router.close(pane.id));
  const question = () => pane.state.question;
  const isIdle = () =>
    expect.poll(() => events.findLast(({ paneId }) => paneId === pane.id)).toMatchObject({ status: 'idle' });
  const sent = () => orders.filter((path) => path === to).length;
  await inPage(pane, `document.body.innerHTML = '<form method="post" action="${to}">', document.forms[0].submit()`);
  await expect.poll(() => pane.state.url).toBe(address + to);
  await isIdle();
  for (const [again, times] of [
    [false, 1],
    [true, 2],
  ] as const) {
    await pane.move('reload');
    await expect.poll(question).toMatchObject({ kind: 'resend', url: address + to });
    expect(sent()).toBe(1);
    await pane.answer(question()!.id, again);
    await expect.poll(sent).toBe(times);
    await isIdle();
    expect(question()).toBeNull();
  }
  // Nor by the page itself. The person is asked, or an agent's step is told.
  void inPage(pane, 'location.reload()').catch(() => {});
  await expect.poll(() => question()?.kind ?? pane.takeObstacles().declined[0]?.kind).toBe('resend');
  expect(sent()).toBe(2);
  if (question()) await pane.answer(question()!.id, false);
  // Back sends nothing, so it asks nothing.
  await pane.load(`${address}/shop`);
  await isIdle();
  await pane.move('back');
  await expect.poll(() => pane.state.url).toBe(address + to);
  await isIdle();
  expect([sent(), question()]).toEqual([2, null]);
  // Their own new order is no repetition.
  await pane.load(`${address}/shop`);
  await pane.move('reload');
  await isIdle();
  await inPage(pane, `document.body.innerHTML = '<form method="post" action="${to}">', document.forms[0].submit()`);
  await expect.poll(sent).toBe(3);
});

test('nor is one that a service worker takes', async () => {
  const pane = await open('/shop');
  onTestFinished(() => router.close(pane.id));
  await startWorker(pane);
  const form = '<form method="post" action="/offline">';
  await inPage(pane, `document.body.innerHTML = '${form}', document.forms[0].submit()`);
  await expect.poll(() => pane.state.title).toBe('From the worker');
  const cameBy = () => inPage(pane, `performance.getEntriesByType('navigation')[0].type`);
  await clickAsPerson(views.at(-1)!, 50, 300);
  for (const again of [false, true]) {
    await pane.move('reload');
    await expect.poll(() => pane.state.question).toMatchObject({ kind: 'resend', url: `${address}/offline` });
    expect(await cameBy()).toBe('navigate');
    await pane.answer(pane.state.question!.id, again);
  }
  await expect.poll(cameBy).toBe('reload');
  await pane.load(`${address}/offline`);
  await pane.move('reload');
  await expect.poll(cameBy).toBe('reload');
  expect(pane.state.question).toBeNull();
});

test('a page is loaded anew while the next one does not come', async () => {
  const pane = await open('/shop');
  onTestFinished(() => router.close(pane.id));
  await inPage(pane, 'globalThis.isOld = true, location.assign("/slow")');
  await expect.poll(() => prepared.pop()).toBeDefined();
  await pane.move('reload');
  await expect.poll(() => inPage(pane, 'String(globalThis.isOld)')).toBe('undefined');
  expect(pane.state.url).toBe(`${address}/shop`);
});

test('a prompt leaves no page in which the person types, and none that it may not leave by then', async () => {
  const pane = await open('/cart');
  onTestFinished(() => router.close(pane.id));
  await typeAsPerson(views.at(-1)!, 'x');
  expect(await router.send(pane.id, `${address}/form`, { mayBegin: () => pane.personTypes })).toBe('takenBack');
  expect(await router.send(pane.id, `${address}/form`)).toBe('taken');
});

test('what a service worker gives costs no text of the person’s, and comes in new windows, too', async () => {
  const pane = await open('/notes');
  onTestFinished(() => router.close(pane.id));
  await startWorker(pane);
  await clickAsPerson(views.at(-1)!, 50, 120);
  await typeAsPerson(views.at(-1)!, 'half a word');
  const go = (page: string) => pane.asAgent(() => pane.load(address + page));
  expect(await go('/offline')).toMatchObject({ ok: false, keeps: 'person' });
  expect(await go('/./notes#end')).toMatchObject({ ok: true });
  const anew = () => pane.load(`${address}/notes#anew`, 'agent', null, true);
  expect(await pane.asAgent(anew)).toMatchObject({ ok: true });
  expect(await inPage(pane, `document.querySelector('textarea').value`)).toBe('half a word');
  await inPage(pane, `document.querySelector('textarea').value = ''`);
  expect(await go('/offline')).toMatchObject({ ok: true });
  await expect.poll(() => pane.state.title).toBe('From the worker');

  await pane.load(`${address}/shop`);
  await inPage(pane, `document.querySelector('a').href = '/offline'`);
  const page = await pane.page().debug();
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await page.send('Input.dispatchMouseEvent', { type, x: 150, y: 220, button: 'left', clickCount: 1, modifiers: 2 });
  await expect.poll(() => pane.state.title).toBe('From the worker'); // in a window, as Ctrl was held
  expect(pane.page()).not.toBe(views.at(-1));
});

test('a page that computes for long is asked whether it holds text, and goes on', async () => {
  const pane = await open('/form');
  onTestFinished(() => router.close(pane.id));
  await inPage(pane, `document.querySelector('textarea').focus()`);
  await typeAsPerson(views.at(-1)!, 'half a word');
  await inPage(
    pane,
    `void setTimeout(() => { for (const end = Date.now() + 5000; Date.now() < end;); document.title = 'Done' })`,
  );
  expect(await pane.holdsText()).toBe(true);
  await expect.poll(() => pane.state.title).toBe('Done');
});

test('of an endless title, a window and an agent get the beginning', async () => {
  const pane = await open('/shop');
  onTestFinished(() => router.close(pane.id));
  const beginning = `${'x'.repeat(299)}\ufffd`; // half an emoji would make a request to a model invalid
  await inPage(pane, `void (document.title = 'x'.repeat(299) + '🙂'.repeat(2e6))`);
  await expect.poll(() => pane.state.title).toBe(beginning);
  expect(await probePage(pane)).toMatchObject({ title: beginning });
});

test('a page waits for the person, but never an agent for the page', async () => {
  const pane = await open('/asks');
  const title = () => expect.poll(() => pane.state.title);
  const question = () => pane.state.question;
  expect(await pane.asAgent(() => pane.input.click(50, 20))).toBe(true);
  await title().toBe('deleted: false, named: null');
  expect(pane.takeObstacles().declined.map(({ text }) => text)).toEqual(['Delete it?', 'Name?']);

  await pane.load(`${address}/cart`);
  await pane.move('back');
  await title().toBe('Asks');
  await expect.poll(() => events.filter(({ paneId }) => paneId === pane.id).at(-1)).toMatchObject({ status: 'idle' });
  await pane.input.click(50, 120);
  await expect.poll(question).toMatchObject({ kind: 'confirm', url: `${address}/asks`, text: 'Delete it?' });
  const { id: first } = question()!;
  const goesOn = pane.answer(first, true);
  await expect.poll(question).toMatchObject({ kind: 'prompt', suggestion: 'Old' });
  await pane.answer(first, true, 'meant for the first question');
  await pane.answer(question()!.id, true, 'New');
  await goesOn;
  await title().toBe('deleted: true, named: New');

  await pane.input.click(50, 120);
  await expect.poll(question).not.toBeNull();
  expect(await clickAsAgent(pane, 500, 500)).toBe(false);
  expect(await probePage(pane)).toMatchObject({ title: 'deleted: false, named: null' });
  await expect.poll(() => pushed.at(-1)).toMatchObject({ paneId: pane.id, question: null });

  expect(await pane.load(`${address}/greets`)).toMatchObject({ ok: true });
  await expect.poll(question).toMatchObject({ kind: 'alert', text: 'Welcome!' });
  expect(await pane.load(`${address}/cart`)).toMatchObject({ ok: true });
  expect(question()).toBeNull();
});

test('a window that a page opens takes its place, with what it was sent, and leads back', async () => {
  const pane = await open('/cart');
  onTestFinished(() => router.close(pane.id));
  await pane.load(`${address}/windows`);
  const press = (y: number) => clickAsPerson(pane.page(), 50, y + 20);
  const seen = () => pane.title;
  for (const [y, title, requests] of [
    [0, 'Other', ['POST item=Chair']],
    [100, 'Other', ['GET ticket']],
    [200, 'Invoice', []],
    [300, 'Other', ['GET ticket']],
  ] as const) {
    await press(y);
    await expect.poll(seen).toBe(title);
    expect(windowRequests.splice(0)).toEqual(requests);
    expect(pane.state.canGoBack).toBe(true);
    await pane.move('back');
    await expect.poll(seen).toBe('Shop');
  }
  await press(400);
  const connect = async () => {
    await press(500);
    return vi.waitUntil(() => seen() === 'Sign in', { timeout: 2000 }).catch(() => false);
  };
  await expect.poll(connect).toBe(true); // a click just as an empty window gets its place is lost
  await press(0);
  await expect.poll(seen).toBe('Connected');
  expect(pane.state.canGoBack).toBe(true); // to the page before it
});

test('each click can open a window, and a page none by itself', async () => {
  const pane = await open('/next?1');
  onTestFinished(() => router.close(pane.id));
  await pane.page().takeOver();
  const now = performance.now.bind(performance);
  const later = vi.spyOn(performance, 'now').mockImplementation(() => now() + 6000); // an agent's step counts for a while
  await pane.page().run(`void window.open('/ticket')`, 'app');
  later.mockRestore();
  for (let number = 2; number <= 12; number++) {
    await clickAsPerson(pane.page(), 50, 20);
    await expect.poll(() => pane.title).toBe(`Page ${number}`);
  }
  expect(windowRequests).toEqual([]);
});

test('the person comments on an element, and the page notices nothing', async () => {
  const pane = await open('/shop');
  await comment(pane, 150, 120, 'Make it green');
  const [pin] = pane.comments.pins;
  expect(pin).toMatchObject({
    index: 1,
    comment: 'Make it green',
    pageUrl: `${address}/shop`,
    rect: { x: 100, y: 100, width: 100, height: 40 },
    element: { selector: '#buy', text: 'Buy now', html: expect.stringContaining('data-token="[REDACTED]"') },
  });
  expect(existsSync(pin!.screenshotPath!)).toBe(true);
  expect(pane.state.title).toBe('Shop');

  // A page can neither write comments nor see the marks of others.
  await pane.load(`${address}/cart`);
  const forged = `console.log('__EVU_ANNOT__:${'0'.repeat(32)}:' + JSON.stringify(${JSON.stringify(pin)}))`;
  await inPage(
    pane,
    `document.head.append(Object.assign(document.createElement('script'), { text: ${JSON.stringify(forged)} }))`,
  );
  expect(await pane.page().run(pinsShown, 'comments')).toBe(0);
  await pane.move('back');
  await expect
    .poll(() =>
      pane
        .page()
        .run(pinsShown, 'comments')
        .catch(() => {}),
    )
    .toBe(1);
  expect(pane.comments.pins).toHaveLength(1);
  expect([await pane.holdsText(), await panes.unsaved([pane.id])]).toEqual([true, ['Shop']]);

  pane.comments.remove(pin!.id);
  expect(pane.comments.pins).toEqual([]);
  expect([await pane.holdsText(), await panes.unsaved([pane.id])]).toEqual([false, []]);
  await expect.poll(() => existsSync(pin!.screenshotPath!)).toBe(false);
  expect(() => pane.comments.remove(pin!.id)).toThrow(expect.objectContaining({ code: 'NOT_FOUND' }));
});

test('an agent reads the page without what was typed, and clicks what it read', async () => {
  const pane = await open('/shop');
  await inPage(pane, `document.querySelector('input').type = 'button'`);
  const page = await probePage(pane);
  expect(page).toMatchObject({
    title: 'Shop',
    clickables: [
      { label: 'Buy now', x: 150, y: 120 },
      { label: 'Your code' },
      { label: 'Cart', x: 150, y: 220 },
      { label: 'Old' },
    ],
  });
  expect(await pane.input.click(150, 120, () => false)).toBe(false);
  expect(await inPage(pane, 'document.title')).toBe('Shop');
  expect(await pane.input.click(150, 120)).toBe(true);
  expect(await inPage(pane, 'document.title')).toBe('clicked');
  const shot = await takeScreenshot(pane);
  expect(existsSync(shot)).toBe(true);
  rmSync(shot);
});

test.runIf(process.platform === 'linux')(
  'what the person downloads is saved, and nothing that an agent clicks',
  async () => {
    const addView = vi.spyOn(window, 'addView');
    const pane = await open('/files');
    onTestFinished(() => router.close(pane.id));
    const page = await (await addView.mock.results[0]!.value).debug();
    const press = async (y: number) => {
      for (const type of ['mousePressed', 'mouseReleased'])
        await page.send('Input.dispatchMouseEvent', { type, x: 50, y, button: 'left', clickCount: 1 });
    };
    const shown = () => pane.state.downloads.map(({ name, state }) => `${state} ${name}`);

    await clickAsAgent(pane, 50, 20);
    await expect.poll(() => pane.takeObstacles().gaveFile).toBe(true);
    expect(shown()).toEqual(['refused cart']);
    await press(20);
    await expect.poll(shown).toEqual(['saved invoice.txt']);
    await press(20);
    await expect.poll(shown).toContain('saved invoice (1).txt');
    await press(120);
    await expect.poll(shown).toContainEqual(expect.stringMatching(/^running .*export.bin$/));
    await pane.downloads.act(pane.state.downloads.at(-1)!.id, 'cancel');
    await expect.poll(shown).toContainEqual(expect.stringMatching(/^canceled .*export.bin$/));
    await expect.poll(() => readdirSync(downloads).toSorted()).toEqual(['invoice (1).txt', 'invoice.txt']);

    // The page is still there, also when the address itself is a file.
    expect(await pane.load(`${address}/export`)).toEqual({ ok: true, url: `${address}/files` });
    const byAgent = pane.asAgent(() => pane.load(`${address}/export`));
    expect(await byAgent).toMatchObject({ ok: false, message: expect.stringContaining('a file to download') });
    await expect.poll(shown).toContain('refused export');
    expect(pane.takeObstacles().gaveFile).toBe(false); // it has just been told
    expect(await router.send(pane.id, `${address}/export`)).toBe('takenBack'); // an agent's, unless the person is named

    await startWorker(pane);
    await inPage(pane, `Object.assign(document.querySelectorAll('a')[1], { href: '/offline.txt', target: '_blank' })`);
    await press(120);
    await expect.poll(shown).toContain('saved offline.txt');
  },
);

test('a file that comes late is the wish of whose click has asked for it', async () => {
  const pane = await open('/files');
  onTestFinished(() => router.close(pane.id));
  const view = views.at(-1)!;
  /** A page that is about to be left answers a click only when it is clear where to. */
  const click = async (by: Writer, y: number) => {
    const done = by === 'agent' ? clickAsAgent(pane, 50, y) : clickAsPerson(view, 50, y);
    done.catch(() => {});
    await expect.poll(() => view.downloads.hand).toBe(by);
  };
  const shown = () => pane.state.downloads.map(({ name, state }) => `${state} ${name}`);
  const give = async (name: string) => {
    await expect.poll(() => prepared.length).toBe(1);
    return () =>
      prepared
        .pop()!
        .writeHead(200, { 'Content-Disposition': `attachment; filename="${name}"` })
        .end('File');
  };
  await click('person', 220);
  const givePersons = await give('report.txt');
  await click('agent', 320);
  givePersons();
  await expect.poll(shown).toEqual(['saved report.txt']);
  await click('agent', 220);
  const giveAgents = await give('secret.txt');
  await click('person', 320);
  giveAgents();
  await expect.poll(shown).toEqual(['saved report.txt', 'refused slow']);
  await click('person', 420); // as the agent has asked them to
  (await give('theirs.txt'))();
  await expect.poll(shown).toEqual(['saved report.txt', 'saved theirs.txt']);
});

test('what a page begins to save where an agent only points or scrolls is not the person’s wish', async () => {
  const pane = await open('/eager');
  onTestFinished(() => router.close(pane.id));
  for (const step of [() => pane.input.click(50, 120), () => pane.input.scroll(300)]) {
    await clickAsPerson(views.at(-1)!, 50, 20);
    await step();
    await expect.poll(() => pane.takeObstacles().gaveFile).toBe(true);
  }
  expect(pane.state.downloads.map(({ name, state }) => `${state} ${name}`)).toEqual(['refused cart']);
});

test('other users of the machine cannot read a screenshot', async () => {
  const pane = await open('/cart');
  vi.stubEnv('TMPDIR', folder); // an earlier run has made the usual folder
  onTestFinished(() => void vi.unstubAllEnvs());
  const shot = await takeScreenshot(pane);
  expect([path.join(folder, 'evu-shots'), shot].map((made) => statSync(made).mode & 0o777)).toEqual([0o700, 0o600]);
});

test('an agent scrolls, and sees what is there then', async () => {
  const pane = await open('/long');
  panes.setBounds(pane.id, { x: 0, y: 0, width: 900, height: 600 }, false); // the person looks at something else
  await pane.input.scroll(600);
  expect(await inPage(pane, 'scrollY')).toBe(600);
  const shot = await takeScreenshot(pane);
  const picture = `data:image/png;base64,${readFileSync(shot, 'base64')}`;
  rmSync(shot);
  const colours = `(async () => {
    const image = Object.assign(new Image(), { src: '${picture}' });
    await image.decode();
    const canvas = new OffscreenCanvas(900, 600).getContext('2d');
    canvas.drawImage(image, 0, 0);
    return [image.height, ...[390, 410].map((y) => canvas.getImageData(10, y, 1, 1).data.join())];
  })()`;
  expect(await inPage(pane, colours)).toEqual([600, '255,255,255,255', '255,0,255,255']);
});

test('a link is followed only while it is what was read, and leads where it may', async () => {
  const pane = await open('/shop');
  const follow = async (label: string, change = '') => {
    const { clickables } = await probePage(pane);
    const index = clickables.findIndex((clickable) => clickable.label === label);
    const { x, y, fp, facts } = clickables[index]!;
    if (change) await inPage(pane, change);
    return pane.activateVerified({ index, x, y, fp, href: facts.href });
  };
  const link = `document.querySelector('a')`;
  expect(await follow('Cart', `${link}.href = '/delete'`)).toMatchObject({ ok: false, reason: 'changed' });
  await inPage(pane, `${link}.href = '/cart'`);
  const cover = `document.body.insertAdjacentHTML('beforeend', '<p style="position: fixed; inset: 0">')`;
  expect(await follow('Cart', cover)).toMatchObject({ ok: false, reason: 'covered' });
  await inPage(pane, `document.querySelector('p').remove()`);
  expect(await follow('Old')).toMatchObject({ ok: false, reason: 'destructive_term' });
  expect(await follow('Cart')).toEqual({ ok: true, url: `${address}/cart` });

  await pane.load(`${address}/shop`);
  await inPage(pane, `${link}.href = '/moves-on'`);
  expect(await follow('Cart')).toEqual({ ok: false, reason: 'redirect_refused', moved: true });
  expect(await inPage(pane, 'document.title')).toBe('Moves on');

  const closing = router.close(pane.id);
  const any = { index: 0, x: 0, y: 0, fp: '', href: null };
  expect(await pane.activateVerified(any)).toEqual({ ok: false, reason: 'no_pane', moved: false });
  await closing;
});

test('what web components draw is read, used and commented as all else', async () => {
  const pane = await open('/components');
  onTestFinished(() => router.close(pane.id));
  const { text, clickables } = await probePage(pane);
  expect(text).toBe('Orders\nName\nSave\nCart');
  expect(clickables.map(({ label, x, y }) => [label, x, y])).toEqual([
    ['Name', 350, 120],
    ['Save', 150, 120],
    ['Cart', 150, 220],
    ['Code', 350, 220],
  ]);
  await pane.input.click(350, 220);
  expect(await pane.input.type('one\ntwo', { manyLines: true })).toBe(true);
  await pane.input.click(350, 120);
  await pane.input.type('Ann');
  const app = `document.querySelector('my-app').shadowRoot`;
  expect(await inPage(pane, `${app}.querySelector('input').value`)).toBe('Ann');
  await pane.input.click(150, 120);
  expect(await inPage(pane, 'document.title')).toBe('saved');

  await comment(pane, 150, 220, 'Larger');
  expect(pane.comments.pins[0]!.element).toMatchObject({ selector: 'my-app >>> a', text: 'Cart' });
  await pane.comments.setMode(false);

  const index = clickables.findIndex(({ label }) => label === 'Cart');
  const { x, y, fp, facts } = clickables[index]!;
  const follow = () => pane.activateVerified({ index, x, y, fp, href: facts.href });
  await inPage(
    pane,
    `${app}.append(Object.assign(document.createElement('p'), { style: 'position: fixed; inset: 0' }))`,
  );
  expect(await follow()).toMatchObject({ reason: 'covered' });
  await inPage(pane, `${app}.lastChild.remove()`);
  expect(await follow()).toEqual({ ok: true, url: `${address}/cart` });
});

test('text is typed whole, and a line break never sends a form', async () => {
  const pane = await open('/form');
  const values = () => inPage(pane, `[...document.querySelectorAll('input, textarea')].map(({ value }) => value)`);
  await pane.input.click(50, 120);
  const typing = pane.input.type('😀'.repeat(40));
  const [, broken] = await Promise.all([
    typing,
    pane.input.type('a\r\nb', { manyLines: true }),
    pane.input.type('\nc'),
  ]);
  expect(broken).toBe(true);
  expect(await values()).toEqual(['', `${'😀'.repeat(40)}a\nb\nc`]);

  await pane.input.click(50, 20);
  const progress: number[] = [];
  expect(
    await pane.input.type(`(É "${'😀'.repeat(40)}"\r\n1.5)`, { onProgress: (typed) => progress.push(typed) }),
  ).toBe(true);
  expect(progress).toEqual([60, 90]);
  await expect(pane.input.type('c\r\nd', { manyLines: true })).rejects.toThrow(TypingRefusedError);
  await expect(pane.input.type('x', { signal: AbortSignal.abort() })).rejects.toThrow(TypingStoppedError);
  expect(await values()).toEqual([`(É "${'😀'.repeat(40)}" 1.5)`, expect.anything()]);
  expect(await inPage(pane, 'document.title')).toBe('Form');
  await pane.input.press('Enter');
  await expect.poll(() => inPage(pane, 'document.title')).toBe('sent');
});

test('an agent adds to what the person writes only where it has clicked', async () => {
  const pane = await open('/notes');
  onTestFinished(() => router.close(pane.id));
  const texts = `[document.querySelector('textarea').value, frames[0].document.body.innerText]`;
  for (const [y, written] of [
    [120, ['half!', '']],
    [220, ['half!', 'half!']],
  ] as const) {
    await clickAsPerson(views.at(-1)!, 90, y);
    await expect(pane.input.type('lost')).rejects.toThrow(TypingRefusedError);
    await typeAsPerson(views.at(-1)!, 'half');
    await expect(pane.input.type('lost')).rejects.toThrow(TypingRefusedError);
    await pane.input.scroll(10);
    await expect(pane.input.press('Enter')).rejects.toThrow(TypingRefusedError);
    await expect(pane.input.type('lost')).rejects.toThrow(TypingRefusedError);
    await pane.input.click(90, y);
    await pane.input.type('!');
    await expect.poll(() => inPage(pane, texts)).toEqual(written);
  }
});

test('typed text goes to what has the focus, and not to the box that had it before', async () => {
  const pane = await open('/colours');
  const values = () => inPage(pane, `[...document.querySelectorAll('input, select')].map(({ value }) => value)`);
  await pane.input.click(50, 20);
  await pane.input.type('mine');
  for (const [y, why] of [
    [120, 'Click a text field'],
    [320, 'Click a text field'],
    [420, 'only be set by the user'],
    [520, 'Click a text field'],
  ] as const) {
    await pane.input.click(50, y);
    await expect(pane.input.type('2026')).rejects.toThrow(why);
  }
  await pane.input.click(50, 220);
  await pane.input.type('Dark b');
  await pane.input.press('Enter');
  await expect.poll(values).toEqual(['mine', 'Dark blue', '', '']);
  await pane.input.click(350, 20);
  await pane.input.type('Large');
  expect(await inPage(pane, 'document.title + document.activeElement.innerText')).toBe('ColoursLargeLarge');
  await expect(pane.input.type('!Re')).rejects.toThrow('The focus has left');
  expect(await inPage(pane, 'document.title')).toBe('ColoursLarge!');
});

test('a page that was lost with its window comes back, with its comments', async () => {
  const pane = await open('/shop');
  await comment(pane, 150, 120, 'Keep this');
  window.once('loaded', () => void panes.restorePages());
  await window.reload();
  await expect.poll(() => inPage(pane, 'document.title').catch(() => {})).toBe('Shop');
  expect(pane.takesInput).toBe(true);
  await expect
    .poll(() =>
      pane
        .page()
        .run(pinsShown, 'comments')
        .catch(() => {}),
    )
    .toBe(1);
});

test('without a window a pane says so, and a pane that is not there is no error', async () => {
  const sink = vi.fn<(event: PaneEvent) => void>();
  const homeless = new BrowserPaneService(sink, () => null);
  const { scrollback } = await homeless.create({ id: 'p', webAccountId: null } as Pane);
  expect(sink.mock.calls.map(([event]) => event.type)).toEqual(['error', 'status']);
  expect([homeless.find('p'), scrollback]).toEqual([undefined, '']);
  expect(() => homeless.require('p')).toThrow(expect.objectContaining({ code: 'NO_PANE' }));
});
