/** The computer's own screen, mouse, keyboard and windows, for work that is not on the web. */
import { count, text } from '@halvek/shared/schema';
import { z } from 'zod';
import { attachAutoEvidence } from '../kit/autoEvidence.ts';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';
import { mayGoOn } from './personFirst.ts';

type DesktopFailure = { ok: false; code: string; message: string };
type DesktopResult<Fields = object> = Promise<({ ok: true } & Fields) | DesktopFailure>;

/** Answers failures as results; it never throws. */
export interface DesktopControl {
  status(): DesktopResult;
  /** A picture of the entire screen, as a PNG file. */
  screenshot(): DesktopResult<{ path: string }>;
  click(x: number, y: number, button: 'left' | 'middle' | 'right', double: boolean): DesktopResult;
  move(x: number, y: number): DesktopResult;
  type(text: string, into: string | null, goesOn: () => boolean): DesktopResult;
  press(combo: string, into: string | null): DesktopResult;
  scroll(dx: number, dy: number): DesktopResult;
  windows(): DesktopResult<{ windows: { id: string; title: string }[] }>;
  activeWindow(): DesktopResult<{ window: { id: string } | null }>;
  /** Waits for the person's leave to send input, where the desktop asks for it. A bad combination asks for none. */
  prepareInput(combo?: string): DesktopResult;
  /** By the agent: the window that its keys are meant for. */
  lookedAt: Map<string, string | null>;
  /** Whether another window may be in front than when the agent looked last, or it has not looked since the app started. */
  hasTurned(agent: string): Promise<boolean>;
  /** Waits until the person does not type. */
  typingPauses(goesOn: () => boolean): DesktopResult<{ hasWaited: boolean }>;
  activateWindow(target: string, options: { byTitle: boolean; agent: string }): DesktopResult;
}

const agentOf = ({ missionId }: { missionId: string | null }) => `maestro ${missionId}`;
/** It can't see its picture, so keys go by what it was told of the windows; but the points that it clicks are from there. */
const pictureOf = (ctx: { missionId: string | null }) => `picture of ${agentOf(ctx)}`;

const Point = z.object({ x: count(), y: count() });

const STOPPED = fail('MISSION_PAUSED', 'The mission was stopped meanwhile, so nothing was done.');

/** What is clicked or brought to the front gets the keyboard, so the person finishes typing first. */
const typingPauses = (desktop: DesktopControl, goesOn: () => boolean) => desktop.typingPauses(goesOn);

const leaveForInput = (desktop: DesktopControl) => desktop.prepareInput();

const leaveAndPause = async (desktop: DesktopControl, goesOn: () => boolean) => {
  const leave = await leaveForInput(desktop);
  return leave.ok ? typingPauses(desktop, goesOn) : leave;
};

export const desktopTools = (kit: ToolKit) => {
  const { state, services } = kit;
  const onDesktop = async (act: (desktop: DesktopControl) => DesktopResult) => {
    const desktop = await services.desktop?.();
    return desktop ? act(desktop) : fail('NO_DESKTOP', 'Desktop control not initialized.');
  };

  /**
   * `ready` may wait for the person. When the mission is stopped meanwhile, or nobody waits for the call any more, nothing
   * is done.
   */
  const onceReady = <Fields>(
    ctx: ToolCallContext,
    ready: (desktop: DesktopControl, goesOn: () => boolean) => DesktopResult<Fields>,
    act: (desktop: DesktopControl, goesOn: () => boolean, found: Fields) => DesktopResult,
  ) => {
    const goesOn = mayGoOn(kit, ctx);
    return onDesktop(async (desktop) => {
      const found = await ready(desktop, goesOn);
      if (!goesOn()) return STOPPED;
      return found.ok ? act(desktop, goesOn, found) : found;
    });
  };

  /** Only into the window that the maestro has turned to, or found in front, as the person may be at work in another. */
  const sendKeys = (
    ctx: ToolCallContext,
    send: (desktop: DesktopControl, into: string | null, goesOn: () => boolean) => DesktopResult,
    combo?: string,
  ) =>
    onceReady(
      ctx,
      (desktop) => desktop.prepareInput(combo),
      async (desktop, goesOn) => {
        const result = await send(desktop, desktop.lookedAt.get(agentOf(ctx)) ?? null, goesOn);
        if (result.ok) return result;
        if (!goesOn()) return fail('MISSION_PAUSED', `The mission was stopped meanwhile. ${result.message}`);
        if (result.code !== 'OTHER_WINDOW') return result;
        const next =
          'If the keys belong into that window, call desktop_windows first, and then again; otherwise bring yours to the front with desktop_window_activate.';
        return fail(result.code, `${result.message} ${next}`);
      },
    );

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
          const front = await desktop.activeWindow(); // before the picture, which may show another then, but never unseen
          const shot = await desktop.screenshot();
          if (!shot.ok || !shot.path) return shot;
          if (!ctx.signal?.aborted) desktop.lookedAt.set(pictureOf(ctx), (front.ok && front.window?.id) || null);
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
        onceReady(ctx, leaveAndPause, async (desktop, goesOn, { hasWaited }) => {
          if (hasWaited) {
            const message =
              'The user was typing, and the screen may have changed since. Nothing was clicked: look again.';
            return fail('DESKTOP_FAILED', message);
          }
          const look = desktop.lookedAt.has(pictureOf(ctx)) ? pictureOf(ctx) : agentOf(ctx);
          if (await desktop.hasTurned(look)) {
            const message =
              'Another window may have come to the front since you looked last, and lie above that point. Nothing was clicked: bring yours to the front with desktop_window_activate, or take a new desktop_screenshot and have the point found on it.';
            return fail('OTHER_WINDOW', message);
          }
          return goesOn() ? desktop.click(x, y, button, double) : STOPPED;
        }),
    }),

    defineTool({
      name: 'desktop_move',
      title: 'Move the mouse',
      description: 'Moves the pointer without clicking, such as to open a menu or a hint.',
      input: Point,
      handler: ({ x, y }, ctx) => onceReady(ctx, leaveForInput, (desktop) => desktop.move(x, y)),
    }),

    defineTool({
      name: 'desktop_type',
      title: 'Type on the desktop',
      description:
        'Types into the application that has the focus; give it the focus first, with desktop_window_activate or desktop_click. Nothing is typed when that is another window than the one that you activated last, or that desktop_windows named as the one in front: the user may be at work in it. At most 2000 characters a call: split longer text.',
      input: z.object({ text: text(1, 2000) }),
      destructive: true,
      handler: ({ text: typed }, ctx) => sendKeys(ctx, (desktop, into, goesOn) => desktop.type(typed, into, goesOn)),
    }),

    defineTool({
      name: 'desktop_press',
      title: 'Key or combo on the desktop',
      description:
        'Presses a key or a combination, joined by "+": enter, ctrl+c, alt+tab, ctrl+alt+t, super. Modifiers: ctrl, alt, shift, super. It goes only where desktop_type would type: after one that opens another window, such as super, call desktop_windows before the next.',
      input: z.object({ combo: z.string().min(1) }),
      destructive: true,
      handler: ({ combo }, ctx) => sendKeys(ctx, (desktop, into) => desktop.press(combo, into), combo),
    }),

    defineTool({
      name: 'desktop_scroll',
      title: 'Scroll on the desktop',
      description: 'Turns the mouse wheel where the pointer is, in clicks: positive dy scrolls down, dx sideways.',
      input: z.object({ dx: z.int().default(0), dy: z.int().default(0) }),
      handler: ({ dx, dy }, ctx) => onceReady(ctx, leaveForInput, (desktop) => desktop.scroll(dx, dy)),
    }),

    defineTool({
      name: 'desktop_windows',
      title: 'List OS windows',
      description:
        'The visible windows with their ids and titles, as desktop_window_activate takes them, and the id of the one in front. Your next keys go into that one, as long as it stays there.',
      input: z.object({}),
      handler: (_args, ctx) =>
        onDesktop(async (desktop) => {
          const active = await desktop.activeWindow(); // first: one that opens meanwhile may not be in the list
          const listed = await desktop.windows();
          if (!listed.ok) return listed;
          const front = (active.ok && active.window?.id) || null;
          if (!ctx.signal?.aborted) desktop.lookedAt.set(agentOf(ctx), front); // otherwise nobody is told of it
          return { ...listed, front };
        }),
    }),

    defineTool({
      name: 'desktop_window_activate',
      title: 'Activate a window',
      description: 'Brings a window to the front and gives it the focus.',
      input: z.object({ target: z.string().min(1).describe('The id of a window, or a part of its title') }),
      handler: ({ target }, ctx) =>
        onceReady(ctx, typingPauses, async (desktop) => {
          const turned = await desktop.activateWindow(target, { byTitle: true, agent: agentOf(ctx) });
          if (turned.ok) desktop.lookedAt.delete(pictureOf(ctx)); // a click may follow it by the same picture
          return turned;
        }),
    }),
  ];
};
