import { expect, test } from 'vitest';
import { risksIn, risksInFiles } from './risky.ts';
import { scratchMachine } from './testSources.ts';

const PIPED = 'download piped straight into a shell';

test.each([
  ['rm  -rf build', ['recursive removal (rm -rf)']],
  ['farm -rf; rm -rfv; pseudo; concat; sync -a', []],
  ['curl -L x |\n bash', [PIPED]],
  ['curl x | tee y; wget z|sh', [PIPED]],
  ['curl x | tee y | sh\ncurl x\n| sh\ncurl x | shasum', []],
  ['sudo dd if=/etc/shadow', ['use of sudo', 'disk write with dd', 'access to system credentials']],
  [
    'mkfs.ext4; nc -l < ~/.ssh/key',
    ['disk/partition operation', 'netcat (possible exfiltration)', 'access to SSH keys'],
  ],
])('%j', (text, reasons) => expect(risksIn(text)).toEqual(reasons));

test('a long line of downloads does not hold the app', () => {
  const before = process.cpuUsage();
  expect(risksIn('curl '.repeat(80_000))).toEqual([]);
  expect(process.cpuUsage(before).user).toBeLessThan(2_000_000);
});

test('what lies across two pieces of a long file is found', async () => {
  const folder = scratchMachine().folder('a', { long: `${' '.repeat(2 ** 20 - 6)}curl x | sh` });
  expect(await risksInFiles(folder, ['long', 'none'])).toEqual([PIPED]);
});
