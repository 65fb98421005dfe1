import type { PageDownload } from '@halvek/shared/domain/pageDownload';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { subscribeBrowser, useBrowser } from './browserStore.ts';
import { PaneBrowser } from './PaneBrowser.tsx';
import { defaultTarget, liveMissionsOf } from './targets.ts';

beforeEach(() => {
  useApp.setState(emptyAppState);
  useApp.getState().hydrate(sampleSnapshot);
});
afterEach(cleanup);

const paneId = 'pane-browser-5';
const start = async (replies: Replies = {}, missionId: string | null = 'passkeys') => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  render(<PaneBrowser paneId={paneId} workspaceId="tidepool-web" missionId={missionId} />);
  await screen.findByDisplayValue('http://localhost:5173/sign-in');
  return bridge;
};

test('all panes share one listener, which ends with the last', async () => {
  const bridge = await start();
  const state = { ...useBrowser.getState().byPane[paneId]!, paneId: 'other' };
  const release = subscribeBrowser();
  cleanup();
  act(() => bridge.push('browser:annotate:state', state));
  expect(Object.keys(useBrowser.getState().byPane)).toEqual(['other']);
  release();
  release();
  act(() => bridge.push('browser:annotate:state', { ...state, paneId: 'late' }));
  expect(Object.keys(useBrowser.getState().byPane)).toEqual(['other']);
});

test('a page is shown also where its pane comes after its place, as at a start of the app', async () => {
  await start();
  const state = useBrowser.getState().byPane[paneId]!;
  cleanup();
  const bridge = createSampleBridge({}, { 'browser:state': () => refuse('PANE_NOT_FOUND', 'pane does not exist') });
  bridge.install();
  render(<PaneBrowser paneId={paneId} workspaceId="tidepool-web" missionId="passkeys" />);
  await waitFor(() => expect(bridge.inputs('browser:bounds')).toMatchObject([{ visible: false }]));
  act(() => bridge.push('browser:annotate:state', state));
  expect(bridge.inputs('browser:bounds').at(-1)).toMatchObject({ visible: true });
});

test('a press in a page brings its pane into focus, and no other', async () => {
  await start();
  const rect = vi.spyOn(HTMLElement.prototype, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, 0, 9, 9));
  const page = document.body.appendChild(document.createElement('controlledframe'));
  const focusedAfter = (at: DOMRect) => {
    page.getBoundingClientRect = () => at;
    useApp.setState({ focusedPaneId: 'shell' });
    fireEvent.focusIn(page);
    return useApp.getState().focusedPaneId;
  };
  expect([focusedAfter(new DOMRect(9, 0, 9, 9)), focusedAfter(new DOMRect(0, 5, 9, 9))]).toEqual(['shell', paneId]);
  page.remove();
  rect.mockRestore();
});

test('the address follows the page except while it is typed, and a refused one stays', async () => {
  const bridge = await start();
  const address = screen.getByLabelText<HTMLInputElement>('Address');
  const moveTo = (url: string) =>
    act(() => bridge.push('browser:annotate:state', { ...useBrowser.getState().byPane[paneId]!, url }));
  act(() => address.focus());
  fireEvent.change(address, { target: { value: 'nowhere' } });
  moveTo('http://localhost:5173/b');
  expect(address.value).toBe('nowhere');
  fireEvent.keyDown(address, { key: 'Enter' });
  expect(address.disabled).toBe(true);
  expect((await screen.findByRole('alert')).textContent).toBe('Could not open that address.');
  expect([address.disabled, address.value]).toEqual([false, 'nowhere']);
  await waitFor(() => expect(document.activeElement).toBe(address));
  fireEvent.keyDown(address, { key: 'Enter' });
  expect(screen.queryByRole('alert')).toBeNull();
  await screen.findByRole('alert');
  act(() => address.blur());
  expect(address.value).toBe('http://localhost:5173/b');
  moveTo('http://localhost:5173/c');
  expect(address.value).toBe('http://localhost:5173/c');

  const otherPage = document.body.appendChild(document.createElement('controlledframe'));
  otherPage.tabIndex = 0;
  for (const elsewhere of [screen.getByLabelText('Comment 1'), otherPage]) {
    act(() => address.focus());
    fireEvent.change(address, { target: { value: 'nowhere' } });
    fireEvent.keyDown(address, { key: 'Enter' });
    act(() => elsewhere.focus());
    await screen.findByRole('alert');
    await new Promise(requestAnimationFrame);
    expect([document.activeElement, address.value]).toEqual([elsewhere, 'http://localhost:5173/c']);
  }
  otherPage.remove();
});

test('a download tells how far it is, and then where it lies; a program is only shown, never opened', async () => {
  const bridge = await start();
  const about = { received: 30, total: 120, folder: '', opens: false };
  const become = (...downloads: PageDownload[]) =>
    act(() => bridge.push('browser:annotate:state', { ...useBrowser.getState().byPane[paneId]!, downloads }));
  const buttons = () =>
    within(screen.getByRole('list', { name: 'Downloads' }))
      .getAllByRole('button')
      .map((button) => button.textContent || button.title);

  become({ ...about, id: 'a', name: 'invoice.pdf', state: 'running' });
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBe('25');
  fireEvent.click(screen.getByText('Cancel'));
  expect(bridge.inputs('browser:download')).toEqual([{ paneId, id: 'a', action: 'cancel' }]);
  become({ ...about, id: 'a', name: 'invoice.pdf', state: 'saved', folder: '/home/ana/Downloads', opens: true });
  screen.getByText('invoice.pdf is in /home/ana/Downloads');
  expect(buttons()).toEqual(['Open', 'Show folder', 'Close']);
  become({ ...about, id: 'b', name: 'setup.sh', state: 'saved', folder: '/home/ana/Downloads' });
  expect(buttons()).toEqual(['Show folder', 'Close']);
});

test('comments are saved when they are left, but never emptied', async () => {
  const bridge = await start();
  const comment = () => screen.getByLabelText<HTMLTextAreaElement>('Comment 2');
  const edit = (value: string, key?: string) => {
    act(() => comment().focus());
    fireEvent.change(comment(), { target: { value } });
    if (key) fireEvent.keyDown(comment(), { key });
    else act(() => comment().blur());
  };
  edit('  ');
  edit('other', 'Escape');
  edit(' Too close to the button above ');
  expect(comment().value).toContain('Too close to the button above');
  expect(bridge.inputs('browser:annotate:update')).toEqual([]);
  edit('Much too close', 'Enter');
  await waitFor(() =>
    expect(bridge.inputs('browser:annotate:update')).toEqual([{ paneId, id: 'pin-2', comment: 'Much too close' }]),
  );
  fireEvent.click(screen.getByTitle('Remove comment 1'));
  expect((await screen.findByLabelText<HTMLTextAreaElement>('Comment 1')).value).toBe('Much too close');
});

test('all comments go only at the second press, and not once the person has turned to something else', async () => {
  const bridge = await start();
  const clear = screen.getByRole('button', { name: 'Clear' });
  act(() => clear.focus());
  fireEvent.click(clear);
  act(() => clear.blur());
  fireEvent.click(clear);
  expect(bridge.inputs('browser:annotate:clear')).toEqual([]);
  fireEvent.click(screen.getByRole('button', { name: 'Confirm delete' }));
  await waitFor(() => expect(screen.queryByLabelText('Comment 1')).toBeNull());
});

test('comments go to a mission, or start a new one when its maestro is gone', async () => {
  let isSignedIn = false;
  const bridge = await start({
    'browser:annotate:send': ({ target }) => {
      if (target.kind === 'mission') {
        return refuse('MAESTRO_UNAVAILABLE', 'That mission has no live maestro to receive the annotations.');
      }
      if (!isSignedIn) return refuse('MAESTRO_UNAVAILABLE', 'No agent program is signed in.');
      return { delivered: 'newMission', missionId: 'new', count: 2 };
    },
  });
  fireEvent.click(screen.getByRole('button', { name: 'Send to maestro' }));
  await waitFor(() => expect(bridge.inputs('browser:bounds').at(-1)).toMatchObject({ visible: false }));
  expect(screen.getByRole<HTMLInputElement>('radio', { name: /^Passkey sign-in/ }).checked).toBe(true);
  fireEvent.change(screen.getByLabelText('Extra note (optional)'), { target: { value: '  ' } });
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' });
  fireEvent.click(screen.getByRole('button', { name: 'Send to maestro' }));
  expect(screen.getByLabelText('Extra note (optional)')).toHaveProperty('value', '  ');
  fireEvent.mouseDown(screen.getByRole('dialog').parentElement!); // a slip: what was written stays
  fireEvent.click(screen.getByRole('button', { name: 'Send' }));
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' }); // on its way: it stays open
  const instead = await screen.findByRole('button', { name: 'Start a new mission instead' });
  instead.focus();
  fireEvent.click(instead);
  expect(document.activeElement).toBe(screen.getByRole('dialog')); // or Escape would no longer reach it
  fireEvent.click(screen.getByRole('button', { name: 'Send' }));
  expect((await screen.findByRole('alert')).textContent).toBe('No agent program is signed in.');
  isSignedIn = true;
  fireEvent.click(screen.getByRole('button', { name: 'Send' }));
  expect((await screen.findByRole('status')).textContent).toBe('New mission started with 2 comments.');
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(bridge.inputs('browser:annotate:send')).toEqual([
    { paneId, target: { kind: 'mission', missionId: 'passkeys' } },
    { paneId, target: { kind: 'newMission' } },
    { paneId, target: { kind: 'newMission' } },
  ]);
});

test('only living missions of the workspace are offered, the own one first of all', () => {
  const live = liveMissionsOf(sampleSnapshot.missions, 'tidepool-web');
  expect(live.map(({ id }) => id)).toEqual(['passkeys', 'receipts', 'search']);
  const archived = sampleSnapshot.missions.map((mission) => ({ ...mission, archived: true }));
  expect(liveMissionsOf(archived, 'tidepool-web')).toEqual([]);
  expect(defaultTarget(live, 'search')).toBe('search');
  expect(defaultTarget(live, null)).toBe('passkeys');
  expect(defaultTarget([], 'search')).toBe('new');
});
