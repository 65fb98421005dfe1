import { expect, test } from 'vitest';
import { pngSize, portalCaptureRegion } from './regions.ts';

const rect = (x: number, width: number, height: number) => ({ x, y: 0, width, height });
const png = (width: number, height: number) => {
  const head = Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), Buffer.alloc(16)]);
  head.writeUInt32BE(width, 16);
  head.writeUInt32BE(height, 20);
  return head;
};

test.each([
  ['the desktop at twice its size', png(6400, 2160), null, rect(0, 3200, 1080)],
  ['another shape', png(1920, 1080), null, undefined],
  ['streams beyond the displays', png(4000, 2000), [rect(0, 4000, 2000)], rect(0, 4000, 2000)],
  ['no picture', Buffer.alloc(30, 1), null, undefined],
])('the region of %s', (_, picture, streams, region) => {
  const displays = [rect(0, 1920, 1080), rect(1920, 1280, 1024)];
  expect(portalCaptureRegion(pngSize(picture), displays, streams)).toEqual(region);
});
