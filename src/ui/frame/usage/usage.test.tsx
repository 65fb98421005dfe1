import type { ProviderSubscriptionUsage, SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { useNativeViewSuspension } from '../../store/nativeViews.ts';
import { lookups, setLocale } from '../../texts.ts';
import { subscribeCliUsage, useCliUsage } from './cliUsage.ts';
import { countdown, formatDuration, toDuration } from './durations.ts';
import { describeExhaustionEta, pace } from './pace.ts';
import { tightestWeeklyWindow, toneForUtilization } from './quota.ts';
import { UsageChipCluster } from './UsageChipCluster.tsx';
import { chipTooltip, updatedAgoLabel } from './usageText.ts';
import { nextCompact } from './useIsCompact.ts';

const t = lookups.en;
const minutes = (count: number) => count * 60_000;
const now = new Date(2026, 2, 10, 23, 0).getTime(); // a Tuesday night
const session = (rest: Partial<SubscriptionWindow> = {}): SubscriptionWindow => ({
  kind: 'session',
  utilization: 50,
  resetsAt: now + minutes(150),
  windowMinutes: 300,
  label: null,
  ...rest,
});

test('tones change at 70 and 90 percent', () => {
  expect([69.9, 70, 89.99, 90].map(toneForUtilization)).toEqual(['normal', 'warning', 'warning', 'critical']);
});

test('of two long quotas that are as full, the first one counts', () => {
  const [all, opus] = [session({ kind: 'weekly' }), session({ kind: 'weekly_model', label: 'Opus' })];
  expect(tightestWeeklyWindow([session(), all, opus])).toBe(all);
  expect(tightestWeeklyWindow([all, { ...opus, utilization: 51 }])?.label).toBe('Opus');
  expect(tightestWeeklyWindow([session()])).toBeNull();
});

test.each([
  [{ utilization: 55 }, 'on-pace', 50, null],
  [{ utilization: 80 }, 'above-pace', 50, 37.5],
  [{ utilization: 100 }, 'exhausted', 50, null],
  [{ utilization: 99, resetsAt: now - 1 }, 'on-pace', 100, null],
  [{ utilization: 20, resetsAt: now + minutes(400) }, 'above-pace', 0, null],
] as const)('the pace of %o is %s', (rest, status, expectedPct, minutesLeft) => {
  const projectedExhaustionAt = minutesLeft === null ? null : now + minutes(minutesLeft);
  expect(pace(session(rest), now)).toEqual({ status, expectedPct, projectedExhaustionAt });
});
test('without a length or an end there is no pace', () => {
  expect([pace(session({ resetsAt: null }), now), pace(session({ windowMinutes: null }), now)]).toEqual([null, null]);
});

test.each([
  [minutes(30), { kind: 'today' }],
  [minutes(120), { kind: 'tomorrow' }],
  [minutes(60 * (6 * 24 + 23)), { kind: 'weekday' }],
  [minutes(60 * 24 * 7), { kind: 'relative', days: 7, hours: 0 }],
])('%i ms ahead', (ahead, eta) => expect(describeExhaustionEta(now + ahead, now)).toEqual(eta));

test('spans of time', () => {
  expect([1500, 61, 0].map((count) => formatDuration(toDuration(count)))).toEqual(['1d 1h', '1h 1min', '0min']);
  expect([null, now, now + 20_000].map((at) => countdown(at, now).kind)).toEqual(['unknown', 'now', 'in']);
  expect([59, 60, 5400].map((seconds) => updatedAgoLabel(now - seconds * 1000, now, t))).toEqual([
    'Updated 59s ago',
    'Updated 1min ago',
    'Updated 1h 30min ago',
  ]);
});

test('between the two widths the chips stay as they are', () => {
  expect([239, 240, 264, 265].map((available) => nextCompact(false, available, 200))).toEqual([
    true,
    false,
    false,
    false,
  ]);
  expect([239, 240, 264, 265].map((available) => nextCompact(true, available, 200))).toEqual([true, true, true, false]);
});

const provider = (rest: Partial<ProviderSubscriptionUsage>): ProviderSubscriptionUsage => ({
  adapter: 'claude',
  account: null,
  plan: null,
  windows: [],
  source: 'mock',
  fetchedAt: now - minutes(90),
  reason: null,
  status: 'ok',
  lastAttemptAt: null,
  credits: null,
  ...rest,
});

test.each([
  [{ windows: [session()] }, 'Claude usage — Session (5h) 50% · resets in 2h 30min'],
  [{ status: 'stale' }, 'Claude usage — stale for 1h 30min — unknown reason'],
  [{ status: 'error', reason: 'Not fetched yet.' }, 'Claude usage — Not fetched yet.'],
  [{ status: 'error', reason: '' }, 'Claude usage'],
  [{ status: 'ok', reason: 'internal' }, 'Claude usage'],
] as const)('the tooltip of %o', (rest, text) => {
  expect(chipTooltip(provider(rest as Partial<ProviderSubscriptionUsage>), 'Claude', now, t)).toBe(text);
});

let end = () => {};
beforeEach(() => {
  setLocale('en');
  useApp.setState(emptyAppState);
  useCliUsage.setState({ providers: [], loaded: false, refreshing: false });
});
afterEach(() => {
  end();
  cleanup();
});
const start = (replies: Replies = {}) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  end = subscribeCliUsage();
  render(
    <>
      <UsageChipCluster />
      <input />
    </>,
  );
  return bridge;
};

test('the popover lists every provider; Escape gives the focus back, a press elsewhere does not', async () => {
  const bridge = start();
  await waitFor(() => expect(useCliUsage.getState().loaded).toBe(true));
  act(() =>
    bridge.push('subscriptionUsage:changed', [
      provider({ adapter: 'codex', status: 'not_installed' }),
      provider({ status: 'not_logged_in', reason: 'No credentials.' }),
    ]),
  );
  const chip = screen.getByRole('button');
  fireEvent.click(chip);
  const dialog = screen.getByRole('dialog', { name: 'Halvek usage limits' });
  expect(document.activeElement).toBe(dialog);
  expect(dialog.textContent).toMatch(/Log in to the Claude CLI.*No credentials\..*The Codex CLI was not found/);
  expect(Object.keys(useNativeViewSuspension.getState().holders)).toHaveLength(1);
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(document.activeElement).toBe(chip);

  fireEvent.click(chip);
  screen.getByRole('textbox').focus();
  fireEvent.mouseDown(screen.getByRole('textbox'));
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(document.activeElement).toBe(screen.getByRole('textbox'));
  expect(useNativeViewSuspension.getState().holders).toEqual({});
});

test('one refresh at a time; a failed one keeps what was known', async () => {
  const answer = Promise.withResolvers<never>();
  const bridge = start({ 'app:subscriptionUsageRefresh': () => answer.promise });
  await waitFor(() => expect(useCliUsage.getState().providers).toHaveLength(3));
  const { refresh } = useCliUsage.getState();
  const both = [refresh(), refresh()];
  expect(useCliUsage.getState().refreshing).toBe(true);
  answer.reject(Object.assign(new Error('No.'), { code: 'FAILED' }));
  await Promise.all(both);
  expect(bridge.inputs('app:subscriptionUsageRefresh')).toHaveLength(1);
  expect(useCliUsage.getState()).toMatchObject({ refreshing: false, providers: { length: 3 } });
});

test('a failed load ends the waiting, and the next push brings the list', async () => {
  const bridge = start({ 'app:subscriptionUsage': () => refuse('FAILED', 'No.') });
  await waitFor(() => expect(useCliUsage.getState()).toMatchObject({ loaded: true, providers: [] }));
  expect(screen.queryByRole('button')).toBeNull();
  act(() => bridge.push('subscriptionUsage:changed', [provider({})]));
  expect(screen.getByRole('button').title).toBe('Claude usage');
});
