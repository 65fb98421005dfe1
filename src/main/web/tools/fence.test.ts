import { expect, test } from 'vitest';
import { webRefusalLine } from '../refusalLine.ts';
import { safeWebMessage, wrapWebPage } from './fence.ts';

test.each([
  [8000, false, 0],
  [8001, true, 1],
  [10, true, 1],
])('a text of %i characters, cut before: %s, has %i notices', (length, truncated, notices) => {
  const page = { accountId: 'a', finalUrl: '', title: 'Two\nlines', text: 'x'.repeat(length), truncated };
  const fenced = wrapWebPage('read', page);
  expect(fenced.split('[truncated by Halvek Evu]')).toHaveLength(notices + 1);
  expect(fenced).toContain('\n[title] Two lines\n[text]\nx');
});

test.each([
  ['Cannot open /home/ana/My Pictures/a.png.', 'Cannot open [path].'],
  ['(C:\\Users\\Ana Lima\\a.png)', '([path])'],
  ['at FILE:///tmp/a and \\\\server\\share\\a, ~/a/b', 'at [path] and [path], [path]'],
  ['https://shop.example/a/b, src/a/b and /tmp', 'https://shop.example/a/b, src/a/b and /tmp'],
])('a failure names no path of this machine: %s', (message, safe) => expect(safeWebMessage(message)).toBe(safe));

test('a scripted bot says why it could not, and where that is mended', () => {
  expect(webRefusalLine({ tool: 'web_page_read', code: 'web/grant-required', locale: 'en', maxAccounts: 20 })).toBe(
    'The bot tried to read the page, but it could not: That bot needs your permission for this account first. You manage this in Web accounts.',
  );
});
