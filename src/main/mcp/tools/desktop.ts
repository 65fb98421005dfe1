/** The computer's own screen, mouse, keyboard and windows, for work that is not on the web. */
import { count, text } from '@halvek/shared/schema';
import { z } from 'zod';
import { attachAutoEvidence } from '../kit/autoEvidence.ts';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail } from '../tool.ts';

type DesktopFailure = { ok: false; code: string; message: string };
type DesktopResult<Fields = object> = Promise<({ ok: true } & Fields) | DesktopFailure>;

/** Answers failures as results; it never throws. */
export interface DesktopControl {
  status(): DesktopResult;
  /** A picture of the entire screen, as a PNG file. */
  screenshot(): DesktopResult<{ path: string }>;
  click(x: number, y: number, button: 'left' | 'middle' | 'right', double: boolean): DesktopResult;
  move(x: number, y: number): DesktopResult;
  type(text: string, into?: string | null): DesktopResult;
  press(combo: string, into?: string | null): DesktopResult;
  scroll(dx: number, dy: number): DesktopResult;
  windows(): DesktopResult<{ windows: { id: string; title: string }[] }>;
  /** By the agent: the window that its keys are meant for. */
  lookedAt: Map<string, string | null>;
  activateWindow(target: string, options: { byTitle: boolean; agent: string }): DesktopResult;
}

const agentOf = ({ missionId }: { missionId: string | null }) => `maestro ${missionId}`;

const Point = z.object({ x: count(), y: count() });

export const desktopTools = ({ state, services }: ToolKit) => {
  const onDesktop = async (act: (desktop: DesktopControl) => DesktopResult) => {
    const desktop = await services.desktop?.();
    return desktop ? act(desktop) : fail('NO_DESKTOP', 'Desktop control not initialized.');
  };

  const sendKeys = (agent: string, send: (desktop: DesktopControl, into?: string | null) => DesktopResult) =>
    onDesktop(async (desktop) => {
      const result = await send(desktop, desktop.lookedAt.get(agent));
      if (result.ok || result.code !== 'OTHER_WINDOW') return result;
      const next = 'Bring the window that the keys are for to the front with desktop_window_activate.';
      return fail(result.code, `${result.message} ${next}`);
    });

  return [
    defineTool({
      name: 'desktop_status',
      title: 'Desktop control status',
      description:
        'What of desktop control works on this machine (input, screenshots, windows), what to install for the rest, and the size of the screen. Desktop control reaches any application, not just the web. Call this first.',
      input: z.object({}),
      handler: () => onDesktop((desktop) => desktop.status()),
    }),

    defineTool({
      name: 'desktop_screenshot',
      title: 'Screenshot of the screen',
      description:
        'Saves the entire screen as a PNG file. You have no vision: hand the path to an executor that reads the image and judges it. The picture is also attached to the card in progress.',
      input: z.object({}),
      handler: (_args, ctx) =>
        onDesktop(async (desktop) => {
          const shot = await desktop.screenshot();
          if (!shot.ok || !shot.path) return shot;
          return { ...shot, evidenceCards: await attachAutoEvidence(state, ctx, 'desktop_screenshot', shot.path) };
        }),
    }),

    defineTool({
      name: 'desktop_click',
      title: 'Click on the screen',
      description:
        'Clicks at a point of the screen, in the coordinates whose size desktop_status tells. Have an executor find the point on a desktop_screenshot.',
      input: Point.extend({
        button: z.enum(['left', 'middle', 'right']).default('left'),
        double: z.boolean().default(false),
      }),
      destructive: true,
      handler: ({ x, y, button, double }, ctx) =>
        onDesktop((desktop) => {
          desktop.lookedAt.delete(agentOf(ctx)); // it may give another window the focus, and a key too
          return desktop.click(x, y, button, double);
        }),
    }),

    defineTool({
      name: 'desktop_move',
      title: 'Move the mouse',
      description: 'Moves the pointer without clicking, such as to open a menu or a hint.',
      input: Point,
      handler: ({ x, y }) => onDesktop((desktop) => desktop.move(x, y)),
    }),

    defineTool({
      name: 'desktop_type',
      title: 'Type on the desktop',
      description:
        'Types into the application that has the focus; give it the focus first, with desktop_window_activate or desktop_click. At most 2000 characters a call: split longer text.',
      input: z.object({ text: text(1, 2000) }),
      destructive: true,
      handler: ({ text: typed }, ctx) => sendKeys(agentOf(ctx), (desktop, into) => desktop.type(typed, into)),
    }),

    defineTool({
      name: 'desktop_press',
      title: 'Key or combo on the desktop',
      description:
        'Presses a key or a combination, joined by "+": enter, ctrl+c, alt+tab, ctrl+alt+t, super. Modifiers: ctrl, alt, shift, super.',
      input: z.object({ combo: z.string().min(1) }),
      destructive: true,
      handler: ({ combo }, ctx) =>
        sendKeys(agentOf(ctx), async (desktop, into) => {
          const result = await desktop.press(combo, into);
          if (result.ok) desktop.lookedAt.delete(agentOf(ctx)); // as after a click; what was refused stays refused
          return result;
        }),
    }),

    defineTool({
      name: 'desktop_scroll',
      title: 'Scroll on the desktop',
      description: 'Turns the mouse wheel where the pointer is, in clicks: positive dy scrolls down, dx sideways.',
      input: z.object({ dx: z.int().default(0), dy: z.int().default(0) }),
      handler: ({ dx, dy }) => onDesktop((desktop) => desktop.scroll(dx, dy)),
    }),

    defineTool({
      name: 'desktop_windows',
      title: 'List OS windows',
      description: 'The visible windows with their ids and titles, as desktop_window_activate takes them.',
      input: z.object({}),
      handler: () => onDesktop((desktop) => desktop.windows()),
    }),

    defineTool({
      name: 'desktop_window_activate',
      title: 'Activate a window',
      description: 'Brings a window to the front and gives it the focus.',
      input: z.object({ target: z.string().min(1).describe('The id of a window, or a part of its title') }),
      handler: ({ target }, ctx) =>
        onDesktop((desktop) => desktop.activateWindow(target, { byTitle: true, agent: agentOf(ctx) })),
    }),
  ];
};
