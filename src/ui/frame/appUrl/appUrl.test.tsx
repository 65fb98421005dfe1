import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { setLocale } from '../../texts.ts';
import { AppUrlDialog } from './AppUrlDialog.tsx';
import { normalizeAppUrl } from './normalizeAppUrl.ts';
import { openWorkspaceApp } from './openWorkspaceApp.ts';
import { useAppUrlPrompt } from './prompt.ts';

beforeEach(() => {
  setLocale('en');
  useApp.setState(emptyAppState);
  useApp.getState().hydrate(structuredClone(sampleSnapshot));
  useAppUrlPrompt.getState().close();
  render(<AppUrlDialog />);
});
afterEach(cleanup);

const use = (replies: Replies = {}) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  return bridge;
};
const type = (value: string) => fireEvent.change(screen.getByRole('textbox'), { target: { value } });
const button = (name: string) => screen.getByRole<HTMLButtonElement>('button', { name });
const urlOf = (workspaceId: string) => useApp.getState().workspaces.find(({ id }) => id === workspaceId)?.appUrl;

test.each([
  ['localhost:3000', 'http://localhost:3000/'],
  ['  HTTPS://Example.COM/Docs ', 'https://example.com/Docs'],
  ['http://example.com:80', 'http://example.com/'],
  ['ftp://example.com', null],
  ['http://', null],
  ['mailto:ana', null],
  ['http://a b', null],
  [' ', null],
])('%s as an address', (text, url) => expect(normalizeAppUrl(text)).toBe(url));

test('an app without an address asks for it, then opens; its pane may be announced late', async () => {
  const bridge = use();
  useApp.setState({ panes: [] });
  await act(() => openWorkspaceApp('ledger-api', null));
  expect(button('Save and open').disabled).toBe(true);
  type('ftp://x');
  expect(screen.getByText(/Enter a valid/)).toBeDefined();
  type('localhost:3000');
  fireEvent.click(button('Save and open'));
  await waitFor(() => expect(useApp.getState().focusedPaneId).toBe('pane-browser-5'));
  expect(bridge.inputs('workspace:setAppUrl')).toEqual([
    { workspaceId: 'ledger-api', appUrl: 'http://localhost:3000/' },
  ]);
  expect(bridge.inputs('browser:openApp')).toHaveLength(2);
  expect(urlOf('ledger-api')).toBe('http://localhost:3000/');
  expect(screen.queryByRole('dialog')).toBeNull();
});

test('a refused address stays as typed, beside the reason', async () => {
  use({
    'browser:openApp': () => refuse('NO_BROWSER', 'The browser pane service is not available.'),
    'workspace:setAppUrl': () => refuse('BAD_APP_URL', 'Not this one.'),
  });
  await act(() => openWorkspaceApp('tidepool-web', null));
  expect(screen.getByRole('alert').textContent).toBe('The browser pane service is not available.');
  type('example.com');
  fireEvent.click(button('Save and open'));
  await screen.findByText('Not this one.');
  expect(screen.getByRole<HTMLInputElement>('textbox').value).toBe('example.com');
  expect(urlOf('tidepool-web')).toBe('http://localhost:5173');
});

test('an emptied address is removed', async () => {
  use();
  act(() => useAppUrlPrompt.getState().show('tidepool-web', 'edit'));
  type('');
  fireEvent.click(button('Save'));
  await waitFor(() => expect(urlOf('tidepool-web')).toBeNull());
});
