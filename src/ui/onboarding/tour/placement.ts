/** Where the tour's text goes: beside what it explains, and inside of the window. */
import type { Placement } from './steps.ts';

export interface Box {
  left: number;
  top: number;
  width: number;
  height: number;
}

export interface Position {
  left: number;
  top: number;
  width: number;
  /** The point of the text's own box that goes there. */
  origin: 'center' | 'top-left' | 'bottom-left' | 'right' | 'left';
}

const GAP = 14; // to the element
const MARGIN = 16; // to the edges of the window
const WIDTH = 400;
const HEIGHT = 240; // an estimate, so that the text need not be drawn to be placed
const FLIP_ROOM = 180; // less room on the other side isn't worth changing to it
const LEAST_WIDTH = 120;
const SIDE_MARGIN = 130; // from the top and bottom to the middle of a text at the side

/** Where the bounds cross, the upper one holds. */
const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value));

export const getPosition = (
  anchor: Box | null,
  placement: Placement,
  { innerWidth, innerHeight }: { innerWidth: number; innerHeight: number } = window,
): Position => {
  const width = Math.min(WIDTH, innerWidth - 2 * MARGIN);
  if (!anchor || placement === 'center') {
    return { left: innerWidth / 2, top: innerHeight / 2, width, origin: 'center' };
  }
  const right = anchor.left + anchor.width;
  const bottom = anchor.top + anchor.height;
  const middle = anchor.top + anchor.height / 2;

  if (placement === 'left' || placement === 'right') {
    if (placement === 'left' && anchor.width > 0.6 * innerWidth) {
      return { left: anchor.left + anchor.width / 2, top: middle, width, origin: 'center' };
    }
    const room = { left: anchor.left - GAP - MARGIN, right: innerWidth - right - GAP - MARGIN };
    const other = placement === 'left' ? 'right' : 'left';
    const flips = room[placement] < width && room[other] >= FLIP_ROOM;
    const side = flips ? other : placement;
    const fitting = flips ? Math.min(width, room[side]) : Math.min(width, Math.max(LEAST_WIDTH, room[side]));
    const top = clamp(middle, SIDE_MARGIN, innerHeight - SIDE_MARGIN);
    if (side === 'left') {
      return { left: Math.max(anchor.left - GAP, fitting + MARGIN), top, width: fitting, origin: 'right' };
    }
    return { left: clamp(right + GAP, MARGIN, innerWidth - fitting - MARGIN), top, width: fitting, origin: 'left' };
  }

  const left = clamp(anchor.left, MARGIN, innerWidth - width - MARGIN);
  const goesBelow =
    placement === 'top' ? anchor.top < HEIGHT + GAP + MARGIN : bottom + GAP + HEIGHT <= innerHeight - MARGIN;
  return goesBelow
    ? { left, top: Math.min(bottom + GAP, innerHeight - HEIGHT), width, origin: 'top-left' }
    : { left, top: Math.max(MARGIN, anchor.top - GAP), width, origin: 'bottom-left' };
};
