import { readFile } from 'node:fs/promises';
import { inTurn } from '../../common/inTurn.ts';
import {
  type DesktopDriver,
  type InputTarget,
  type MouseButton,
  OtherWindowError,
  type ScreenArea,
} from '../contract.ts';
import { LinuxDesktopDriver } from '../drivers/linux/driver.ts';
import type { WaylandPortal } from './portal.ts';
import { pngSize, portalCaptureRegion } from './regions.ts';

export type ListDisplays = () => Promise<{ bounds: Required<ScreenArea>; primary: boolean }[]>;

const PORTAL_INPUT = {
  available: true,
  tool: 'xdg-desktop-portal (RemoteDesktop)',
  hint: 'the first action shows a one-time "Remote Desktop" dialog the user must allow (Allow Remote Interaction); later actions and app restarts are silent',
};

/** Linux on Wayland: input and pictures go through the portal where it can serve them, and then never around it. */
export class WaylandDesktopDriver extends LinuxDesktopDriver implements DesktopDriver {
  readonly #portal: WaylandPortal;
  readonly #displays: ListDisplays;

  constructor(env: NodeJS.ProcessEnv, portal: WaylandPortal, displays: ListDisplays) {
    super(env);
    this.#portal = portal;
    this.#displays = displays;
  }

  async #viaPortal(): Promise<boolean> {
    return (await this.#portal.available()).ok;
  }

  override async capabilities() {
    const [able, { ok, frame, screenshot }] = await Promise.all([super.capabilities(), this.#portal.available()]);
    return {
      ...able,
      input: ok ? PORTAL_INPUT : able.input,
      screenshot: frame || screenshot ? { available: true, tool: 'xdg-desktop-portal' } : able.screenshot,
    };
  }

  async prepareInput() {
    if (await this.#viaPortal()) await this.#portal.ready();
  }

  override async moveMouse(x: number, y: number) {
    return (await this.#viaPortal()) ? this.#portal.moveMouse(x, y) : super.moveMouse(x, y);
  }

  override async click(x: number, y: number, button: MouseButton, double: boolean, into?: InputTarget) {
    if (!(await this.#viaPortal())) return super.click(x, y, button, double, into);
    await this.#expectInFront(into);
    return this.#portal.click(x, y, button, double);
  }

  override async type(text: string, into?: InputTarget) {
    if (!(await this.#viaPortal())) return super.type(text, into);
    await this.#expectInFront(into);
    return this.#portal.type(text);
  }

  override async press(combo: string, into?: InputTarget) {
    if (!(await this.#viaPortal())) return super.press(combo, into);
    await this.#expectInFront(into);
    return this.#portal.press(combo);
  }

  /** Only windows of X can be told; of the others, none seems to be in front. */
  async #expectInFront(into: InputTarget): Promise<void> {
    if (into === undefined) return;
    const front = await this.activeWindow().catch(() => null);
    if ((front?.id ?? null) !== into) throw new OtherWindowError('Another window is in front.');
  }

  override async scroll(dx: number, dy: number) {
    return (await this.#viaPortal()) ? this.#portal.scroll(dx, dy) : super.scroll(dx, dy);
  }

  capture(pathPng: string) {
    return inTurn('screen capture', async () => {
      const [{ frame, screenshot }, displays] = await Promise.all([this.#portal.available(), this.#displays()]);
      if (frame) {
        const { x, y, width, height } = await this.#portal.frame(pathPng, displays.find((it) => it.primary)?.bounds);
        return { region: { x, y, width, height } };
      }
      if (!screenshot) return null;
      await this.#portal.screenshot(pathPng);
      const all = displays.map(({ bounds }) => bounds);
      return { region: portalCaptureRegion(pngSize(await readFile(pathPng)), all, this.#portal.sharedScreens()) };
    });
  }

  override close(): void {
    super.close();
    this.#portal.close();
  }
}
