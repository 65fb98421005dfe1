import type { BotEvent } from '@halvek/shared/domain/bot/event';
import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { sampleBots } from '../fakeBridge/sampleBots.ts';
import './Bar.tsx'; // else the test would wait for its first compilation
import { DesktopControlIndicator } from './DesktopControlIndicator.tsx';
import { expire } from './store.ts';

afterEach(cleanup);

test('each run has a row, which Stop marks and which goes when the run ends or falls idle', async () => {
  const canceled: string[] = [];
  const bridge = createSampleBridge(sampleBots, {
    'bots:cancel': ({ runId }) => ({ runId, canceled: canceled.push(runId) > 0 }),
  });
  bridge.install();
  render(<DesktopControlIndicator />);
  const at = Date.now();
  const click = { type: 'desktop.activity', botId: 'gone', action: 'click', target: '4,2', via: 'model', ok: true, at };
  const push = (event: object) => act(() => bridge.push('bots:event', { ...click, ...event } as BotEvent));
  // A long text can be stopped from its first letter on.
  const begin = () =>
    act(() => bridge.push('bots:desktopStrip', { ...click, runId: 'one', botName: 'Ada', ok: null } as DesktopStrip));
  begin();
  await screen.findByRole('button', { name: 'Stop' });
  screen.getByText(/^Clicking · 4,2/);
  expect(screen.queryByRole('button', { name: /action/ })).toBeNull();
  for (let count = 0; count < 13; count++) push({ runId: 'one' });
  push({ runId: 'two' });

  fireEvent.click(await screen.findByRole('button', { name: '13 actions' }));
  expect(screen.getAllByRole('listitem')).toHaveLength(12);
  fireEvent.click(screen.getAllByRole('button', { name: 'Stop' })[1]!);
  screen.getByRole('button', { name: 'Stopping…' });
  await vi.waitFor(() => expect(canceled).toEqual(['two']));

  push({ type: 'run.finished', runId: 'two' });
  act(() => expire(at + 60_000));
  expect(screen.getAllByText('A bot is controlling this computer')).toHaveLength(1);
  begin();
  act(() => expire(Date.now() + 60_001));
  screen.getByRole('alert'); // its next action is under way, and may be a long text
  push({ runId: 'one' });
  act(() => expire(at + 60_001));
  expect(screen.queryByRole('alert')).toBeNull();
});
