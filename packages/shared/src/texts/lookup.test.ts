import { expect, test } from 'vitest';
import { BUNDLES, leaf } from './bundles.ts';
import { evolution } from './en/evolution.ts';
import { en } from './en/index.ts';
import { interpolate } from './interpolate.ts';
import { resolveLocale } from './locale.ts';
import { createLookups, textOr } from './lookup.ts';
import { evolution as evolutionPt } from './pt/evolution.ts';
import { pt } from './pt/index.ts';

const lookups = createLookups({ evolution }, { evolution: evolutionPt }, createLookups(en, pt));

const leavesOf = (tree: object, path = ''): [key: string, text: string][] =>
  Object.entries(tree).flatMap(([name, node]) =>
    typeof node === 'string' ? [[path + name, node]] : leavesOf(node, `${path}${name}.`),
  );
const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+\}\}/g))].sort().join();

test('both languages hold the same keys and placeholders', () => {
  const english = leavesOf(BUNDLES.en);
  const portuguese = new Map(leavesOf(BUNDLES['pt-BR']));
  expect([...portuguese.keys()].sort()).toEqual(english.map(([key]) => key).sort());
  const differing = english.filter(([key, text]) => placeholders(portuguese.get(key)!) !== placeholders(text));
  expect(differing).toEqual([]);
  expect([...english, ...portuguese].filter(([, text]) => !text || /[\n`]|\.\.\./.test(text))).toEqual([]);
});

test('no text was left in English', () => {
  const portuguese = new Map(leavesOf(BUNDLES['pt-BR']));
  // Names, addresses and words such as "Squad" are the same in both; a whole sentence never is.
  const same = leavesOf(BUNDLES.en).filter(([key, text]) => portuguese.get(key) === text);
  expect(same.length).toBeLessThan(170);
  expect(same.filter(([, text]) => /[a-z]\.$/.test(text))).toEqual([]);
});

test.each([
  ['en', 0, '0 annotations'],
  ['en', 1, '1 annotation'],
  ['en', 1_000_000, '1000000 annotations'],
  ['pt-BR', 0, '0 anotação'],
  ['pt-BR', 1, '1 anotação'],
  ['pt-BR', 2, '2 anotações'],
  ['pt-BR', 1_000_000, '1000000 anotações'],
] as const)('%s counts %i', (locale, count, text) => {
  expect(lookups[locale]('browser.countLabel', { count })).toBe(text);
});

test('a form for zero and a text without forms are found', () => {
  const t = lookups.en;
  expect(t('evolution.overview.observed', { count: 0 })).not.toBe(t('evolution.overview.observed', { count: 2 }));
  expect(t('squads.builder.recipesDerived', { count: 1 })).toContain('1');
});

test('names from outside find no inherited property', () => {
  expect(textOr(lookups.en, 'memory.sections.constructor', 'constructor')).toBe('constructor');
  expect(textOr(lookups['pt-BR'], 'memory.sections.Architecture', 'Architecture')).toBe('Arquitetura');
  expect(leaf('en', ['memory', 'sections', 'constructor', 'name'])).toBeUndefined();
  expect(leaf('en', ['memory'])).toBeUndefined();
  expect(leaf('en', ['common', 'close'])).toBe('Close');
});

test('values are put in as they are', () => {
  expect(interpolate('{{a}} {{b}} {{a-b}} {{n}}', { a: '$& {{b}}', n: 0 })).toBe('$& {{b}} {{b}} {{a-b}} 0');
});

test.each([
  ['system', 'pt-PT', 'pt-BR'],
  ['system', 'PT-br', 'pt-BR'],
  ['system', 'en-GB', 'en'],
  ['system', '', 'en'],
  ['en', 'pt-BR', 'en'],
  ['pt-BR', 'en', 'pt-BR'],
] as const)('%s on a computer that speaks "%s" gives %s', (choice, system, locale) => {
  expect(resolveLocale(choice, system)).toBe(locale);
});
