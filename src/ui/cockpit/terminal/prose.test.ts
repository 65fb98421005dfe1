import { Terminal } from '@xterm/headless';
import { expect, test } from 'vitest';
import { Prose } from './prose.ts';

const rowsOf = ({ buffer: { active } }: Terminal) =>
  Array.from({ length: active.length }, (_, row) => active.getLine(row)!.translateToString(true));

test('lines end between words at each width, and who reads further up stays at the same words', async () => {
  const terminal = new Terminal({ cols: 40, rows: 4, scrollback: 1000, allowProposedApi: true });
  const prose = new Prose(terminal);
  const items = Array.from({ length: 30 }, (_, n) => `${n}. The reviewer looks at card ${n} now, and tests it.`);
  await new Promise<void>((taken) => prose.write(`${items.join('\r\n')}\r\n`, taken));
  expect(rowsOf(terminal).slice(0, 3)).toEqual([
    '0. The reviewer looks at card 0 now, and',
    '   tests it.',
    '1. The reviewer looks at card 1 now, and',
  ]);
  terminal.scrollToLine(20); // item 10

  for (const cols of [24, 90, 33, 40]) {
    terminal.resize(cols, 4);
    await expect.poll(() => rowsOf(terminal)[terminal.buffer.active.viewportY]).toMatch(/^10\. The reviewer/);
    const text = rowsOf(terminal).join('\n');
    expect(text.split(/\s+/)).toEqual(`${items.join(' ')} `.split(' '));
    expect(Math.max(...rowsOf(terminal).map(({ length }) => length))).toBeLessThanOrEqual(cols);
  }
  terminal.scrollToBottom();
  terminal.resize(24, 4);
  await expect
    .poll(() => rowsOf(terminal).slice(0, 2))
    .toEqual(['0. The reviewer looks at', '   card 0 now, and tests']);
  const { viewportY, baseY } = terminal.buffer.active;
  expect(viewportY).toBe(baseY);
});
