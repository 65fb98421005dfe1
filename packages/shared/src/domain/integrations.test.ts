import { expect, test } from 'vitest';
import { figmaServerNames, parseFigmaUrl, supabaseServerNames } from './integrations.ts';

test.each([
  ['https://www.figma.com/design/Ab_c-1/Landing?node-id=12-34', 'Ab_c-1', '12:34'],
  ['figma.com/file/abc?node-id=12%3A34', 'abc', '12:34'],
  ['  FIGMA.com/proto/abc?node-id=  ', 'abc', null],
  ['figma://figma.com/board/abc/', 'abc', null],
])('reads the link %s', (url, fileKey, nodeId) => expect(parseFigmaUrl(url)).toEqual({ fileKey, nodeId }));

test.each([
  'https://notfigma.com/file/abc',
  'https://figma.com.example.org/file/abc',
  'https://figma.com/files/abc',
  'https://figma.com/File/abc',
  'https://figma.com/file/a.c',
  'https://figma.com/file/abc?node-id=%25zz', // its node can't be decoded
  'not a link',
  '',
])('refuses "%s"', (url) => expect(parseFigmaUrl(url)).toBeNull());

const named = (...names: string[]) => names.map((name, i) => ({ id: `${i}-id-long-enough`, name }));

test.each([
  [['Landing'], ['figma']],
  [
    ['Landing', 'Café Déco'],
    ['figma-landing', 'figma-cafe-deco'],
  ],
  [
    ['Design', 'Design', 'Design 2'],
    ['figma-design', 'figma-design-2', 'figma-design-2-2'],
  ],
  [
    ['設計', 'Design'],
    ['figma-0-id-lon', 'figma-design'],
  ],
  [[], []],
])('design sources %j are served as %j', (names, servers) => {
  expect([...figmaServerNames(named(...names)).values()]).toEqual(servers);
});

test('names and ids without Latin letters still give different servers', () => {
  const entries = ['一', '二'].map((id) => ({ id, name: '店' }));
  expect([...figmaServerNames(entries).values()]).toEqual(['figma-source', 'figma-source-2']);
  expect([...supabaseServerNames(entries).values()]).toEqual(['supabase-一', 'supabase-二']);
});
