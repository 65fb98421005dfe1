/** Our own versions and their order, by the rules of Semantic Versioning 2.0.0. */

export const SEMVER =
  /^(0|[1-9]\d*)\.(0|[1-9]\d*)\.(0|[1-9]\d*)(?:-([0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*))?(?:\+[0-9A-Za-z-]+(?:\.[0-9A-Za-z-]+)*)?$/;

type Semver = {
  core: [major: number, minor: number, patch: number];
  prerelease: string[] | null;
};

export const parseSemver = (version: string): Semver => {
  const match = SEMVER.exec(version);
  if (!match) throw new Error(`Invalid semantic version: ${version}`);
  const [, major, minor, patch, prerelease] = match;
  return { core: [Number(major), Number(minor), Number(patch)], prerelease: prerelease?.split('.') ?? null };
};

type Order = -1 | 0 | 1;
const order = <T extends number | string>(left: T, right: T): Order => (left < right ? -1 : left > right ? 1 : 0);

/** -1 when `left` is the older version, 1 when it is the newer, 0 when they rank the same. */
export const compareSemver = (left: string, right: string): Order => {
  const a = parseSemver(left);
  const b = parseSemver(right);
  for (const [index, number] of a.core.entries()) {
    const result = order(number, b.core[index]!);
    if (result) return result;
  }
  if (!a.prerelease || !b.prerelease) return order(a.prerelease ? 0 : 1, b.prerelease ? 0 : 1);
  return comparePrereleases(a.prerelease, b.prerelease);
};

const comparePrereleases = (left: string[], right: string[]): Order => {
  for (const [index, a] of left.entries()) {
    const b = right[index];
    if (b === undefined) return 1;
    const result = compareIdentifiers(a, b);
    if (result) return result;
  }
  return order(left.length, right.length);
};

/** Numbers rank below words. */
const compareIdentifiers = (left: string, right: string): Order => {
  const [leftIsNumber, rightIsNumber] = [/^\d+$/.test(left), /^\d+$/.test(right)];
  if (leftIsNumber && rightIsNumber) return order(Number(left), Number(right));
  if (leftIsNumber !== rightIsNumber) return leftIsNumber ? -1 : 1;
  return order(left, right);
};
