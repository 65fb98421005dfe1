import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { Terminal } from '../../src/main/panes/pty.ts';

test('a program that ends while its output is held back is heard to its last word', async () => {
  let output = '';
  const ended = Promise.withResolvers<number>();
  const terminal = new Terminal({
    file: '/bin/sh',
    args: ['-c', 'echo out of memory; exit 3'],
    verbatim: false,
    cwd: tmpdir(),
    env: {},
    onData: (text) => (output += text),
    onExit: ended.resolve,
  });
  terminal.pause();
  expect(await ended.promise).toBe(3);
  expect(output).toBe('out of memory\r\n');
});
