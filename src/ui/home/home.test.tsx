import { ClosedPanes, type Pane } from '@halvek/shared/domain/pane';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { avgContext } from '../frame/usage/index.ts';
import { useApp } from '../store/app.ts';
import { fmtRelative, growthPoints, planLabel, summarizeContext } from './figures.ts';
import { HomeScreen } from './HomeScreen.tsx';

afterEach(cleanup);

const aPane = (metrics: Partial<Pane['metrics']>, fields: Partial<Pane> = {}): Pane => {
  const idle = sampleSnapshot.panes.at(-1)!;
  return { ...idle, ...fields, metrics: { ...idle.metrics, ...metrics } };
};

test('context is weighed by requests; a closed pane is not carrying any', () => {
  const { byOrigin, heaviestLive } = summarizeContext([
    aPane({ requests: 4, contextTokens: 20, contextPeak: 30 }),
    ClosedPanes.parse(aPane({ requests: 6, contextTokens: 70, contextPeak: 90 })),
    aPane({ requests: 10, contextTokens: 0, contextPeak: 50 }), // began anew with the app
    aPane({ requests: 10, contextTokens: 40 }, { engine: 'maestro' }),
    aPane({ contextTokens: 999 }),
  ]);
  expect([avgContext(byOrigin.executor), byOrigin.executor.peak, avgContext(byOrigin.maestro), heaviestLive]).toEqual([
    50, 90, 40, 40,
  ]);
});

test('labels, times and lines', () => {
  expect(['a@b.c · max', 'a@b.c ·', null].map(planLabel)).toEqual(['max', 'a@b.c ·', null]);
  const later = (seconds: number) =>
    fmtRelative('2026-01-15T12:00', 'en', 'just now', Date.parse('2026-01-15T12:00') + seconds * 1000);
  expect([90, 29 * 86_400, 31 * 86_400].map(later)).toEqual(['1 minute ago', '29 days ago', 'Jan 15, 2026']);
  expect([[3, 5, 9], [0]].map(growthPoints)).toEqual([
    ['2.0,20.7', '60.0,14.4', '118.0,2.0'],
    ['2.0,30.0', '118.0,30.0'],
  ]);
});

test("the figures follow the panes without reading the memory again, and a project's card opens its tree", async () => {
  const bridge = createSampleBridge();
  bridge.install();
  useApp.getState().hydrate({ ...sampleSnapshot, panes: [] });
  render(<HomeScreen />);
  screen.getByText(/^No usage yet/);
  const card = await screen.findByText('ledger-api');
  const pane = aPane({ inputTokens: 1_000_000, outputTokens: 100_000, usd: 2 }, { model: 'sonnet' });
  for (const state of [{ panes: [pane] }, { panes: [], closedPanes: [ClosedPanes.parse(pane)] }]) {
    act(() => useApp.setState(state));
    screen.getByText(/^Halvek saved you \$\d+\.\d\d \(\d+%\)/);
  }
  act(() => useApp.setState(({ workspaces }) => ({ workspaces: [...workspaces] })));
  expect(bridge.inputs('projectMemory:read')).toHaveLength(3);

  fireEvent.click(card);
  await waitFor(() => expect(useApp.getState().screen).toBe('memory'));
  expect(bridge.inputs('workspace:activate')).toEqual([{ workspaceId: 'ledger-api' }]);
});
