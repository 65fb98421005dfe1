import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { BrowserPaneService } from '../../src/main/browser/service.ts';
import { createToolKit } from '../../src/main/mcp/kit/index.ts';
import type { ToolServices } from '../../src/main/mcp/kit/services.ts';
import { browserTools } from '../../src/main/mcp/tools/browser.ts';
import { PaneRouter } from '../../src/main/panes/router.ts';
import { oneEngine } from '../../src/main/panes/testing.ts';
import { aWorkspace, testState } from '../../src/main/state/testing.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from './startBrowser.ts';

const button = (left: number, does: string) =>
  `<button style="position: absolute; left: ${left}px; top: 0; width: 100px; height: 40px" onclick="${does}">Go</button>`;

describe.skipIf(lacks('certificates'))('a maestro at a site that does not answer', () => {
  let browser: Browser;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());

  test('each step ends in time, with what became of it, and none comes late', async () => {
    const { origin, pages, requests, otherSite } = browser.site;
    pages['/slow'] = `<form action="/never">${button(0, '')}</form>` + button(200, "fetch('/second')");
    pages['/window'] = button(0, "window.open('/never')") + button(200, "fetch('/second')");
    pages['/hangs'] = button(0, "fetch('/pressed'); const end = Date.now() + 6000; while (Date.now() < end);");
    pages['/busy'] =
      `<script>onload = () => setTimeout(() => { for (const end = Date.now() + 1000; Date.now() < end; ); })</script>`;
    const panes = new BrowserPaneService(
      () => {},
      () => browser.window,
      { patienceMs: 3000 },
    );
    const router = new PaneRouter(oneEngine(panes));
    const workspace = aWorkspace();
    const { state } = testState({ workspaces: [workspace], activeWorkspaceId: workspace.id }, { panes: router });
    const tools = browserTools(createToolKit(state, { browserPanes: () => panes } as unknown as ToolServices));
    const context = { caller: 'maestro', missionId: null, paneId: null, botId: null, server: null } as const;
    const call = async (name: string, args: object): Promise<any> =>
      tools.find((tool) => tool.name === `browser_${name}`)!.handler(args as never, context);
    const { paneId } = await call('open', { url: `${origin}/window` });
    const click = (x: number) => call('click', { paneId, x, y: 20 });
    const waits = { code: 'PAGE_WAITS', message: expect.stringContaining('NOTHING was done') };

    expect(await click(50)).toMatchObject({ ok: true });
    expect(await click(250)).toMatchObject(waits);
    expect(await call('navigate', { paneId, url: `${origin}/slow` })).toMatchObject({ ok: true });
    expect(await click(50)).toMatchObject({ ok: true, note: expect.stringContaining('Do NOT repeat it') });
    expect(await click(250)).toMatchObject(waits);
    for (const step of ['read', 'screenshot'])
      expect((await call(step, { paneId })).message).toContain('still waits for its site');
    expect(await call('navigate', { paneId, url: `${otherSite}/never` })).toMatchObject({
      code: 'NAV_FAILED',
      message: expect.stringContaining('has stayed where it was'),
    });
    expect(await call('read', { paneId })).toMatchObject({ ok: true, url: `${origin}/slow` });
    expect(requests.map(({ path }) => path)).not.toContain('/second');

    for (const page of ['/busy', '/hangs'])
      expect(await call('navigate', { paneId, url: origin + page })).toMatchObject({ ok: true });
    expect(await click(50)).toMatchObject({ code: 'PAGE_WAITS', message: expect.stringContaining('Read it before') });
    await router.closeAll();
  });
});
