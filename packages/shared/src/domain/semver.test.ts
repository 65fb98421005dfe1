import { expect, test } from 'vitest';
import { compareSemver, parseSemver } from './semver.ts';

test('versions rank by number, then releases above pre-releases, then by their identifiers', () => {
  const ascending = [
    '0.9.9',
    '1.0.0-1',
    '1.0.0-2',
    '1.0.0-11',
    '1.0.0-Alpha',
    '1.0.0-alpha',
    '1.0.0-alpha.1',
    '1.0.0-alpha.beta',
    '1.0.0-beta',
    '1.0.0-beta.2',
    '1.0.0-beta.11',
    '1.0.0-rc.1',
    '1.0.0',
    '1.0.1',
    '1.9.0',
    '1.10.0',
    '2.0.0-beta',
    '2.0.0',
    '10.0.0',
  ];
  for (const [i, left] of ascending.entries()) {
    for (const [j, right] of ascending.entries()) {
      expect([left, right, compareSemver(left, right)]).toEqual([left, right, Math.sign(i - j)]);
    }
  }
});

test.each([
  ['1.0.0+build.1', '1.0.0+build.2'],
  ['1.0.0-rc.1+x', '1.0.0-rc.1'],
  ['1.0.0-rc.01', '1.0.0-rc.1'],
])('%s ranks as %s', (left, right) => expect(compareSemver(left, right)).toBe(0));

test.each(['01.0.0', '1.0', 'v1.0.0', ' 1.0.0', '1.0.0 ', '1.0.0\n', '1.0.0-', '1.0.0+', '1.0.0-a..b', 'latest', ''])(
  '%j is no version',
  (version) => expect(() => parseSemver(version)).toThrow(`Invalid semantic version: ${version}`),
);
