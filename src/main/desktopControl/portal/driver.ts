import { readFile } from 'node:fs/promises';
import { inTurn } from '../../common/inTurn.ts';
import type { DesktopDriver, MouseButton, ScreenArea } from '../contract.ts';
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

  override async click(x: number, y: number, button: MouseButton, double: boolean) {
    return (await this.#viaPortal()) ? this.#portal.click(x, y, button, double) : super.click(x, y, button, double);
  }

  override async type(text: string) {
    return (await this.#viaPortal()) ? this.#portal.type(text) : super.type(text);
  }

  override async press(combo: string) {
    return (await this.#viaPortal()) ? this.#portal.press(combo) : super.press(combo);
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

  close(): void {
    this.#portal.close();
  }
}
