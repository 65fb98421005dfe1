import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { sampleCatalog, sampleSnapshot } from '../../fakeBridge/sample.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { useNativeViewSuspension } from '../../store/nativeViews.ts';
import { UnsavedPagesDialog } from '../../frame/UnsavedPagesDialog.tsx';
import { arrange, layoutNamed } from './layout.ts';
import { MemoryPressureReadout } from './MemoryPressureReadout.tsx';
import { contextTone, folderName } from './paneFacts.ts';
import { PaneGrid } from './PaneGrid.tsx';

beforeEach(() => {
  useApp.setState(emptyAppState);
  useApp.getState().hydrate(sampleSnapshot);
  useApp.setState({ catalog: sampleCatalog, billing: { mode: 'subscription', plan: 'max' } });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const start = (replies: Replies = {}) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  render(<PaneGrid />);
  return bridge;
};
const paneNames = () => screen.getAllByRole('region').map((pane) => pane.getAttribute('aria-label'));
const paneOf = (name: string) => within(screen.getByRole('region', { name }));

test.each([
  ['2x2', 3, 2, false],
  ['3x3', 1, 1, false],
  ['2x2', 5, 2, true],
  ['1x1', 4, 1, true],
  ['3x3', 7, 3, false],
  ['from a later version', 5, 2, true],
])('%s with %i panes', (layout, count, columns, scrolls) => {
  expect(arrange(layoutNamed(layout), count)).toEqual({ columns, scrolls });
});

test.each([
  [84_000, 120_000, 'warn'],
  [83_999, 120_000, 'dim'],
  [120_000, 120_000, 'error'],
  [900_000, null, 'dim'],
])('%i tokens of %s are %s', (tokens, limit, tone) => expect(contextTone(tokens, limit)).toBe(tone));

test.each([
  ['/home/ana/web/', 'web'],
  ['C:\\code\\web', 'web'],
  ['/', '/'],
])('the folder of %s is %s', (path, name) => expect(folderName(path)).toBe(name));

test('shows the panes of the mission, one of them alone when maximised, and keeps the chosen layout', async () => {
  const bridge = start();
  expect(paneNames()).toEqual(['maestro-1', 'pilot-2', 'refactor-3', 'scribe-4', 'browser-5', 'shell-6']);
  const draft = paneOf('pilot-2').getByRole('textbox');
  fireEvent.change(draft, { target: { value: 'half a prompt' } });
  fireEvent.click(paneOf('pilot-2').getByTitle('Maximize'));
  expect(paneNames()).toEqual(['pilot-2']);
  expect(screen.queryByRole('radiogroup')).toBeNull();
  expect(screen.getByDisplayValue('half a prompt')).toBe(draft);

  act(() => useApp.getState().setActiveMission(null)); // the maximised pane is not among these
  expect(paneNames()).toEqual(['free-7']);
  fireEvent.click(screen.getByRole('radio', { name: '3x2' }));
  expect(screen.getByRole('radio', { name: '3x2' }).getAttribute('aria-checked')).toBe('true');
  expect(bridge.inputs('settings:set')).toEqual([{ gridLayout: '3x2' }]);

  act(() => useApp.getState().setActiveMission('receipts'));
  expect(screen.getByText('No panes open')).toBeDefined();
});

test('a pane goes when it has closed, and stays when it cannot', async () => {
  let refuses = true;
  start({ 'pane:close': () => (refuses ? refuse('HANDLER_ERROR', 'No.') : { closed: false }) });
  const close = () => paneOf('shell-6').getByTitle('Close pane');
  screen.getByRole('region', { name: 'shell-6' }).querySelector<HTMLElement>('.term')!.focus();
  fireEvent.click(close());
  expect(close().getAttribute('aria-busy')).toBe('true');
  expect(document.activeElement).toBe(close()); // what is typed now is not for a terminal that goes
  expect((await screen.findByRole('alert')).textContent).toBe('No.');
  expect(close().getAttribute('aria-busy')).toBe('false');
  refuses = false;
  fireEvent.click(close());
  await waitFor(() => expect(paneNames()).not.toContain('shell-6'));
});

test('the person is asked before a web page with text that is not saved closes', async () => {
  const bridge = start({ 'browser:unsaved': { titles: ['Wiki: Rota'], downloads: ['film.mp4'] } });
  render(<UnsavedPagesDialog />);
  const web = useApp.getState().panes.find(({ engine }) => engine === 'browser')!;
  act(() => useApp.getState().setActiveMission(web.missionId));
  const ask = async () => {
    fireEvent.click(paneOf(web.label).getByTitle('Close pane'));
    return screen.findByRole('dialog', { name: 'Leave this page?' });
  };
  expect((await ask()).textContent).toContain('Wiki: Rota');
  expect(document.activeElement?.textContent).toBe('Stay');
  fireEvent.click(screen.getByText('Stay'));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect([paneNames().includes(web.label), bridge.inputs('pane:close')]).toEqual([true, []]);
  await ask();
  fireEvent.click(screen.getByText('Leave'));
  await waitFor(() => expect(paneNames()).not.toContain(web.label));
});

test("a maestro's words are no terminal: what is typed or pasted there goes into the line below, and Ctrl+C copies", async () => {
  start();
  await waitFor(() => expect(document.querySelectorAll('.xterm textarea').length).toBeGreaterThan(1));
  const press = (name: string, key: string, ctrlKey = false) => {
    const terminal = screen.getByRole('region', { name }).querySelector<HTMLElement>('.xterm textarea')!;
    terminal.focus();
    const isLeftToBrowser = fireEvent.keyDown(terminal, { key, ctrlKey, keyCode: key.toUpperCase().charCodeAt(0) });
    return [
      isLeftToBrowser,
      document.activeElement === terminal ? 'terminal' : document.activeElement!.getAttribute('aria-label'),
    ];
  };
  const line = 'Talk to the maestro…';
  expect(press('maestro-1', 'h')).toEqual([true, line]);
  expect(press('maestro-1', 'v', true)).toEqual([true, line]);
  expect(press('maestro-1', 'c', true)).toEqual([true, 'terminal']);
  expect(press('pilot-2', 'h')).toEqual([false, 'terminal']);
  expect(press('pilot-2', 'c', true)).toEqual([false, 'terminal']);

  const insert = vi.fn<(...command: unknown[]) => string | null>(() =>
    document.activeElement!.getAttribute('aria-label'),
  );
  Object.assign(document, { execCommand: insert });
  const words = document.querySelector<HTMLElement>('[aria-label=maestro-1] .xterm textarea')!;
  words.focus();
  fireEvent.paste(words, { clipboardData: { getData: () => 'by the mouse' } });
  expect(insert).toHaveBeenCalledWith('insertText', false, 'by the mouse');
  expect(insert).toHaveReturnedWith(line);
});

test('only its bars drag a pane, and web pages hide meanwhile', async () => {
  start();
  const hidesPages = () => Object.keys(useNativeViewSuspension.getState().holders).length > 0;
  const drags = (selector: string) => {
    const part = screen.getByRole('region', { name: 'pilot-2' }).querySelector(selector)!;
    fireEvent.pointerDown(part, { isPrimary: true, button: 0, clientX: 10, clientY: 10 });
    fireEvent.pointerMove(document, { clientX: 40, clientY: 10 });
    const isDragged = document.querySelector('.is-dragged') !== null;
    expect(hidesPages()).toBe(isDragged);
    fireEvent.pointerUp(document);
    return isDragged;
  };
  vi.useFakeTimers();
  expect(['.term', 'textarea', '.pane-buttons button'].filter(drags)).toEqual([]);
  expect(['.pane-head', '.pane-name', '.pane-foot'].map(drags)).toEqual([true, true, true]);
  expect(hidesPages()).toBe(false);
  await act(() => vi.advanceTimersByTimeAsync(100)); // the library swallows clicks for a moment after a drag
});

test('only a copy that succeeded is confirmed', async () => {
  const writeText = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('denied'));
  start();
  const copy = paneOf('pilot-2').getByTitle('Copy pane id');
  await act(async () => fireEvent.click(copy));
  expect(copy.querySelector('.online')).toBeNull();
  writeText.mockResolvedValueOnce();
  await act(async () => fireEvent.click(copy));
  expect(copy.querySelector('.online')).not.toBeNull();
  expect(writeText).toHaveBeenCalledWith('pilot-2');
});

test('the cost of a Claude pane is an estimate under a subscription', () => {
  start();
  expect(paneOf('pilot-2').getByText('~$2.31').title).toContain('your Claude Max plan');
  expect(paneOf('refactor-3').getByText('$0.34').title).toBe('');
});

test('an agent that tells no costs is not said to cost nothing', () => {
  const { panes } = sampleSnapshot;
  useApp.setState({ panes: panes.map((pane) => (pane.label === 'pilot-2' ? { ...pane, adapter: 'grok' } : pane)) });
  start();
  expect(paneOf('pilot-2').getByText('$?').title).toContain('Grok CLI does not tell');
});

test('a new effort says when it applies', async () => {
  start();
  const choose = async (pane: string, level: string) => {
    fireEvent.click(paneOf(pane).getByRole('button', { name: /effort$/ }));
    await act(async () => fireEvent.click(paneOf(pane).getByRole('button', { name: level })));
  };
  vi.useFakeTimers();
  await choose('refactor-3', 'low');
  expect(paneOf('refactor-3').getByRole('status').textContent).toContain('applies the next pane');
  act(() => void vi.advanceTimersByTime(4_000));
  expect(paneOf('refactor-3').queryByRole('status')).toBeNull();
  await choose('pilot-2', 'low');
  expect(paneOf('pilot-2').getByRole('status').textContent).toContain('as soon as the current turn');
  for (const pane of ['scribe-4', 'maestro-1'])
    expect(paneOf(pane).queryByRole('button', { name: /effort/ })).toBeNull();
});

test('the memory line names the heaviest panes', () => {
  const bridge = createSampleBridge();
  bridge.install();
  const { container } = render(<MemoryPressureReadout />);
  expect(container.textContent).toBe('');
  const mib = 1_048_576;
  const host = { totalBytes: 32_768 * mib, availableBytes: 9_412 * mib, source: '', sampledAt: 0 };
  const show = (sizes: Record<string, number>) =>
    act(() =>
      bridge.push('memory:pressure', {
        pressure: 'tight',
        host,
        evuRssBytes: 0,
        panes: Object.entries(sizes).map(([paneId, size]) => ({
          paneId,
          pids: [],
          rssBytes: size * mib,
          sampledAt: 0,
        })),
      }),
    );
  show({ a: NaN, 'pane-pilot-2': 402, 'unknown-pane-9': 618, b: 3, c: 2, d: 1 });
  expect([...container.querySelectorAll('.memory-line > span')].map((part) => part.textContent)).toEqual([
    'Memory: tight',
    '9412 MiB free / 32768 MiB',
    '6 panes',
    'unknown- 618 MiB',
    'pilot-2 402 MiB',
    'b 3 MiB',
    'c 2 MiB',
    '+2 more',
  ]);
  show({ a: 0 });
  expect(container.textContent).toContain('1 panea —');
  show({ 'pane-pilot-2': 402 });
  act(() => useApp.getState().patch({ panes: [] }));
  expect(container.textContent).not.toContain('pane');
});
