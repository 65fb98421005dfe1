import { expect, test } from 'vitest';
import type { PageAnnotationPayload } from './message.ts';
import { buildAnnotation, commentsIn, cropArea, formatAnnotationsMessage } from './pins.ts';

const payload: PageAnnotationPayload = {
  t: 'annotation',
  kind: 'element',
  comment: ' Make it\ngreen ',
  pageUrl: 'http://localhost:5173/cart#total',
  pageTitle: 'Cart',
  point: { x: 10.006, y: 20 },
  rect: { x: 5, y: 15, width: 100, height: 30.5 },
  scroll: { x: 0, y: 300 },
  viewport: { width: 900, height: 600, dpr: 1.333333 },
  element: { selector: '#buy', tag: 'BUTTON', text: 'Buy now', html: '<button id="buy">', styles: {} },
};
const context = { paneId: 'p', screenshotPath: '/crops/1.png', createdAt: 1 };

test('the maestro reads where each comment belongs', () => {
  const pins = [
    buildAnnotation(payload, { ...context, id: '1', index: 1 }),
    buildAnnotation(
      { ...payload, kind: 'region', element: null, pageTitle: '', pageUrl: 'http://localhost:5173/cart' },
      { ...context, id: '2', index: 2, screenshotPath: null },
    ),
  ];
  expect(pins[0]).toMatchObject({ point: { x: 10.01, y: 20 }, viewport: { dpr: 1.333333 } });
  const message = formatAnnotationsMessage(pins, { note: ' Soon\nplease ', jsonPath: '/crops/batch.json' });
  expect(commentsIn(message)).toBe('Soon\nplease\nMake it green\nMake it green');
  expect(message.replaceAll(/ id="\w+"/g, '').replace(/^Only .*\n/m, '')).toBe(
    `[Browser annotations] The user annotated 2 spots on the running app (1 page) in the Evu browser pane and wants them addressed.
Each pin gives the CSS selector, tag, visible text and a cropped screenshot (Read the PNG to see it) — locate the element in the source code from these instead of guessing.

User note: Soon
please

#1 [element] Make it green
<annotated_page untrusted="true">
url: http://localhost:5173/cart#total (Cart)
selector: #buy
tag: <button> text: "Buy now"
</annotated_page>
   rect: x=5 y=15 100×31 at viewport 900×600 (scroll 0,300); click point 10,20
   screenshot: /crops/1.png

#2 [region] Make it green
<annotated_page untrusted="true">
url: http://localhost:5173/cart
</annotated_page>
   rect: x=5 y=15 100×31 at viewport 900×600 (scroll 0,300); click point 10,20
   screenshot: (capture failed)

Full details (redacted outerHTML + computed styles per pin): /crops/batch.json`,
  );
});

test.each([
  [
    { x: 100, y: 100, width: 50, height: 20 },
    { x: 76, y: 76, width: 98, height: 68 },
  ],
  [
    { x: 0, y: 590, width: 900, height: 50 },
    { x: 0, y: 566, width: 900, height: 34 },
  ],
  [{ x: 0, y: 700, width: 900, height: 50 }, null],
])('the picture of %j shows %j', (rect, area) => expect(cropArea(rect, payload.viewport)).toEqual(area));
