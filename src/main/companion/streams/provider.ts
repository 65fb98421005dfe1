import { isWaylandCapture, openDisplayCapture } from '../../../runtime/displayCapture.ts';
import type { CaptureBackend, DisplaySource } from './sessions.ts';

/** What the app knows of the things that can be watched. */
export interface StreamServices {
  /** One JPEG of a browser pane; null when it is closed. */
  capturePane: (paneId: string, width: number, quality: number) => Promise<Buffer | null>;
  countScreens: () => Promise<number>;
  /** The desktop's windows, each with the system's own number for it in decimal. Without it, only screens are offered. */
  listWindows?: (() => Promise<readonly { id: string; title: string }[]>) | undefined;
}

/** On Wayland each listing can be a question to the person, so it is made once. */
export const listTtlFor = (env: NodeJS.ProcessEnv): number => (isWaylandCapture(env) ? Infinity : 60_000);

export const desktopBackend = ({ countScreens, listWindows }: StreamServices): CaptureBackend => ({
  open: openDisplayCapture,
  async listSources() {
    const windowsOrNone = listWindows?.().catch((error: Error) => {
      console.warn(`[capture] listing windows failed: ${error.message}`);
      return [];
    });
    const [count, windows = []] = await Promise.all([countScreens(), windowsOrNone]);
    const screens = Array.from({ length: count }, (_, at): DisplaySource => {
      const number = count > 1 ? at + 1 : undefined;
      return {
        id: `screen:${at}:0`,
        label: number ? `Screen ${number}` : 'Entire screen',
        capture: { kind: 'screen', number },
      };
    });
    return [
      ...screens,
      ...windows
        .filter(({ title }) => title) // it is found by its title
        .map(({ id, title }): DisplaySource => ({
          id: `window:${id}:0`,
          label: title,
          capture: { kind: 'window', id, title },
        })),
    ];
  },
});
