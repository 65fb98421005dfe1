import type { ScreenArea } from '../contract.ts';

/** Tells a bot how a point on its picture becomes a point to click. Nothing, where the area shown is not known. */
export const screenMapping = (image: { width?: number; height?: number }, area: ScreenArea | undefined) => {
  if (!area || !(area.width > 0 && area.height > 0)) return {};
  const { x = 0, y = 0, width, height } = area;
  const isOffset = x !== 0 || y !== 0;
  const screen = { width, height, ...(isOffset && { x, y }) };
  const { width: across = width, height: down = height } = image;
  const factor = (ratio: number) => Number(ratio.toFixed(3));
  const steps = [
    (across !== width || down !== height) && `multiply it by x*${factor(width / across)}, y*${factor(height / down)}`,
    isOffset && `add ${x} to x and ${y} to y`,
  ].filter(Boolean);
  if (steps.length === 0) return { screen };
  const size = image.width ? `${across}x${down}` : 'the screen';
  const corner = isOffset ? ` whose top-left corner is at ${x},${y}` : '';
  return {
    screen,
    coordinates: `This image is ${size} of the display${corner} (${width}x${height} in SCREEN coordinates), and computer_click / computer_move take SCREEN coordinates. For a point read on this image, ${steps.join(', then ')} before clicking. The centres listed by computer_elements are already screen coordinates.`,
  };
};
