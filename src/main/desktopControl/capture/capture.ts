/** Pictures of the screen: taken by the runtime where the system has no program for it, and made small for a model. */
import { readFile, writeFile } from 'node:fs/promises';
import { isWaylandCapture, openDisplayCapture } from '../../../runtime/displayCapture.ts';
import type { Window } from '../../../runtime/window.ts';
import { inTurn } from '../../common/inTurn.ts';
import { DesktopError, type NativeCapture } from '../contract.ts';

const MAX_WIDTH = 1568;

export const createNativeCapture =
  (getWindow: () => Window | null, env: NodeJS.ProcessEnv, quit: AbortSignal): NativeCapture =>
  (pathPng) =>
    inTurn('screen capture', async () => {
      const displays = (await getWindow()?.displays()) ?? [];
      const source = { kind: 'screen', number: displays.length > 1 ? 1 : undefined } as const;
      const capture = await openDisplayCapture(source, quit).catch((error: Error) => {
        if (!isWaylandCapture(env) || !error.message.includes('timed out')) throw error;
        throw new DesktopError(
          'DESKTOP_PERMISSION_PENDING',
          'The screen-share dialog has not been answered. Ask the user to click Share, then retry.',
        );
      });
      const picture = await capture.grab({ quality: 100, asPng: true }).finally(() => capture.close());
      if (!picture) throw new Error('the picture is empty');
      await writeFile(pathPng, picture.bytes);
      if (displays.length !== 1) return undefined; // which of them it shows is not certain
      const { bounds, scale } = displays[0]!;
      const pixels = (units: number) => Math.round(units * (scale || 1));
      return { x: pixels(bounds.x), y: pixels(bounds.y), width: pixels(bounds.width), height: pixels(bounds.height) };
    });

export interface EncodedScreenshot {
  data: string;
  mimeType: string;
  width?: number;
  height?: number;
}

/** Without a page to do the work, the bot gets the PNG itself. */
export const encodeScreenshot = async (window: Window | null, pathPng: string): Promise<EncodedScreenshot> => {
  const png = await readFile(pathPng);
  const jpeg = await window?.encodeJpeg(png, { maxWidth: MAX_WIDTH, quality: 80 }).catch(() => null);
  if (!jpeg) return { data: png.toString('base64'), mimeType: 'image/png' };
  return { data: jpeg.bytes.toString('base64'), mimeType: 'image/jpeg', width: jpeg.width, height: jpeg.height };
};
