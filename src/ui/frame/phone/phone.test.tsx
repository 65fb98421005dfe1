import type { RemoteChanged, RemoteDevice, RemotePairingView } from '@halvek/shared/ipc/remote';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeBridge, refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { setLocale } from '../../texts.ts';
import { secondsUntil, svgToDataUri } from './pairing.ts';
import { RemoteSettingsSection } from './RemoteSettingsSection.tsx';
import { subscribeRemote, useRemote } from './remote.ts';
import { SyncMobileModal } from './SyncMobileModal.tsx';

const device = (mobileDeviceId: string, pairedAt = 1): RemoteDevice => ({
  mobileDeviceId,
  deviceName: mobileDeviceId,
  platform: 'android',
  pairedAt,
  lastSeenAt: null,
  online: false,
});
const pairing: RemotePairingView = {
  qrSvg: '<svg/>',
  code: '482913',
  codeRotatesAt: Date.now() + 42_000,
  pairingExpiresAt: Date.now() + 300_000,
  deviceName: 'workstation',
  fingerprint: 'K7QM-2XBD-ZL4A-P6TR',
};
const status = { enabled: true, connection: 'online', allowPaneControl: false } as const;
const link: RemoteChanged = { status, pairing: null, devices: [device('old')] };

let end = () => {};
const initial = useRemote.getInitialState();
beforeEach(() => {
  setLocale('en');
  useRemote.setState(initial, true);
});
afterEach(() => {
  cleanup();
  end();
  vi.useRealTimers();
});
const start = (replies: Replies = {}) => {
  let state = link;
  const push = (next: Partial<RemoteChanged>) => {
    state = { ...state, ...next }; // as in the app, every push repeats the last event
    bridge.push('remote:changed', state);
  };
  const bridge = createFakeBridge({
    replies: {
      'remote:status': link.status,
      'remote:devices:list': link.devices,
      'remote:pairing:start': () => {
        push({ pairing });
        return pairing;
      },
      'remote:pairing:cancel': () => push({ pairing: null }),
      ...replies,
    },
  });
  bridge.install();
  end = subscribeRemote();
  render(
    <>
      <SyncMobileModal />
      <RemoteSettingsSection />
    </>,
  );
  return { ...bridge, change: (next: Partial<RemoteChanged>) => act(() => push(next)) };
};
const open = () => act(() => useRemote.getState().openSync());
const close = () => fireEvent.click(screen.getByRole('button', { name: 'Close' }));

test('a pairing from its start to its success, which is not told again', async () => {
  const bridge = start();
  open();
  await screen.findByText('482 913');
  expect(screen.getByRole('dialog').textContent).toContain('K7QM-2XBD-ZL4A-P6TR');
  vi.useFakeTimers();
  bridge.change({ pairing: null }); // a phone has claimed it
  screen.getByText('Finishing on your phone…');
  act(() => void vi.advanceTimersByTime(300_000));
  screen.getByText('This QR code expired');
  bridge.change({ lastEvent: { type: 'paired' }, devices: [device('old'), device('new', 2)] });
  screen.getByText('Paired with your phone');
  act(() => void vi.advanceTimersByTime(2999));
  expect(screen.queryByRole('dialog')).not.toBeNull();
  act(() => void vi.advanceTimersByTime(1));
  expect(screen.queryByRole('dialog')).toBeNull();
  vi.useRealTimers();

  open();
  await screen.findByText('482 913');
  expect(bridge.inputs('remote:pairing:start')).toHaveLength(2);
  bridge.change({ devices: [device('old'), device('new', 3)] }); // the same phone once more
  screen.getByText('Paired with your phone');
});

test('a page that has loaded anew takes no old success for a new one', async () => {
  const bridge = start();
  await waitFor(() => expect(useRemote.getState().status).not.toBeNull());
  open();
  bridge.change({ pairing, lastEvent: { type: 'paired', deviceName: 'old' } });
  screen.getByText('482 913');
});

test('a refused pairing says why, and closing forgets it', async () => {
  let refused = true;
  const bridge = start({
    'remote:pairing:start': () => (refused ? refuse('PAIRING_RATE_LIMITED', 'Four in ten minutes.') : pairing),
  });
  open();
  await screen.findByText('Pairing paused');
  screen.getByText(/^Too many pairing attempts/);
  expect(bridge.inputs('remote:pairing:start')).toHaveLength(1); // it doesn't try again by itself
  refused = false;
  close();
  open();
  await screen.findByText('482 913');
  close();
  expect(bridge.inputs('remote:pairing:cancel')).toHaveLength(2);
});

test.each([
  ['REMOTE_NOT_CONFIGURED', /^No relay is set up/],
  ['UNAUTHORIZED', /^The server does not accept the access key/],
  ['REMOTE_VAULT_LOCKED', /^The saved phones cannot be read/],
])('%s is not blamed on the server', async (code, text) => {
  start({ 'remote:pairing:start': () => refuse(code, 'For the log.') });
  open();
  await screen.findByText('Halvek Remote unavailable');
  expect(screen.queryByText(text)).not.toBeNull();
});

test('while the connection is in error nothing starts, and what is open comes back', async () => {
  const bridge = start();
  bridge.change({ status: { ...status, connection: 'error' } });
  open();
  screen.getByText("Can't reach the server");
  bridge.change({ status: { ...status, connection: 'error', takenOver: true } });
  screen.getByText('Another computer took over');
  bridge.change({ status: { ...status, connection: 'error', notConfigured: true } });
  screen.getByText('Halvek Remote unavailable');
  expect(bridge.inputs('remote:pairing:start')).toEqual([]);
  bridge.change({ status, pairing });
  screen.getByText('482 913');
});

test('a build without the phone link says so, until the link is there', async () => {
  const bridge = start({ 'remote:status': () => refuse('REMOTE_UNAVAILABLE', 'Off.') });
  await screen.findByText('Halvek Remote is not enabled in this build.');
  open();
  screen.getByText('Halvek Remote unavailable');
  bridge.change({ pairing });
  expect(screen.getByRole('dialog').textContent).toContain('482 913');
});

test('the settings follow the pushes; a phone is revoked after a question, one at a time', async () => {
  let fails = true;
  const bridge = start({
    'remote:setAllowPaneControl': undefined,
    'remote:devices:revoke': () => (fails ? refuse('SERVER_UNREACHABLE', 'Offline.') : undefined),
  });
  bridge.change({ devices: [device('one'), device('two')] });
  expect(screen.getAllByText('Last seen: never')).toHaveLength(2);
  fireEvent.click(screen.getAllByRole('button', { name: 'Revoke' })[0]!);
  fireEvent.click(screen.getAllByRole('button', { name: 'Revoke' })[1]!);
  screen.getByText('Revoke two? It will lose access right away.');
  expect(screen.queryByText(/^Revoke one/)).toBeNull();
  fireEvent.click(screen.getAllByRole('button', { name: 'Revoke' })[1]!);
  expect((await screen.findByRole('alert')).textContent).toMatch(/^We cannot reach/);
  screen.getByText(/^Revoke two/);
  fails = false;
  fireEvent.click(screen.getAllByRole('button', { name: 'Revoke' })[1]!);
  await waitFor(() => expect(screen.queryByText(/^Revoke two/)).toBeNull());
  expect(screen.queryByRole('alert')).toBeNull();

  const control = screen.getByRole('switch');
  fireEvent.click(control);
  await waitFor(() => expect(bridge.inputs('remote:setAllowPaneControl')).toEqual([{ allow: true }]));
  expect(control.getAttribute('aria-checked')).toBe('false');
  bridge.change({ status: { ...status, allowPaneControl: true } });
  expect(control.getAttribute('aria-checked')).toBe('true');
});

test('a started second counts whole; a code is an image whatever its text holds', () => {
  expect([200, 0, -5].map((left) => secondsUntil(1000 + left, 1000))).toEqual([1, 0, 0]);
  const [, data] = svgToDataUri('<svg>é€</svg>').split('base64,');
  expect(new TextDecoder().decode(Uint8Array.from(atob(data!), (char) => char.charCodeAt(0)))).toBe('<svg>é€</svg>');
});
