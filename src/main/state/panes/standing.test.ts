import type { PaneStatus } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { isNews, standingOf } from './standing.ts';

test.each<[PaneStatus | undefined, hasMore: boolean, ReturnType<typeof standingOf>]>([
  ['starting', false, 'works'],
  ['thinking', false, 'works'],
  ['tool_use', false, 'works'],
  ['idle', false, 'rests'],
  ['idle', true, 'works'],
  ['waiting_for_input', true, 'asks'], // what waits in line can't reach it
  ['done', false, 'ended'],
  ['error', true, 'ended'],
  [undefined, false, 'ended'],
])('a pane that is %s, with more to do: %s, %s', (status, hasMore, standing) => {
  expect(standingOf(status, hasMore)).toBe(standing);
});

test.each<[standing: ReturnType<typeof standingOf>, facts: string, boolean]>([
  ['works', '', false],
  ['rests', '', true],
  ['rests', 'isKnown', false],
  ['rests', 'isExpectedToRest', false],
  ['ended', '', true],
  ['ended', 'isExpectedToRest', true], // a program that dies was expected by nobody
  ['ended', 'isKnown', false],
  ['asks', '', true],
  ['asks', 'isKnown', true],
  ['asks', 'isForPerson', true],
  ['asks', 'isKnown isForPerson', false],
  ['asks', 'isExpectedToRest isForPerson', true],
])('that a pane %s (%s) is news: %s', (standing, facts, expected) => {
  const has = (fact: string) => facts.split(' ').includes(fact);
  const seen = {
    standing,
    isKnown: has('isKnown'),
    isExpectedToRest: has('isExpectedToRest'),
    isForPerson: has('isForPerson'),
  };
  expect(isNews(seen)).toBe(expected);
});
