import { defaultWebSessionGuards } from '@halvek/shared/domain/web/guards';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, expect, onTestFinished, test } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleBots } from '../fakeBridge/sampleBots.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { aLoginRequest, sampleWebSessions } from '../fakeBridge/webSessions.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { subscribeWebSessions, useWebSessions } from './store.ts';
import { WebSessionsScreen } from './WebSessionsScreen.tsx';

afterEach(() => {
  cleanup();
  useWebSessions.setState(useWebSessions.getInitialState());
});

const show = async (replies: Replies = {}) => {
  const rows = { ...sampleBots, ...sampleWebSessions };
  const bridge = createSampleBridge(rows, replies);
  bridge.install();
  useApp.setState({ ...emptyAppState, ...rows, activeWorkspaceId: 'w' });
  onTestFinished(subscribeWebSessions());
  await act(async () => render(<WebSessionsScreen />));
  return bridge;
};
type Place = Pick<typeof screen, 'findByRole'>;
const press = async (name: string, place: Place = screen) =>
  fireEvent.click(await place.findByRole('button', { name }));
const fill = (label: string, value: string) => fireEvent.change(screen.getByLabelText(label), { target: { value } });
const card = (label: string) => within(screen.getByRole('article', { name: `Open ${label}` }));

test('each account says how it stands, who has added it, and when the person signed in', async () => {
  await show();
  expect(card('Forum').getByText('Signed in yesterday · Last used 10 minutes ago · Added by you')).toBeTruthy();
  expect(card('Shop').getByText('Never used · Added for Atlas')).toBeTruthy();
  expect(card('Mail').getByText('The site signed you out. Log in again to bring it back.')).toBeTruthy();
});

test('an account is sent as its origin, and only with pages on that very site', async () => {
  const { inputs } = await show({ 'web:accountCreate': () => refuse('web/duplicate', 'raw words') });
  await press('Add account');
  fill('Name', ' News ');
  fill('Site address', 'ftp://news.example');
  await press('Save');
  await screen.findByText(/not a web address/);
  fill('Site address', 'News.example/today?x=1');
  await press('Advanced');
  fill('Login page', 'news.example:8443/login');
  await press('Advanced');
  await press('Save');
  await screen.findByText('That page is on a different site from the account.');
  fill('Login page', 'news.example/login');
  await press('Save');
  await screen.findByText('You already have an account with that name on that site.');
  await press('Close');
  await press('Add account');
  expect(screen.getByLabelText('Login page')).toHaveProperty('value', 'news.example/login');
  await press('Cancel');
  await press('Add account');
  expect(screen.getByLabelText('Name')).toHaveProperty('value', '');
  expect(inputs('web:accountCreate')).toEqual([
    { label: 'News', note: '', site: 'https://news.example', loginUrl: 'https://news.example/login' },
  ]);
});

test('a program on this machine is reached by http', async () => {
  const { inputs } = await show();
  await press('Add account');
  fill('Name', 'Flows');
  fill('Site address', 'localhost:7400');
  await press('Save');
  expect(inputs('web:accountCreate')).toMatchObject([{ site: 'http://localhost:7400' }]);
});

test('the site of an account stays, also before the first sign-in', async () => {
  await show();
  await press('More actions for Shop');
  fireEvent.click(screen.getByRole('menuitem', { name: 'Edit Shop' }));
  expect(screen.getByLabelText<HTMLInputElement>('Site address').disabled).toBe(true);
});

test('an emptied login page is the site itself again', async () => {
  const { inputs } = await show();
  await press('More actions for Forum');
  fireEvent.click(screen.getByRole('menuitem', { name: 'Edit Forum' }));
  fill('Login page', '');
  await press('Save');
  expect(inputs('web:accountUpdate')).toMatchObject([{ patch: { loginUrl: 'https://forum.example' } }]);
});

test('a check shows the page as plain text, and a "no" signs in again', async () => {
  const { inputs } = await show();
  fireEvent.click(card('Forum').getByRole('button', { name: 'Check' }));
  await screen.findByText(/Welcome back, <b>Ana/);
  await press('No, sign me in again');
  await card('Forum').findByText('Signed out');
  expect(inputs('web:accountOpen')).toEqual([{ accountId: 'forum', workspaceId: 'w' }]);
  expect(screen.queryByText('What we found')).toBeNull();
});

test('who has signed in by themselves says so on the card, or has it checked there', async () => {
  const { inputs } = await show();
  act(() => useApp.setState({ screen: 'webSessions', panes: [{ id: 'account', workspaceId: 'w' }] as never[] }));
  fireEvent.click(card('Mail').getByRole('button', { name: 'Check' }));
  await card('Mail').findByText('Does that look like you are signed in?');
  fireEvent.click(card('Mail').getByRole('button', { name: 'Log in again' }));
  const isDone = await card('Mail').findByRole('button', { name: "I'm logged in" });
  await waitFor(() => expect(isDone).toHaveProperty('disabled', false)); // the browser is only just open
  expect(useApp.getState().screen).toBe('webSessions'); // with that button
  fireEvent.click(isDone);
  await card('Mail').findByText('Signed in');
  expect(inputs('web:accountUpdate')).toEqual([{ accountId: 'mail', patch: { status: 'active' } }]);
  fireEvent.click(card('Wiki').getByRole('button', { name: 'Check' }));
  await card('Wiki').findByText(/Welcome back, <b>Ana/);
});

test('who finds the window open after a restart, or whose chat is cleared, can still say that they are in', async () => {
  await show();
  const isDone = () => card('Wiki').queryByRole('button', { name: "I'm logged in" });
  expect(isDone()).toBeNull();
  act(() => useApp.setState({ panes: [{ webAccountId: 'wiki', closedAt: null }] as never[] }));
  expect(isDone()).not.toBeNull();
});

test('a login is opened, shown again and confirmed; a late push does not reopen it', async () => {
  const { inputs, push } = await show();
  await press('Open the browser');
  await press('Show me the browser');
  await act(async () => {});
  expect(inputs('web:accountOpen')).toHaveLength(2); // only the main process can raise the window
  await press("I'm logged in");
  await card('Shop').findByText('Signed in');
  act(() =>
    push('web:event', { type: 'login.opened', request: aLoginRequest('login', { status: 'browser_open' }), at: 1 }),
  );
  expect(screen.queryByText('Atlas needs you to log in')).toBeNull();
});

test('who removes an account reads which taught skills are lost with it', async () => {
  await show();
  for (const [label, names] of [
    ['Forum', 'Weekly digest, Close old threads.'],
    ['Mail', null],
  ]) {
    await press(`More actions for ${label}`);
    fireEvent.click(screen.getByRole('menuitem', { name: 'Remove' }));
    await act(async () => {});
    expect(screen.queryByText(/can never run again/)?.textContent.split(': ')[1] ?? null).toBe(names);
    await press('Keep it');
  }
});

test('a removal that leaves the session on disk says so, and takes the requests of the account along', async () => {
  await show({
    'web:accountDelete': { accountId: 'forum', wiped: false, grants: 2, loginRequests: 1, panesClosed: 0 },
  });
  await press('More actions for Forum');
  fireEvent.click(screen.getByRole('menuitem', { name: 'Remove' }));
  await press('Remove and delete the session');
  expect((await screen.findByRole('alert')).textContent).toMatch(/^Forum was removed, but/);
  expect(screen.queryByText(/Let Iris use/)).toBeNull();
});

test('switched off, the screen says so and offers nothing', async () => {
  const guards = { ...defaultWebSessionGuards(), enabled: false };
  await show({ 'web:accounts': { accounts: [], grants: [], guards, ready: true } });
  expect(screen.getByText('Web accounts are switched off')).toBeTruthy();
  expect(screen.getAllByRole('button').map(({ textContent }) => textContent)).toEqual(['Back']);
});
