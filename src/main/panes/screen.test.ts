import { createRequire } from 'node:module';
import { limitCounts } from '@halvek/shared/terminalCounts';
import type * as Headless from '@xterm/headless';
import { afterEach, expect, test, vi } from 'vitest';
import { Screen } from './screen.ts';

afterEach(() => vi.restoreAllMocks());

test('a program repeats a letter no further than the line is long', async () => {
  const screen = new Screen({ cols: 20, rows: 5 });
  screen.write('a\x1b[100000b\r\nend');
  await vi.waitFor(() => expect(screen.text()).toMatch(/^a{21}\nend/));
});

test('an emulator is told no greater count than its size, however it is written', async () => {
  const { Terminal } = createRequire(import.meta.url)('@xterm/headless') as typeof Headless;
  const terminal = new Terminal({ cols: 20, rows: 5, allowProposedApi: true });
  const told: unknown[] = [];
  for (const final of ['b', 'I', 'Z', 'L', 'M', 'S', 'T'])
    terminal.parser.registerCsiHandler({ final }, ([count]) => told.push(final, count) > 0); // in place of its own
  limitCounts(terminal);
  const printed = '\x1b[2147483647b\x1b[99999I\x1b[21;1Z\x1b[2147483647L\x1b[6M\x1b[0000000009S\x1b[3T\x1b[L';
  await new Promise<void>((resolve) => terminal.write(printed, resolve));
  expect(told).toEqual(['b', 20, 'I', 20, 'Z', 20, 'L', 5, 'M', 5, 'S', 5, 'T', 3, 'L', 0]);
});

test('orders to scroll leave room for others, and a picture taken meanwhile is whole', async () => {
  const screen = new Screen({ cols: 80, rows: 24 });
  const link = `\x1b]8;;https://a.example/${'x'.repeat(3000)}\x1b\\`;
  screen.write(`${'\x1b[99S'.repeat(2000) + link}end`);
  const pictures: string[] = [];
  while (screen.rows()[0] !== 'end') {
    if (pictures.length < 5) pictures.push(screen.picture());
    await new Promise(setImmediate);
  }
  expect(pictures).toHaveLength(5);
  const drawn = new Screen({ cols: 80, rows: 24 });
  drawn.write(pictures.at(-1)!);
  await vi.waitFor(() => expect(drawn.rows()[0]).toBe('end'), 10_000);
});

test('what a program draws at once is never seen half drawn, however slow the machine', async () => {
  let time = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => (time += 1000));
  const screen = new Screen({ cols: 80, rows: 24 });
  const row = '\x1b[2K\x1b[38;5;9mred\x1b[39m \x1b]8;;https://a.example/\x1b\\link\x1b]8;;\x1b\\ '.repeat(8);
  screen.write(`\x1b[?2026h\x1b[H\x1b[J${Array(24).fill(row).join('\r\n')}\x1b[?2026l`);
  while (!screen.rows()[0]) await new Promise(setImmediate);
  expect(screen.rows()[23]).toContain('link');
});

test.each([
  ['❯ \x1b[7mO\x1b[27m\x1b[2mnce fixed, resend', '❯ '],
  ['❯ /co\x1b[7mn\x1b[27m\x1b[2mtext', '❯ /co'],
  ['❯ typed\x1b[7m \x1b[27m', '❯ typed '],
])('what a suggestion begins with, below the cursor, was not typed: %j', async (row, solid) => {
  const screen = new Screen({ cols: 80, rows: 5 });
  screen.write(row);
  await vi.waitFor(() => expect(screen.rows()[0]).not.toBe(''));
  expect(screen.solidRow(0)).toBe(solid);
});
