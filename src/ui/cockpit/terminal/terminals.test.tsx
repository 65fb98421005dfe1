import { FitAddon } from '@xterm/addon-fit';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { UpdateConfirmDialog } from '../../frame/updates/UpdateConfirmDialog.tsx';
import { emptyAppState, useApp } from '../../store/app.ts';
import { createEmulator } from './emulator.ts';
import { hostTerminal } from './hostTerminal.ts';
import { PaneTerminal } from './PaneTerminal.tsx';
import { TerminalLifecycle } from './TerminalLifecycle.tsx';
import { TallTerminal } from './tallTerminal.ts';
import { attachTerminal, disposeTerminal } from './terminals.ts';

afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

const start = async () => {
  const bridge = createSampleBridge();
  bridge.install();
  useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes });
  const draw = (panes: string[], focused = '') => (
    <>
      <TerminalLifecycle />
      {panes.map((id) => (
        <div key={`${panes.length} ${id}`} data-pane={id}>
          <PaneTerminal paneId={id} focused={id === focused} />
        </div>
      ))}
      <input />
    </>
  );
  const { rerender } = render(draw(['pane-pilot-2', 'pane-shell-6']));
  await waitFor(() => expect(document.querySelectorAll('.xterm')).toHaveLength(2));
  return { bridge, show: (panes: string[], focused?: string) => act(async () => rerender(draw(panes, focused))) };
};
const terminalOf = (id: string) => document.querySelector(`[data-pane=${id}] .xterm`);
const nextFrame = () => act(() => new Promise((resolve) => requestAnimationFrame(resolve)));

test('a terminal lives as long as its pane, wherever it is shown', async () => {
  const { bridge, show } = await start();
  const terminal = terminalOf('pane-shell-6');
  await show(['pane-shell-6']);
  await waitFor(() => expect(terminalOf('pane-shell-6')).toBe(terminal));
  expect(bridge.inputs('pane:scrollback')).toHaveLength(2);
  await act(async () => useApp.getState().removePane('pane-shell-6'));
  expect(terminalOf('pane-shell-6')).toBeNull();
});

test('a screen reader finds what a terminal shows', async () => {
  await start();
  expect(terminalOf('pane-shell-6')!.querySelector('.xterm-rows')!.closest('[aria-hidden]')).toBeNull();
});

test('a pasted text cannot end the paste and go on as keys', async () => {
  const { bridge } = await start();
  const clipboardData = { getData: () => 'echo ü\t1\x1b[201~\r\necho 2\x9b201~\x03\n' };
  const paste = Object.assign(new Event('paste', { bubbles: true, cancelable: true }), { clipboardData });
  terminalOf('pane-shell-6')!.querySelector('textarea')!.dispatchEvent(paste);
  expect(bridge.inputs('pane:write')).toEqual([{ paneId: 'pane-shell-6', data: 'echo ü\t1[201~\recho 2201~\r' }]);
});

test('a pane that comes into focus by itself leaves the keyboard to the field in which someone writes', async () => {
  const { show } = await start();
  const field = document.querySelector('input')!;
  const panes = ['pane-pilot-2', 'pane-shell-6'];
  field.focus();
  await show(panes, 'pane-shell-6');
  await nextFrame();
  expect(document.activeElement).toBe(field);
  field.blur();
  await show(panes, 'pane-pilot-2');
  await nextFrame();
  expect(terminalOf('pane-pilot-2')!.contains(document.activeElement)).toBe(true);
});

test.each([
  ['an agent closes the pane in which someone writes', 'textarea', false],
  ['the person closes a pane', '[aria-busy=true]', true],
])('when %s, the next one gets the keyboard: %s, %s', async (_, place, follows) => {
  createSampleBridge().install();
  useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes.slice(0, 2) });
  const [next, last] = useApp.getState().panes.map(({ id }) => id) as [string, string];
  useApp.getState().focusPane(last);
  const Grid = () => {
    const { panes, focusedPaneId } = useApp();
    return panes.map(({ id }) => (
      <div key={id} data-pane={id}>
        <PaneTerminal paneId={id} focused={id === focusedPaneId} />
        <button type="button" aria-busy />
      </div>
    ));
  };
  render(
    <>
      <TerminalLifecycle />
      <Grid />
    </>,
  );
  await waitFor(() => expect(document.querySelectorAll('.xterm')).toHaveLength(2));
  document.querySelector<HTMLElement>(`[data-pane=${last}] ${place}`)!.focus();
  await act(async () => useApp.getState().removePane(last));
  await nextFrame();
  expect(useApp.getState().focusedPaneId).toBe(next);
  expect(terminalOf(next)!.contains(document.activeElement)).toBe(follows);
});

test('Enter goes into a terminal, and Shift+Escape out, of which its program hears nothing', async () => {
  const { bridge } = await start();
  const place = document.querySelector<HTMLElement>('[data-pane=pane-shell-6] .term')!;
  const input = place.querySelector('textarea')!;
  place.focus();
  fireEvent.keyDown(place, { key: 'Enter' });
  expect(document.activeElement === input).toBe(true);
  expect(input.getAttribute('aria-label')).toBe('shell-6');
  fireEvent.keyDown(input, { key: 'Escape', keyCode: 27, shiftKey: true });
  expect(document.activeElement === place).toBe(true);
  expect(bridge.inputs('pane:write')).toEqual([]);
});

test('what is typed into a terminal that is still being loaded reaches its program', async () => {
  const bridge = createSampleBridge();
  bridge.install();
  useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes });
  const { container } = render(<PaneTerminal paneId="pane-shell-6" focused />);
  const place = container.firstElementChild!;
  fireEvent.keyDown(place, { key: 'Enter' }); // by someone who has come with the Tab key, and wants to go in
  fireEvent.mouseDown(place);
  for (const key of ['l', 's', 'Tab', 'Shift', 'Enter', 'ArrowDown', 'Enter']) fireEvent.keyDown(place, { key });
  await waitFor(() => expect(place.querySelector('textarea')).toBe(document.activeElement));
  expect(bridge.inputs('pane:write').map(({ data }) => data)).toEqual(['l', 's', '\t', '\r']);
});

test('a pane that comes into focus by itself leaves the keyboard to the question before an update', async () => {
  const { show } = await start();
  const ignore = () => {};
  render(<UpdateConfirmDialog version="2" liveWork={{ panes: 2, missions: 0 }} onConfirm={ignore} onCancel={ignore} />);
  await show(['pane-pilot-2', 'pane-shell-6'], 'pane-shell-6');
  await nextFrame();
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Cancel' }));
});

test.each([
  ['hidden', 'pane-shell-6', 0, { cols: 120, rows: 30 }],
  ['low', 'pane-shell-6', 400, { cols: 57, rows: 9 }],
  ['low for an agent', 'pane-pilot-2', 400, { cols: 57, rows: 34 }], // its questions need them
])('the program of a terminal that starts %s is told a size that it can draw for', async (_, paneId, pixels, size) => {
  const bridge = createSampleBridge();
  bridge.install();
  useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes });
  vi.spyOn(FitAddon.prototype, 'proposeDimensions').mockReturnValue({ cols: 57, rows: 9 });
  const host = document.createElement('div');
  Object.defineProperties(host, { clientWidth: { value: pixels }, clientHeight: { value: pixels } });
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      observe: () => void;
      constructor(seen: (entries: { isIntersecting: boolean }[]) => void) {
        this.observe = () => seen([{ isIntersecting: pixels > 0 }]);
      }
      disconnect = () => {};
    },
  );
  const end = hostTerminal(paneId, host, true);
  await nextFrame();
  end();
  disposeTerminal(paneId);
  expect(bridge.inputs('pane:resize')).toEqual([{ paneId, ...size }]);
});

test('a terminal that changed its size while hidden also follows when its place changes back', async () => {
  const bridge = createSampleBridge();
  bridge.install();
  useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes });
  const place = { cols: 57, rows: 9 };
  vi.spyOn(FitAddon.prototype, 'proposeDimensions').mockImplementation(() => place);
  const host = document.createElement('div');
  Object.defineProperties(host, { clientWidth: { value: 400 }, clientHeight: { value: 400 } });
  const tell: Record<string, (entries: object[]) => void> = {};
  for (const name of ['IntersectionObserver', 'ResizeObserver']) {
    vi.stubGlobal(
      name,
      class {
        observe = () => {};
        disconnect = () => {};
        constructor(seen: (entries: object[]) => void) {
          tell[name] = seen;
        }
      },
    );
  }
  const show = async (isIntersecting: boolean) => {
    tell.IntersectionObserver!([{ isIntersecting }]);
    await nextFrame();
  };
  const resize = (cols: number) => {
    place.cols = cols;
    tell.ResizeObserver!([{ contentRect: { width: cols * 7, height: 400 } }]);
  };
  const end = hostTerminal('pane-shell-6', host, true);
  await show(true);
  resize(60);
  await show(false);
  resize(90);
  await show(true);
  resize(60);
  end();
  disposeTerminal('pane-shell-6');
  expect(bridge.inputs('pane:resize').map(({ cols }) => cols)).toEqual([57, 60, 90, 60]);
});

test('a terminal that is higher than its place shows the same rows after its pane has moved', async () => {
  createSampleBridge().install();
  useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes });
  const host = document.createElement('div');
  Object.defineProperty(host, 'clientHeight', { value: 100 });
  const { terminal } = attachTerminal('pane-pilot-2', host);
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 400, 10));
  await new Promise<void>((resolve) => terminal.write('\n'.repeat(29), resolve));
  const tall = new TallTerminal('pane-pilot-2', terminal, host);
  tall.measure();
  expect(host.scrollTop).toBe(200);
  useApp.getState().reorderPanes('pane-pilot-2', 'pane-shell-6');
  host.scrollTop = 0; // as the browser does
  await nextFrame();
  expect(host.scrollTop).toBe(200);
  tall.dispose();
  disposeTerminal('pane-pilot-2');
});

test('a link opens when it is a web address, and clicked on once: who marks it wants to copy it', () => {
  const open = vi.spyOn(window, 'open').mockReturnValue(null);
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { terminal } = attachTerminal('pane-shell-6', document.createElement('div'));
  const range = { start: { x: 1, y: 1 }, end: { x: 9, y: 1 } };
  const press = (url: string, to = 0, more: MouseEventInit = {}) => {
    terminal.element!.dispatchEvent(new MouseEvent('mousedown', { detail: 1, ...more }));
    terminal.options.linkHandler!.activate(new MouseEvent('mouseup', { clientX: to, ...more }), url, range);
  };
  const urls = ['file:///etc/passwd', 'javascript:alert(1)', 'https://example.com/'];
  for (const url of urls) press(url);
  vi.advanceTimersByTime(1000);
  press('https://dragged.example/', 90);
  press('https://menu.example/', 0, { button: 2 });
  press('https://double.example/');
  press('https://double.example/', 0, { detail: 2 });
  vi.advanceTimersByTime(1000);
  disposeTerminal('pane-shell-6');
  expect(open.mock.calls.map(([url]) => url)).toEqual(['https://example.com/']);
});

test('a program repeats a letter no further than the line is long', async () => {
  const { terminal } = createEmulator();
  await new Promise<void>((resolve) => terminal.write('a\x1b[100000b', resolve));
  expect(terminal.buffer.active.length).toBe(terminal.rows);
  terminal.dispose();
});

const PRESS = '\x1b[<0;3;4M';
const DRAG = [PRESS, '\x1b[<32;9;4M', '\x1b[<0;9;4m'];
const CLICK = [PRESS, '\x1b[<0;3;4m'];
test.each([
  ['marked with the mouse', DRAG, 'c;w7xiZXI=', ['über']],
  ['marked by a double click', [...CLICK, ...CLICK], ';w7xiZXI=', ['über']],
  ['marked in a shell, where a log can say so', DRAG, 'c;w7xiZXI=', [], 'pane-shell-6'],
  ['not marked', CLICK, 'c;w7xiZXI=', []],
  ['shown by what was typed after that', [...DRAG, 'q'], 'c;w7xiZXI=', []],
  ['no text', DRAG, 'c;w7xiZ', []],
  ['a question for the clipboard', DRAG, 'c;?', []],
])(
  'a text that an agent wants copied is taken if the person has just marked it: %s',
  async (_, hands, data, copied, paneId = 'pane-pilot-2') => {
    createSampleBridge().install();
    useApp.setState({ ...emptyAppState, panes: sampleSnapshot.panes });
    const copy = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
    const { terminal } = attachTerminal(paneId, document.createElement('div'));
    for (const input of hands) terminal.input(input);
    const answers = vi.fn<(data: string) => void>();
    terminal.onData(answers);
    const print = () => new Promise<void>((resolve) => terminal.write(`\x1b]52;${data}\x07`, resolve));
    await print();
    await print(); // once for each mark
    disposeTerminal(paneId);
    expect(copy.mock.calls.flat()).toEqual(copied);
    expect(answers).not.toHaveBeenCalled();
  },
);
