/** The web service and its tools over a real browser and a real site, without the rest of the app. */
import { randomUUID } from 'node:crypto';
import { vi } from 'vitest';
import * as links from '../../src/main/actionSafety/links.ts';
import { BrowserPaneService } from '../../src/main/browser/service.ts';
import { createToolKit } from '../../src/main/mcp/kit/index.ts';
import type { ToolServices } from '../../src/main/mcp/kit/services.ts';
import { PaneRouter } from '../../src/main/panes/router.ts';
import { oneEngine } from '../../src/main/panes/testing.ts';
import { aWorkspace, testState } from '../../src/main/state/testing.ts';
import { createWebSessionService } from '../../src/main/web/service.ts';
import { webActTools } from '../../src/main/web/tools/acting.ts';
import { webCardTools } from '../../src/main/web/tools/cards.ts';
import { webReadingTools } from '../../src/main/web/tools/reading.ts';
import type { View } from '../../src/runtime/view.ts';
import type { Window } from '../../src/runtime/window.ts';
import { clickAsPerson, typeAsPerson, viewsOf } from '../support/person.ts';
import type { Browser } from './startBrowser.ts';

/** A fresh state with one account at that site, in which the bot "ada" may do everything. */
export const webOver = ({ site, runtime, window, file }: Browser) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  site.requests.length = 0;
  const windows: Window[] = [];
  const views: View[][] = [];
  const panes = new BrowserPaneService(
    () => {},
    () => window,
    {
      vetting: async () => links,
      accounts: {
        openWindow: (options) =>
          runtime.openWindow({
            ...options,
            opened: (own) => {
              windows.push(own);
              views.push(viewsOf(own));
            },
          }),
        labelOf: () => '',
        onWindowClosed: (paneId) => void state.panes.closePane(paneId),
      },
    },
  );
  const router = new PaneRouter(oneEngine(panes));
  const workspace = aWorkspace();
  const { state } = testState({ workspaces: [workspace], activeWorkspaceId: workspace.id }, { panes: router });
  const guards = Object.assign(state.web.webSessionGuards(), { probeSettleMs: 100 });
  const web = createWebSessionService(state, {
    panes,
    getWindow: () => window,
    removeProfile: (profile) => runtime.removeProfile(profile),
  });
  const addAccount = (label: string) =>
    web.accounts.create({ label, site: site.origin }, { kind: 'user', botId: null }).id;
  const accountId = addAccount('Club');
  web.accounts.update(accountId, { actionsAllowed: true });
  web.setGrant('ada', accountId, 'always');

  const turn = {
    conversationId: 'chat',
    runId: randomUUID(),
    delegationId: null,
    chain: [],
    depth: 0,
    signal: new AbortController().signal,
  };
  const services = {
    images: () => ({ pathOf: async (_scope: unknown, id: string) => (id === 'icon' ? file('ui/icon.png') : null) }),
    botImages: () => ({ resolve: () => ({ bot: { id: 'ada' }, ...turn }) }),
  } as unknown as ToolServices;
  const host = {
    port: async () => web.tools,
    hasDecisions: () => state.ovix !== null,
    records: state.web,
    liveTurn: (botId: string) => ({ botId, ...turn }),
  };
  const tools = [
    ...webReadingTools(host),
    ...webActTools(host, createToolKit(state, services)),
    ...webCardTools(host, state),
  ];
  const call = async (name: string, args: object = {}, botId = 'ada'): Promise<any> => {
    const tool = tools.find((one) => one.name === `web_${name}`)!;
    const context = { caller: 'bot', botId, server: 'evu-web', missionId: null, paneId: null } as const;
    return tool.handler(tool.input.parse({ accountId, ...args }) as never, context);
  };
  /** The control with this name in a list. */
  const aim = ({ page, stateToken }: { page: string; stateToken: string }, name: string) => {
    const line = page.split('\n').find((one) => one.startsWith('#') && one.includes(`"${name}"`));
    if (!line) throw new Error(`No "${name}" in ${page.slice(page.indexOf('<web_page'))}`);
    return { stateToken, index: parseInt(line.slice(1)) };
  };
  /** Lists a page of the site; with `html`, one of the test's own. */
  const list = (page: string, html?: string) => {
    if (html) site.pages[page] = html;
    return call('page_elements', { url: site.origin + page });
  };
  const panesOf = (id: string) =>
    state
      .get()
      .panes.filter(({ webAccountId }) => webAccountId === id)
      .map((pane) => pane.id);
  const paneOf = (id = accountId) => panes.require(panesOf(id)[0]!);
  const inPage = async (script: string, id = accountId) => paneOf(id).page().run(script, 'test');
  /** With the page's own variables. */
  const inPageItself = (script: string) => views.at(-1)![0]!.run(script);
  /** The person types in the window that was opened last. */
  const typeThere = (text: string) => typeAsPerson(views.at(-1)![0]!, text);
  const clickThere = (x: number, y: number) => clickAsPerson(views.at(-1)![0]!, x, y);
  /** As the person does, in the window that is open. */
  const signIn = async (remember: boolean, id = accountId) => {
    await inPage(
      `fetch('/login', { method: 'POST', body: new URLSearchParams('user=tester&password=secret${remember ? '&remember=on' : ''}') }).then(() => {})`,
      id,
    );
  };
  const stop = async () => {
    web.shutdown();
    await router.closeAll();
  };
  return {
    state,
    panes,
    windows,
    guards,
    web,
    accountId,
    workspaceId: workspace.id,
    turn,
    addAccount,
    call,
    aim,
    list,
    panesOf,
    paneOf,
    inPage,
    inPageItself,
    typeThere,
    clickThere,
    signIn,
    stop,
  };
};
