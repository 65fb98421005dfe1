import { expect, test, vi } from 'vitest';
import { type CrashReport, relayCrashReports } from '../bridge/crashReports.ts';
import { applyRendererTelemetry } from './telemetry.ts';

const fail = (message: string) => dispatchEvent(new ErrorEvent('error', { error: new Error(message) }));

test('errors are reported only while the person agrees', async () => {
  const send = vi.fn<(report: CrashReport) => Promise<void>>(async () => {});
  relayCrashReports(send);
  const messages = () => send.mock.calls.map(([report]) => report.message);

  void applyRendererTelemetry('granted');
  await applyRendererTelemetry('denied'); // waits for the start before it, and ends it
  fail('too early');
  await applyRendererTelemetry('granted', () => Promise.reject(new Error('offline')));
  await applyRendererTelemetry('granted');
  await applyRendererTelemetry('granted');
  fail('seen');
  await applyRendererTelemetry('unset');
  fail('too late');
  expect(messages()).toEqual(['seen']);
});
