import { WebElement } from '@halvek/shared/domain/web/page';
import { expect, test } from 'vitest';
import {
  chooseWindow,
  isStillMeant,
  steadily,
  webStateToken,
  webWindowToken,
  type WindowAsk,
} from './elementWindows.ts';

/** The controls 70 to 79 are in view. */
const aPage = (focusedIndex: number | null = null, renamed = -1, document = 1) => ({
  url: '',
  document,
  truncated: false,
  cutNames: [],
  icons: [],
  months: [],
  captions: [],
  focusedIndex,
  elements: Array.from({ length: 100 }, (_, index) =>
    WebElement.parse({
      index,
      role: index < 75 ? 'button' : 'link',
      name: index === renamed ? 'Other' : `Ação  ${index}`,
      inViewport: index >= 70 && index < 80,
    }),
  ),
});

test.each<[number | null, WindowAsk, object]>([
  [48, {}, { mode: 'focus', first: 0, last: 59, next: 60 }],
  [49, {}, { first: 34, last: 93 }],
  [95, {}, { first: 40, last: 99, next: null }],
  [null, { query: ' ' }, { mode: 'screen', first: 20 }],
  [5, { from: 70 }, { mode: 'from', first: 40, next: null }],
  [null, { query: 'button' }, { mode: 'query', shown: 60, matched: 75, next: 60 }],
  [null, { query: 'button', from: 60 }, { shown: 15, next: null }],
  [null, { query: 'ACAO 99' }, { first: 99, shown: 1 }],
])('with the focus at %s, the ask %j shows %j', (focus, ask, descriptor) => {
  expect(chooseWindow(aPage(focus), ask).descriptor).toMatchObject(descriptor);
});

test('a token changes with the controls up to the end of its window, with the window and with the document', () => {
  const token = (from: number, renamed?: number, document?: number) =>
    webWindowToken(aPage(null, renamed, document), chooseWindow(aPage(), { from }).globals);
  expect(token(10, 70)).toBe(token(10));
  expect(new Set([token(10), token(10, 0), token(10, 69), token(0), token(0, -1, 2)]).size).toBe(5);
  expect(webStateToken('', [WebElement.parse({ index: 0, role: 'button', name: 'Go' })])).toBe(
    '2e6a061dd212ed7b0dbac2b9',
  );
});

const aLong = (part: number, minutes: number) =>
  `Radio play ${part} of the year, 3 of ${minutes} peers, ${minutes} minutes`;
const aRow = (name: string, left: number) =>
  `${name} ${left} kB/s ${left} m 3 s 1.0${left} 6.29 MB 0 of ${left} 3 of 9 12/29/2026`;
test.each([
  ['button', ['Pay 100 €'], ['Pay 200 €'], { isStale: true }],
  ['button', ['Delete', 'Invoice 17'], ['Delete', 'Invoice 18'], { isStale: true }],
  ['button', ['Go', 'Up for 9 s'], ['Go', 'Up for 10 s'], { isStale: false }],
  ['other', ['10:30', '11:30'], ['11:30', '12:30'], { isStale: true }],
  ['other', ['Film 1, 45 %'], ['Film 1, 46 %'], { isStale: false }],
  ['other', ['Film 1, 45 %', 'Film 2, 9 %'], ['Film 3, 1 %', 'Film 4, 2 %'], { isStale: true }],
  ['other', ['Copy, 3 min old', 'Copy, 9 min old'], ['Copy, 1 min old', 'Copy, 4 min old'], { isStale: true }],
  ['other', ['Go', 'Film 1, 3 MB (Ratio 1.90)'], ['Go', 'Film 1, 4 MB (Ratio 2.05)'], { isStale: false }],
  ['other', [aRow('Film 1', 9)], [aRow('Film 1', 8)], { isStale: false }],
  ['other', [aRow('Film 1.5', 9)], [aRow('Film 1.6', 9)], { isStale: true }],
  ['other', ['Go', 'Disc, 9 MB 3 of 5'], ['Go', 'Disc, 9 MB 4 of 5'], { isStale: true }],
  ['button', ['Pay 12.50'], ['Pay 99.00'], { isStale: true }],
  ['link', ['Pay 12.50'], ['Pay 99.00'], { isStale: true }],
  ['link', ['R$ 12,50 COMPRAR'], ['R$ 99,00 COMPRAR'], { isStale: true }],
  ['link', ['Details', 'Buy 101.23', 'Sell 101.20'], ['Details', 'Buy 98.70', 'Sell 98.60'], { isStale: false }],
  ['button', ['Buy', 'Copper 101.23 -0.4 %'], ['Buy', 'Copper 98.70 +0.2 %'], { isStale: false }],
  ['link', ['Copper 1,101.23'], ['Copper 998.70'], { isStale: false }],
  ['link', ['Bill of 29.12.2026'], ['Bill of 30.12.2026'], { isStale: true }],
  ['link', ['Copper 101.23', 'Copper 55.10'], ['Copper 98.70', 'Copper 55.10'], { isStale: true }],
  ['other', [aLong(17, 9)], [aLong(17, 8)], { isStale: false }],
  ['other', [aLong(17, 9)], [aLong(18, 9)], { isStale: true }],
] as const)('a step on the first %s of %j, which are now %j: %j', (role, before, now, { isStale }) => {
  const pageOf = (names: readonly string[]) => ({
    ...aPage(),
    elements: names.map((name, index) => WebElement.parse({ index, role, name })),
  });
  const shown = chooseWindow(pageOf(before));
  const [token, tokenNow] = [before, now].map((names) => webWindowToken(steadily(pageOf(names)), shown.globals));
  expect(token === tokenNow && isStillMeant(0, shown, pageOf(now))).toBe(!isStale);
});
