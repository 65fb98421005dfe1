import { formatAttachments } from '@halvek/shared/domain/attachment';
import { expect, test } from 'vitest';
import type { Said } from './conversation.ts';
import { CLOSE_CONFIRMED, hasAskedFor, ONLY_FILES } from './personsWords.ts';

const user = (text: string): Said => ({ from: 'user', text });
const maestro = (text: string): Said => ({ from: 'maestro', text });

test.each([
  ['Please use the pane\nthat I have opened.', 'use the pane that I have opened | “Use the pane… that I have opened!”'],
  ['Look at the log, then stop pane-3 and go on', 'stop pane-3 | Stop pane-3 and go on'],
  ['ok, you can close it', 'you can close it'],
  ["Don't ask again, rerun it", "rerun it | Don't ask again, rerun it"],
  ['Limpa a tela', 'limpa a tela'],
  ['Já chega. Feche!', 'feche | Já chega. Feche'],
  ['Para!', 'para'],
  ['Pode usar o meu terminal', 'pode usar o meu terminal | usar o meu'],
  ['关闭终端', '关闭终端'],
])('of %j, these are orders: %s', (text, quotes) => {
  expect(quotes.split(' | ').filter((quote) => !hasAskedFor(quote, [user(text)], []))).toEqual([]);
  expect(quotes.split(' | ').filter((quote) => !hasAskedFor(quote, [], [text]))).toEqual([]);
});

test.each([
  ['Please use the pane that I have opened', 'the | pane | use | the pane | he pane | close the pane | please | … | '],
  ["Don't close it. Leave my terminal alone", "close it | Don't close it | my terminal | don't"],
  ['Não feche o terminal', 'feche o terminal | feche | Não feche o terminal'],
  [CLOSE_CONFIRMED, 'The user confirmed closing the mission | call mission_finish now'],
  [ONLY_FILES, 'see the attached files below'],
  [`Like this${formatAttachments([{ path: '/close the pane.png', name: '', size: 1, mime: '' }])}`, 'close the pane'],
])('of %j, these say nothing: %s', (text, quotes) => {
  expect(quotes.split(' | ').filter((quote) => hasAskedFor(quote, [user(text)], []))).toEqual([]);
});

test('a yes counts as the last word, to what was asked about a pane', () => {
  const asked = [user('Build it'), maestro('May I run the tests in your terminal?')];
  const may = (quote: string, ...said: Said[]) => hasAskedFor(quote, said, []);
  for (const yes of ['Yes', 'sim, pode', 'go ahead', 'Ja']) expect(may(yes, ...asked, user(yes))).toBe(true);
  expect(may('yes', ...asked, user('yes'), maestro('Done. Tabs or spaces?'), user('Tabs'))).toBe(false);
  expect(may('yes', user('Build it'), maestro('Close the mission?'), user('yes'))).toBe(false);
  expect(may('no', ...asked, user('no'))).toBe(false);
});
