/** A real browser in the grid, in which the maestro tries web deliverables while the user watches. */
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';
import type { PaneInput } from '../../browser/input.ts';
import type { BrowserPane } from '../../browser/pane.ts';
import { lookAt, probePage, takeScreenshot } from '../../browser/reading.ts';
import { attachAutoEvidence } from '../kit/autoEvidence.ts';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';
import { browserStepTools, pageRead } from './browserSteps.ts';
import { mayGoOn, missionStoppedMeanwhile, personFirst } from './personFirst.ts';

const PaneOnly = z.object({ paneId: z.string() });

const NO_PANE = 'pane does not exist';
const NO_ANSWER =
  'The page does not answer: it hangs, asks the user something, or still waits for its site. Try again in a while, or open an address.';

export const browserTools = (kit: ToolKit) => {
  const { state, services, guardPane } = kit;
  /** The pane with a web page that the caller may use; undefined for a terminal. */
  const pageOf = (ctx: ToolCallContext, paneId: string) => {
    guardPane(ctx, paneId);
    return services.browserPanes?.()?.find(paneId);
  };

  const load = (pane: BrowserPane, url: string) => pane.asAgent(() => pane.load(url));

  /** Tells why nothing came of a click on "Delete" or "Download". */
  const obstacles = (pane: BrowserPane) => {
    const { declined, gaveFile } = pane.takeObstacles();
    return {
      ...(declined.length > 0 && { declinedDialogs: declined.map(({ text }) => text) }),
      ...(gaveFile && {
        download: 'The page gave a file to download. Only the user can do that there: NOTHING was saved.',
      }),
    };
  };

  /** A dialog for files would open over the person's window. `act` answers false when the pane was closed meanwhile. */
  const onPage = async (
    ctx: ToolCallContext,
    paneId: string,
    act: (input: PaneInput, signal: AbortSignal, leaving: () => void) => Promise<boolean>,
    takesKeyboard = true,
  ) => {
    const pane = pageOf(ctx, paneId);
    const noBrowser = () => fail('NO_BROWSER', 'Browser pane does not exist.');
    if (!pane) return noBrowser();
    const mayAct = personFirst(kit, ctx, pane, takesKeyboard);
    const goesOn = mayGoOn(kit, ctx);
    if (!(await pane.asAgent(() => pane.answers()))) {
      return fail(
        'PAGE_WAITS',
        'The page hangs, asks the user something, or still waits for its site to answer an earlier step. NOTHING was done now. Try again in a while, or open another address.',
      );
    }
    await mayAct();
    let isDone = false;
    const late = new AbortController();
    const signal = AbortSignal.any([late.signal, ...(ctx.signal ? [ctx.signal] : [])]);
    const leaving = () => {
      signal.throwIfAborted();
      if (!goesOn()) throw missionStoppedMeanwhile(); // it may have waited for the person once more
    };
    const step = pane.asAgent(() =>
      pane.page().withoutFileDialog(async () => void (isDone = await act(pane.input, signal, leaving))),
    );
    const wantsFile = await Promise.race([step, wait(pane.patienceMs, 'late' as const, { ref: false })]);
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
    return isDone ? { ok: true, ...obstacles(pane) } : noBrowser();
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
        const pane = services.browserPanes?.()?.find(paneId);
        const page = url && (pane ? await load(pane, url).catch(() => {}) : { ok: false, message: NO_PANE });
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
        const pane = pageOf(ctx, paneId);
        if (!pane) return fail('NAV_FAILED', NO_PANE);
        await personFirst(kit, ctx, pane)();
        const result = await load(pane, url);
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
        const pane = pageOf(ctx, paneId);
        if (!pane) return fail('READ_FAILED', NO_PANE);
        const page = await lookAt(pane, probePage);
        return page ? { ...pageRead(page), ...obstacles(pane) } : fail('READ_FAILED', NO_ANSWER);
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
        onPage(ctx, paneId, (input, _, leaving) => input.click(x, y, undefined, leaving)),
    }),

    defineTool({
      name: 'browser_type',
      title: 'Type',
      description:
        'Types into the focused element, visibly, key by key. Click the element first. In a drop-down list, type how the option begins, then press Enter.',
      input: PaneOnly.extend({ text: z.string() }),
      destructive: true,
      handler: ({ paneId, text }, ctx) => onPage(ctx, paneId, (input, signal) => input.type(text, { signal })),
    }),

    defineTool({
      name: 'browser_press',
      title: 'Special key',
      description: 'Presses Enter, Tab, Escape or Backspace on the page.',
      input: PaneOnly.extend({ key: z.enum(['Enter', 'Tab', 'Escape', 'Backspace']) }),
      destructive: true,
      handler: ({ paneId, key }, ctx) => onPage(ctx, paneId, (input, _, leaving) => input.press(key, leaving)),
    }),

    defineTool({
      name: 'browser_scroll',
      title: 'Scroll the page',
      description: 'Scrolls the page by so many pixels; positive scrolls down.',
      input: PaneOnly.extend({ deltaY: z.int() }),
      handler: ({ paneId, deltaY }, ctx) => onPage(ctx, paneId, (input) => input.scroll(deltaY), false),
    }),

    defineTool({
      name: 'browser_screenshot',
      title: 'Screenshot of the page',
      description:
        'Saves the page as a PNG file. You have no vision: hand the path to an executor that reads the image and judges it. The picture is also attached to the card in progress.',
      input: PaneOnly,
      async handler({ paneId }, ctx) {
        const pane = pageOf(ctx, paneId);
        if (!pane) return fail('SHOT_FAILED', NO_PANE);
        const path = await lookAt(pane, takeScreenshot);
        if (!path) return fail('SHOT_FAILED', NO_ANSWER);
        return { ok: true, path, evidenceCards: await attachAutoEvidence(state, ctx, 'browser_screenshot', path) };
      },
    }),

    ...browserStepTools(kit),
  ];
};
