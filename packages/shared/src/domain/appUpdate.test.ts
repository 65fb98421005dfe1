import { expect, test } from 'vitest';
import { UpdateStatus } from './appUpdate.ts';

const status = { state: 'available', currentVersion: '1.4.0', checkedAt: '2026-01-02T03:04:05.678Z' };

test.each([
  [{}, true],
  [{ latestVersion: '1.5.0', releasedAt: '2026-01-01T10:00:00+02:00', notes: 'New' }, true],
  [{ releasedAt: '2026-01-01T10:00:00' }, false], // a time somewhere
  [{ install: { phase: 'error', method: 'deb', supported: true, errorCode: 'update/checksum' } }, true],
  [{ install: { phase: 'error', method: 'deb', supported: true, errorCode: 'checksum' } }, false],
])('an update status with %j is accepted: %s', (change, accepted) => {
  expect(UpdateStatus.safeParse({ ...status, ...change }).success).toBe(accepted);
});
