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
  agent(name: string, call: AgentCall): DesktopAgent;
}

interface AgentCall {
  /** Why the agent may act no longer. Asked after each wait. */
  refusal: () => DesktopFailure | null;
  signal?: AbortSignal | undefined;
  /** Its clicks go by pictures that others look at for it, and its keys by what it was told of the windows. */
  isBlind: true;
}

/** Lets the person finish typing, and acts only in the window that the agent knows to be in front. */
interface DesktopAgent {
  /** A picture of the entire screen, as a PNG file. */
  screenshot(): DesktopResult<{ path: string }>;
  windows(): DesktopResult;
  activate(target: string, options: { byTitle: boolean }): DesktopResult;
  clickPoint(x: number, y: number, button: 'left' | 'middle' | 'right', double: boolean): DesktopResult;
  move(x: number, y: number): DesktopResult;
  scroll(dx: number, dy: number): DesktopResult;
  type(text: string): DesktopResult;
  press(combo: string): DesktopResult;
}

const Point = z.object({ x: count(), y: count() });

const STOPPED = fail('MISSION_PAUSED', 'The mission was stopped meanwhile, so nothing was done.');

export const desktopTools = (kit: ToolKit) => {
  const { state, services } = kit;
  const onDesktop = async <Fields>(act: (desktop: DesktopControl) => DesktopResult<Fields>) => {
    const desktop = await services.desktop?.();
    return desktop ? act(desktop) : fail('NO_DESKTOP', 'Desktop control not initialized.');
  };

  /** `whenTurned` says what to do when another window is in front than the maestro knows of. */
  const asMaestro = (ctx: ToolCallContext, act: (agent: DesktopAgent) => DesktopResult, whenTurned = '') => {
    const goesOn = mayGoOn(kit, ctx);
    const refusal = () => (goesOn() ? null : STOPPED);
    return onDesktop(async (desktop) => {
      const call = { refusal, signal: ctx.signal, isBlind: true } as const;
      const result = await act(desktop.agent(`maestro ${ctx.missionId}`, call));
      if (result.ok || result === STOPPED) return result;
      if (!goesOn()) return fail('MISSION_PAUSED', `The mission was stopped meanwhile. ${result.message}`);
      return result.code === 'OTHER_WINDOW' ? fail(result.code, `${result.message} ${whenTurned}`) : result;
    });
  };

  const sendKeys = (ctx: ToolCallContext, send: (agent: DesktopAgent) => DesktopResult) =>
    asMaestro(
      ctx,
      send,
      'If the keys belong into that window, call desktop_windows first, and then again; otherwise bring yours to the front with desktop_window_activate.',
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
        asMaestro(ctx, async (agent) => {
          const shot = await agent.screenshot();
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
        asMaestro(
          ctx,
          (agent) => agent.clickPoint(x, y, button, double),
          'Take a new desktop_screenshot and have the point found on it, or bring yours to the front with desktop_window_activate.',
        ),
    }),

    defineTool({
      name: 'desktop_move',
      title: 'Move the mouse',
      description: 'Moves the pointer without clicking, such as to open a menu or a hint.',
      input: Point,
      handler: ({ x, y }, ctx) => asMaestro(ctx, (agent) => agent.move(x, y)),
    }),

    defineTool({
      name: 'desktop_type',
      title: 'Type on the desktop',
      description:
        'Types into the application that has the focus; give it the focus first, with desktop_window_activate or desktop_click. Nothing is typed when that is another window than the one that you activated last, or that desktop_windows named as the one in front: the user may be at work in it. `arrived` in the answer says that the text is in the field; without it that is not known. At most 2000 characters a call: split longer text.',
      input: z.object({ text: text(1, 2000) }),
      destructive: true,
      handler: ({ text: typed }, ctx) => sendKeys(ctx, (agent) => agent.type(typed)),
    }),

    defineTool({
      name: 'desktop_press',
      title: 'Key or combo on the desktop',
      description:
        'Presses a key or a combination, joined by "+": enter, ctrl+c, alt+tab, ctrl+alt+t, super. Modifiers: ctrl, alt, shift, super. It goes only where desktop_type would type: after one that opens another window, such as super, call desktop_windows before the next.',
      input: z.object({ combo: z.string().min(1) }),
      destructive: true,
      handler: ({ combo }, ctx) => sendKeys(ctx, (agent) => agent.press(combo)),
    }),

    defineTool({
      name: 'desktop_scroll',
      title: 'Scroll on the desktop',
      description: 'Turns the mouse wheel where the pointer is, in clicks: positive dy scrolls down, dx sideways.',
      input: z.object({ dx: z.int().default(0), dy: z.int().default(0) }),
      handler: ({ dx, dy }, ctx) => asMaestro(ctx, (agent) => agent.scroll(dx, dy)),
    }),

    defineTool({
      name: 'desktop_windows',
      title: 'List OS windows',
      description:
        'The windows with their ids and titles, minimised ones too, as desktop_window_activate takes them, and the id of the one in front. Your next keys go into that one, as long as it stays there.',
      input: z.object({}),
      handler: (_args, ctx) => asMaestro(ctx, (agent) => agent.windows()),
    }),

    defineTool({
      name: 'desktop_window_activate',
      title: 'Activate a window',
      description: 'Brings a window to the front and gives it the focus.',
      input: z.object({ target: z.string().min(1).describe('The id of a window, or a part of its title') }),
      handler: ({ target }, ctx) => asMaestro(ctx, (agent) => agent.activate(target, { byTitle: true })),
    }),
  ];
};
