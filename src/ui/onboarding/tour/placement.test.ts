import { expect, test } from 'vitest';
import { getPosition } from './placement.ts';
import type { Placement } from './steps.ts';

const box = (left: number, top: number, right: number, bottom: number) => ({
  left,
  top,
  width: right - left,
  height: bottom - top,
});
type Case = [string, ReturnType<typeof box> | null, Placement, Partial<ReturnType<typeof getPosition>>, number?];

test.each<Case>([
  ['a bar over the whole width', box(0, 40, 1280, 80), 'bottom', { left: 16, top: 94, width: 400, origin: 'top-left' }],
  ['a sidebar', box(0, 80, 218, 800), 'right', { left: 232, top: 440, width: 400, origin: 'left' }],
  ['a wide grid', box(218, 80, 1280, 800), 'left', { left: 749, top: 440, width: 400, origin: 'center' }],
  ['a bar at the bottom', box(200, 740, 900, 800), 'top', { left: 200, top: 726, origin: 'bottom-left' }],
  ['too little room above', box(200, 200, 900, 240), 'top', { top: 254, origin: 'top-left' }],
  ['too little room below', box(200, 600, 900, 640), 'bottom', { top: 586, origin: 'bottom-left' }],
  ['little room on both sides', box(130, 300, 1100, 400), 'right', { width: 150, origin: 'left' }],
  ['more room on the other side', box(230, 300, 1100, 400), 'right', { left: 216, width: 200, origin: 'right' }],
  ['a button in a corner', box(180, 90, 206, 116), 'right', { left: 220, top: 130, origin: 'left' }],
  ['nothing to point at', null, 'right', { left: 640, top: 400, width: 400, origin: 'center' }],
  ['a narrow window', box(0, 40, 360, 80), 'bottom', { left: 16, width: 328 }, 360],
])('%s', (_name, anchor, placement, expected, innerWidth = 1280) => {
  expect(getPosition(anchor, placement, { innerWidth, innerHeight: 800 })).toMatchObject(expected);
});
