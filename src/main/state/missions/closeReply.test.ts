import { expect, test } from 'vitest';
import { isCloseConfirmation } from './closeReply.ts';

test.each([
  ['Encerrar', true],
  ['ENCERRAR!!', true],
  ['encerrar.', true],
  ['Sim, pode encerrar a missão!', true],
  ['sim', true],
  ['Yes — close it', false], // the long dash separates nothing
  ['yes, close it. Thanks!', true],
  ['Please go ahead and close this mission 👍🏽', true],
  ['sim obrigado', true],
  ['pode encerrar?', false],
  ['👍', false],
  ['', false],
  ['Yes, please', true],
  ['ok, close it', true],
  ['Sure!', true],
  ['sim, por favor', true],
  ['Pode sim, obrigada', true],
  ['ok', false],
  ['pode', false],
  ['go ahead', false],
  ['yes, go ahead', false],
  ['please', false],
  ['thanks', false],
  ['ok?', false],
  ['ok, but fix the title first', false],
  ['sure, after the tests', false],
  ['go ahead and fix the title', false],
  ['yes, continue', false],
  ['not yet', false],
  ['sim, mas antes corrija o rodapé', false],
  ['não encerrar', false],
  ['close the door', false],
])('%j confirms: %s', (text, confirms) => {
  expect(isCloseConfirmation(text)).toBe(confirms);
});

test('a long reply is judged at once', () => {
  const before = process.threadCpuUsage();
  for (const part of ['pode ', 'sim ,.- ', '! ', 'encerrar it ', 'go ahead and '])
    expect(isCloseConfirmation(`sim ${part.repeat(20_000)}x`)).toBe(false);
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(500);
});
