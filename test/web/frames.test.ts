import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { BrowserPaneService } from '../../src/main/browser/service.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from './startBrowser.ts';

const controls = (more = '') => `<body style="margin: 0">
  <button style="width: 100px; height: 40px" onclick="fetch('/clicked' + location.pathname)">Pay</button>
  <input style="position: absolute; left: 100px; top: 0; height: 34px" onkeydown="fetch('/key' + location.pathname + '/' + event.key)"
    oninput="fetch('/text' + location.pathname + '/' + value)">${more}`;
const frame = (src: string, top: number, style = '') =>
  `<iframe src="${src}" style="position: absolute; left: 0; top: ${top}px; width: 300px; height: 100px; border: 0; ${style}"></iframe>`;

describe.skipIf(lacks('certificates'))('an agent’s hands in the frames of a page', () => {
  let browser: Browser;
  let panes: BrowserPaneService;
  beforeAll(async () => {
    browser = await startBrowser();
    const { origin, otherSite, pages } = browser.site;
    pages['/inner'] = pages['/deep'] = pages['/scaled'] = controls();
    pages['/shop'] = controls(frame('/inner', 50));
    pages['/bank'] = controls(frame(`${origin}/deep`, 50));
    pages['/frames'] = `<body style="margin: 0; height: 3000px">
      ${controls()}${frame('/shop', 1000)}${frame(`${otherSite}/bank`, 1100)}
      ${frame(`${otherSite}/scaled`, 1310, 'border: 5px solid; padding: 5px; transform: scale(2); transform-origin: 0 0')}`;
    panes = new BrowserPaneService(
      () => {},
      () => browser.window,
    );
  });
  afterAll(() => browser.close());

  test.for([false, true])('each click, key and text arrives where it is aimed, shown: %s', async (isShown) => {
    const { origin, requests } = browser.site;
    const id = `shown ${isShown}`;
    const running = await panes.create({ id, webAccountId: null } as never);
    const pane = panes.require(id);
    panes.setBounds(id, { x: 0, y: 0, width: 900, height: 680 }, isShown);
    await pane.load(`${origin}/frames`);
    requests.length = 0;
    const reaches = (path: string) => vi.waitFor(() => expect(requests.map((one) => one.path)).toContain(path), 5000);

    await pane.input.click(150, 20);
    await pane.input.type('first');
    await reaches('/text/frames/first');
    await pane.page().run('scrollTo(0, 1000)');
    const places = { shop: [0, 1], inner: [50, 1], bank: [100, 1], deep: [150, 1], scaled: [330, 2] } as const;
    for (const [name, [top, scale]] of Object.entries(places)) {
      await pane.input.click(50 * scale, top + 20 * scale);
      await reaches(`/clicked/${name}`);
      await pane.input.click(150 * scale, top + 15 * scale);
      await pane.input.type(name);
      await reaches(`/text/${name}/${name}`);
      await pane.input.press('Enter');
      await reaches(`/key/${name}/Enter`);
    }
    expect(requests.filter(({ path }) => path.startsWith('/text/frames/'))).toHaveLength(5); // "first"
    await running.close!(false);
  });

  test('a frame that has the focus and answers nothing keeps no click from the page around it', async () => {
    const { origin, otherSite, pages, requests } = browser.site;
    pages['/list'] = `<select style="display: block; width: 90px; height: 40px"><option>One<option>Two</select>
      <script>onmessage = () => { for (;;); }</script>`;
    pages['/around'] = controls(frame(`${otherSite}/list`, 50));
    const running = await panes.create({ id: 'stuck', webAccountId: null } as never);
    const pane = panes.require('stuck');
    await pane.load(`${origin}/around`);
    await pane.input.click(50, 75);
    await expect(pane.input.type('Two')).rejects.toThrow('only be set by the user');

    await pane.page().run('frames[0].postMessage(0, "*")');
    await pane.input.click(50, 20);
    await expect.poll(() => requests.map(({ path }) => path)).toContain('/clicked/around');
    await running.close!(false);
  });
});
