/** Which part of the desktop a picture of the Screenshot portal shows. Left unsaid rather than guessed. */
import type { ScreenArea } from '../contract.ts';

type Rect = Required<ScreenArea>;

const PNG_SIGNATURE = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);

export const pngSize = (head: Buffer): ScreenArea | null => {
  if (head.length < 24 || !head.subarray(0, 8).equals(PNG_SIGNATURE)) return null;
  const [width, height] = [head.readUInt32BE(16), head.readUInt32BE(20)];
  return width > 0 && height > 0 ? { width, height } : null;
};

const unionRect = (rects: Rect[]): Rect | null => {
  if (rects.length === 0 || !rects.every(({ width, height }) => width > 0 && height > 0)) return null;
  const [x, y] = [Math.min(...rects.map((it) => it.x)), Math.min(...rects.map((it) => it.y))];
  const right = Math.max(...rects.map((it) => it.x + it.width));
  const bottom = Math.max(...rects.map((it) => it.y + it.height));
  return { x, y, width: right - x, height: bottom - y };
};

const holds = (outer: Rect, { x, y, width, height }: Rect) =>
  x >= outer.x && y >= outer.y && x + width <= outer.x + outer.width && y + height <= outer.y + outer.height;

export const portalCaptureRegion = (png: ScreenArea | null, displays: Rect[], streams: Rect[] | null) => {
  const desktop = unionRect(displays);
  const shared = streams ?? [];
  const area = desktop && shared.every((stream) => holds(desktop, stream)) ? desktop : unionRect(shared);
  if (!png || !area || Math.abs(area.width / area.height / (png.width / png.height) - 1) > 0.02) return undefined;
  const { round } = Math;
  return { x: round(area.x), y: round(area.y), width: round(area.width), height: round(area.height) };
};
