import type { UpdateInstall, UpdateStatus } from '@halvek/shared/domain/appUpdate';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { useNativeViewSuspension } from '../../store/nativeViews.ts';
import { setLocale } from '../../texts.ts';
import { countLiveWork } from './liveWork.ts';
import { UpdateNotice } from './UpdateNotice.tsx';
import { UpdateSettingsSection } from './UpdateSettingsSection.tsx';
import { clampPercent, formatBytes, updateView } from './updateView.ts';

const install = (rest: Partial<UpdateInstall>): { install: UpdateInstall } => ({
  install: { phase: 'idle', method: 'appimage', supported: true, ...rest },
});
const status = (rest: Partial<UpdateStatus>): UpdateStatus => ({
  state: 'available',
  currentVersion: '1.4.0',
  latestVersion: '1.5.0',
  checkedAt: '2026-03-01T10:00:00Z',
  ...rest,
});

test.each([
  [{}, 'fallback'],
  [install({}), 'ready'],
  [install({ supported: false, phase: 'downloading' }), 'fallback'],
  [install({ supported: false, phase: 'error' }), 'error'],
  [install({ phase: 'downloaded' }), 'downloaded'],
] as const)('%o is shown as %s', (rest, view) => expect(updateView(status(rest))).toBe(view));

test('figures', () => {
  expect([99.6, 150, -1, Number.NaN, undefined].map(clampPercent)).toEqual([100, 100, 0, 0, 0]);
  expect([1023, 1024, 1536, -5, 3 * 1024 ** 4].map((bytes) => formatBytes(bytes, 'en'))).toEqual([
    '1,023 B',
    '1 KB',
    '1.5 KB',
    '0 B',
    '3,072 GB',
  ]);
  expect(formatBytes(1536, 'pt-BR')).toBe('1,5 KB');
});

test('pages, maestros and what has ended are no work that a restart interrupts', () => {
  expect(countLiveWork(sampleSnapshot.panes, sampleSnapshot.missions)).toEqual({ panes: 5, missions: 3 });
});

beforeEach(() => {
  setLocale('en');
  localStorage.clear();
  useApp.setState(emptyAppState);
});
afterEach(cleanup);
const start = async (
  first: Partial<UpdateStatus>,
  { replies = {}, section = false }: { replies?: Replies; section?: boolean } = {},
) => {
  const bridge = createSampleBridge({}, { 'update:getStatus': status(first), ...replies });
  bridge.install();
  render(section ? <UpdateSettingsSection /> : <UpdateNotice />);
  await act(async () => {});
  return { ...bridge, change: (next: Partial<UpdateStatus>) => act(() => bridge.push('update:changed', status(next))) };
};
const press = (name: string) => act(async () => fireEvent.click(screen.getByRole('button', { name })));
const notice = () => screen.queryByRole('status') ?? screen.queryByRole('alert');

test('a dismissed version stays away after a restart, until it is downloaded; a newer one shows', async () => {
  await start({});
  await press('Dismiss update notice');
  expect(notice()).toBeNull();
  cleanup();
  const bridge = await start({});
  expect(notice()).toBeNull();
  bridge.change({ latestVersion: '1.6.0' });
  expect(notice()?.textContent).toMatch(/^Version 1\.6\.0 is available/);
  bridge.change(install({ phase: 'downloading' }));
  expect(screen.getByRole('progressbar').getAttribute('aria-valuenow')).toBeNull();
});

test('a required version can only be made small, and the finished download is told in full', async () => {
  const required = { state: 'required' as const };
  const bridge = await start({ ...required, ...install({ phase: 'downloading' }) });
  await press('Minimize update notice');
  expect(notice()).toBeNull();
  screen.getByText('Downloading update… 0%');
  bridge.change({ ...required, ...install({ phase: 'downloaded', downloadedVersion: '1.5.0', method: 'deb' }) });
  expect(notice()?.textContent).toMatch(/ready — restart to update Install whenever you like.*administrator password/);
  expect(screen.queryByRole('button', { name: /Later|Dismiss/ })).toBeNull();
  await press('Minimize update notice');
  await press('Update required: version 1.5.0');
  expect(notice()).not.toBeNull();
});

test('without any version there is no notice, whatever goes on', async () => {
  const bridge = await start({ state: 'unknown', latestVersion: undefined, ...install({ phase: 'downloading' }) });
  expect(notice()).toBeNull();
  bridge.change({
    state: 'unknown',
    latestVersion: undefined,
    ...install({ phase: 'error', downloadedVersion: '1.5.0' }),
  });
  expect(notice()?.textContent).toMatch(/^Couldn't update to version 1\.5\.0 Something went wrong/);
});

test('a restart asks before it interrupts work, and only then', async () => {
  const [pane] = sampleSnapshot.panes.filter(({ engine }) => engine === 'real');
  useApp.setState({ panes: [pane!] });
  const bridge = await start(install({ phase: 'downloaded', downloadedVersion: '1.5.0' }));
  await press('Restart to update');
  const dialog = screen.getByRole('alertdialog', { name: 'Restart and update now?' });
  expect([...dialog.querySelectorAll('li')].map((item) => item.textContent)).toEqual(['1 active agent pane']);
  expect(document.activeElement?.textContent).toBe('Cancel');
  expect(useNativeViewSuspension.getState().holders).not.toEqual({}); // no web page covers it
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByRole('alertdialog')).toBeNull();
  expect(bridge.inputs('update:install')).toEqual([]);

  await press('Restart to update');
  await press('Restart and update');
  expect(bridge.inputs('update:install')).toHaveLength(1);
  act(() => useApp.setState({ panes: [] }));
  bridge.change(install({ phase: 'downloaded' }));
  await press('Restart to update');
  expect(bridge.inputs('update:install')).toHaveLength(2);
});

test('the settings tell of a failed check until the next one, and start the download', async () => {
  let answer: () => UpdateStatus = () => refuse('OFFLINE', 'No network.');
  const bridge = await start(
    { state: 'up-to-date' },
    {
      section: true,
      replies: {
        'update:check': () => answer(),
        'update:download': status(install({ phase: 'downloading' })),
      },
    },
  );
  screen.getByText('Halvek Evu is up to date');
  await press('Check for updates');
  screen.getByText("Couldn't check for updates right now");
  answer = () => status(install({}));
  await press('Check for updates');
  screen.getByText('Version 1.5.0 is available');
  await press('Update now');
  await waitFor(() => screen.getByText('Downloading version 1.5.0…'));
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Check for updates' }).disabled).toBe(true);
  bridge.change(install({ supported: false, phase: 'unsupported', reason: 'dev-build' }));
  screen.getByText(/aren't available in development builds/);
  await press('Download');
  expect(bridge.inputs('update:openPage')).toEqual([{ page: 'download' }]);
});
