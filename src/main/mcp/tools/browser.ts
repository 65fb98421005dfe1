/** A real browser in the grid, in which the maestro tries web deliverables while the user watches. */
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import { attachAutoEvidence } from '../kit/autoEvidence.ts';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';
import type { BrowserPanes } from './browserPorts.ts';
import { browserStepTools } from './browserSteps.ts';
import { personFirst } from './personFirst.ts';

const PaneOnly = z.object({ paneId: z.string() });

export const browserTools = (kit: ToolKit) => {
  const { state, services, guardPane } = kit;
  const browserPanes = () => services.browserPanes?.() ?? null;

  /** Tells why nothing came of a click on "Delete" or "Download". */
  const declined = (paneId: string) => {
    const declinedDialogs = (browserPanes()?.takeDeclined?.(paneId) ?? []).map(({ text }) => text);
    const download =
      browserPanes()?.takeWantedFile?.(paneId) &&
      'The page gave a file to download. Only the user can do that there: NOTHING was saved.';
    return { ...(declinedDialogs.length > 0 && { declinedDialogs }), ...(download && { download }) };
  };

  /** For what a pane without a browser answers with false. A dialog for files would open over the person's window. */
  const onPage = async (
    ctx: ToolCallContext,
    paneId: string,
    act: (browser: BrowserPanes, signal: AbortSignal) => boolean | Promise<boolean>,
  ) => {
    const { engine } = guardPane(ctx, paneId);
    const browser = engine === 'browser' && browserPanes();
    const noBrowser = () => fail('NO_BROWSER', 'Browser pane does not exist.');
    if (!browser) return noBrowser();
    const mayAct = personFirst(kit, ctx, browser, paneId);
    if (!(await browser.answers(paneId))) {
      return fail(
        'PAGE_WAITS',
        'The page hangs, asks the user something, or still waits for its site to answer an earlier step. NOTHING was done now. Try again in a while, or open another address.',
      );
    }
    await mayAct();
    let isDone = false;
    const late = new AbortController();
    const signal = AbortSignal.any([late.signal, ...(ctx.signal ? [ctx.signal] : [])]);
    const step = browser.withoutFileDialog(paneId, async () => void (isDone = await act(browser, signal)));
    const wantsFile = await Promise.race([step, wait(browser.patienceMs, 'late' as const, { ref: false })]);
    if (wantsFile === 'late') {
      late.abort();
      return isDone
        ? {
            ok: true,
            note: 'That was done, and the site has not answered it yet. Do NOT repeat it; read the page later.',
          }
        : fail('PAGE_WAITS', 'The page hangs since this step began. Read it before you repeat anything.');
    }
    if (wantsFile) {
      return fail(
        'WANTS_FILE',
        'The page asks for a file, which only the user can choose there. No dialog was opened.',
      );
    }
    return isDone ? { ok: true, ...declined(paneId) } : noBrowser();
  };

  return [
    defineTool({
      name: 'browser_open',
      title: 'Open a browser pane',
      description:
        'Opens a real browser in the grid, visible to the user, to validate web deliverables, and returns the paneId for the other browser tools. Takes a URL, a bare domain or the absolute path of a local file. Refused with INSUFFICIENT_MEMORY, with the numbers and a suggestion, when the host lacks room for another pane, as pane_create is.',
      input: z.object({ url: z.string().optional(), missionId: z.string().nullish() }),
      destructive: true,
      async handler({ url, missionId }, ctx) {
        kit.workspaceFor(ctx);
        await kit.memoryGate({ adapter: 'browser', model: null, paneKind: 'browser' });
        const { id: paneId, label } = await state.panes.createPane({
          workspaceId: kit.workspaceFor(ctx).id, // the mission may have been deleted meanwhile
          adapter: 'browser',
          engine: 'browser',
          missionId: kit.missionIdFor(ctx, missionId),
        });
        const browser = browserPanes();
        const page = url && (await browser?.asAgent(paneId, () => browser.navigate(paneId, url)).catch(() => {}));
        // The pane is open, whatever becomes of its first page.
        return { ok: true, paneId, label, ...(page && !page.ok && { message: page.message }) };
      },
    }),

    defineTool({
      name: 'browser_navigate',
      title: 'Navigate',
      description: 'Loads a URL, a bare domain or the absolute path of a local file in a browser pane.',
      input: PaneOnly.extend({ url: z.string() }),
      async handler({ paneId, url }, ctx) {
        guardPane(ctx, paneId);
        const browser = browserPanes();
        if (browser) await personFirst(kit, ctx, browser, paneId)();
        const result = (await browser?.asAgent(paneId, () => browser.navigate(paneId, url))) ?? {
          ok: false,
          message: 'no browser',
        };
        return result.ok ? result : fail('NAV_FAILED', result.message);
      },
    }),

    defineTool({
      name: 'browser_read',
      title: 'Read the page',
      description:
        'The title, URL and visible text of the page, and its clickable elements with the coordinates of their centres, as browser_click takes them. Always read before you click.',
      input: PaneOnly,
      async handler({ paneId }, ctx) {
        guardPane(ctx, paneId);
        const page = await browserPanes()?.read(paneId);
        return page?.ok
          ? { ...page, ...declined(paneId) }
          : fail('READ_FAILED', page?.message ?? 'Could not read the page.');
      },
    }),

    defineTool({
      name: 'browser_click',
      title: 'Click',
      description:
        'Moves the visible cursor to a point of the page and clicks there. The coordinates come from browser_read.',
      input: PaneOnly.extend({ x: z.int(), y: z.int() }),
      destructive: true,
      handler: ({ paneId, x, y }, ctx) =>
        onPage(ctx, paneId, (browser, signal) => browser.click(paneId, x, y, undefined, () => signal.throwIfAborted())),
    }),

    defineTool({
      name: 'browser_type',
      title: 'Type',
      description:
        'Types into the focused element, visibly, key by key. Click the element first. In a drop-down list, type how the option begins, then press Enter.',
      input: PaneOnly.extend({ text: z.string() }),
      destructive: true,
      handler: ({ paneId, text }, ctx) =>
        onPage(ctx, paneId, (browser, signal) => browser.type(paneId, text, { signal })),
    }),

    defineTool({
      name: 'browser_press',
      title: 'Special key',
      description: 'Presses Enter, Tab, Escape or Backspace on the page.',
      input: PaneOnly.extend({ key: z.enum(['Enter', 'Tab', 'Escape', 'Backspace']) }),
      destructive: true,
      handler: ({ paneId, key }, ctx) => onPage(ctx, paneId, (browser) => browser.press(paneId, key)),
    }),

    defineTool({
      name: 'browser_scroll',
      title: 'Scroll the page',
      description: 'Scrolls the page by so many pixels; positive scrolls down.',
      input: PaneOnly.extend({ deltaY: z.int() }),
      handler: ({ paneId, deltaY }, ctx) => onPage(ctx, paneId, (browser) => browser.scroll(paneId, deltaY)),
    }),

    defineTool({
      name: 'browser_screenshot',
      title: 'Screenshot of the page',
      description:
        'Saves the page as a PNG file. You have no vision: hand the path to an executor that reads the image and judges it. The picture is also attached to the card in progress.',
      input: PaneOnly,
      async handler({ paneId }, ctx) {
        guardPane(ctx, paneId);
        const shot = (await browserPanes()?.screenshot(paneId)) ?? { ok: false, message: 'no browser' };
        if (!shot.ok) return fail('SHOT_FAILED', shot.message);
        const { path } = shot;
        return { ok: true, path, evidenceCards: await attachAutoEvidence(state, ctx, 'browser_screenshot', path) };
      },
    }),

    ...browserStepTools(kit),
  ];
};
