import { expect, test } from 'vitest';
import { WEB_ADDRESS } from './webAddress.ts';

test.each([
  ['See https://example.org/wiki/Rust_(language).', 'https://example.org/wiki/Rust_(language)'],
  ['(see https://example.org/a_(b)_c?d=1)', 'https://example.org/a_(b)_c?d=1'],
  ['on 0.0.0.0 (http://0.0.0.0:8000/) ...', 'http://0.0.0.0:8000/'],
  ['[docs](https://example.org/a), and more', 'https://example.org/a'],
  ['fetch(https://example.org/a(b', 'https://example.org/a'],
])('%s', (line, address) => expect(WEB_ADDRESS.exec(line)?.[0]).toBe(address));
