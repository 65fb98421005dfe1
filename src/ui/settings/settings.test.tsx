import type { EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import type { Settings, SettingsPatch } from '@halvek/shared/ipc/settings';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../App.tsx';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { EvuPlanUsageCard } from './credits/EvuPlanUsage.tsx';
import { playTestTone } from './voice/audioOutput.ts';
import './SettingsScreen.tsx'; // loaded on demand otherwise, in the time of the first test

beforeEach(() => useApp.setState(emptyAppState));
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const open = async (replies: Replies = {}) => {
  const bridge = createSampleBridge({ panes: [] }, replies);
  bridge.install();
  render(<App />);
  await waitFor(() => expect(useApp.getState().ready).toBe(true));
  act(() => useApp.getState().setScreen('settings'));
  await screen.findByRole('heading', { name: 'Settings' });
  return { ...bridge, saved: () => bridge.inputs('settings:set') as SettingsPatch[] };
};
const choose = (group: string, option: string) =>
  fireEvent.click(within(screen.getByRole('radiogroup', { name: group })).getByRole('radio', { name: option }));
const section = (title: string) => screen.getByRole('heading', { name: title }).closest('section')!;

test('a change is saved at once, alone, and shows; a new language everywhere', async () => {
  const { saved } = await open();
  choose('Pane context limit', 'Off');
  await waitFor(() => expect(useApp.getState().settings!.paneContextLimit).toBeNull());
  within(screen.getByRole('radiogroup', { name: 'Pane context limit' })).getByRole('radio', {
    name: 'Off',
    checked: true,
  });
  choose('Language', 'Português');
  await screen.findByRole('heading', { name: 'Configurações' });
  expect(saved().slice(-2)).toEqual([{ paneContextLimit: null }, { locale: 'pt-BR' }]);
});

test('two quick changes of one record keep each other', async () => {
  const { saved } = await open();
  choose('Maestro recycle limit', '80k');
  choose('Briefing budget', '2.5k');
  fireEvent.click(screen.getByRole('switch', { name: 'Checkpoint nudge' }));
  const expected = { enabled: true, maestroContextLimit: 80_000, briefingBudgetTokens: 2500, checkpointNudge: true };
  await waitFor(() => expect(saved().at(-1)).toMatchObject({ contextEngine: expected }));
  expect(saved()[0]!.contextEngine).toHaveProperty('pilotSearchCharBudget'); // what the page doesn't show
});

test('no program is called missing before anybody has looked for it', async () => {
  const found = Promise.withResolvers<[]>();
  localStorage.clear(); // nor on another day
  await open({ 'app:detectClis': () => found.promise });
  const programs = section('Providers & accounts');
  expect(programs.textContent).toMatch(/^(?=.*Detecting…)(?!.*(?:Not installed|Install with))/s);
  found.resolve([]);
  await within(programs).findAllByText('Not installed');
});

test('a key is saved when the field is left, once; then the programs are looked for again', async () => {
  let refused = false;
  const bridge = await open({
    'settings:set': (change) => {
      if (refused) refuse('HANDLER_ERROR', 'No.');
      return { ...useApp.getState().settings!, ...change } as Settings;
    },
  });
  const field = screen.getByLabelText<HTMLInputElement>('Gemini key');
  const scans = () => bridge.inputs('app:detectClis').length;
  await waitFor(() => expect(screen.getByRole('button', { name: 'Re-scan' })).toHaveProperty('disabled', false));
  const before = scans();
  fireEvent.blur(field);
  fireEvent.change(field, { target: { value: 'secret' } });
  expect(bridge.saved()).toEqual([]);
  fireEvent.keyDown(field, { key: 'Enter' });
  fireEvent.blur(field);
  await waitFor(() => expect(scans()).toBe(before + 1));
  expect(bridge.saved()).toEqual([{ geminiApiKey: 'secret' }]);

  refused = true;
  fireEvent.change(field, { target: { value: 'other' } });
  fireEvent.blur(field);
  await waitFor(() => expect(field.value).toBe('secret'));
  expect(scans()).toBe(before + 1);
  act(() => bridge.push('window:returned', {}));
  expect(scans()).toBe(before + 2);

  fireEvent.change(field, { target: { value: 'typed last' } });
  fireEvent(window, new Event('pagehide'));
  expect(bridge.saved().at(-1)).toEqual({ geminiApiKey: 'typed last' });
  fireEvent.change(field, { target: { value: ' left by a key ' } });
  act(() => useApp.getState().setScreen('cockpit'));
  expect(bridge.saved().at(-1)).toEqual({ geminiApiKey: 'left by a key' });
});

test('a program asks for its login in a pane, in front of those of the mission; a failure stays with its row', async () => {
  const free = { ...sampleSnapshot.panes.at(-1)!, id: 'free', workspaceId: 'tidepool-web', missionId: null };
  let fails = true;
  const bridge = await open({ 'app:cliLogin': () => (fails ? refuse('HANDLER_ERROR', 'No.') : { paneId: free.id }) });
  const row = (name: string) => within(section('Providers & accounts')).getByText(name).closest('li')!;
  expect(await within(row('grok')).findByText('Needs login')).toBeDefined();
  await waitFor(() => expect(row('cursor').textContent).toContain('Install with: install cursor')); // as found here
  const logIn = (name: string) => fireEvent.click(within(row(name)).getByRole('button', { name: 'Log in in-app' }));
  logIn('grok');
  await within(row('grok')).findByText('Could not start login. Try again.');
  fails = false;
  act(() => useApp.setState({ activeWorkspaceId: null }));
  logIn('claude');
  act(() => useApp.setState({ activeWorkspaceId: 'tidepool-web', activeMissionId: 'passkeys', panes: [free] }));
  logIn('claude');
  await waitFor(() => expect(useApp.getState().screen).toBe('cockpit'));
  expect(useApp.getState()).toMatchObject({ activeMissionId: null, focusedPaneId: free.id });
  expect(bridge.inputs('app:cliLogin')).toEqual([
    { adapter: 'grok', workspaceId: 'tidepool-web' },
    { adapter: 'claude', workspaceId: 'tidepool-web' },
  ]);
});

test('a model of another program brings that program along', async () => {
  const { saved } = await open();
  fireEvent.click(await screen.findByRole('radio', { name: 'Claude Code' }));
  await waitFor(() => expect(useApp.getState().settings!.maestro).toBe('claude-code'));
  fireEvent.click(screen.getByRole('radio', { name: /^GPT-6 Sol/ }));
  await waitFor(() => expect(saved().at(-1)).toEqual({ maestro: 'codex', maestroModel: 'gpt-6-sol' }));
});

test('design sources: a free name at once, quick edits that keep each other, and a test of what is stored', async () => {
  const bridge = await open();
  const add = screen.getByRole('button', { name: 'Add Figma source' });
  fireEvent.click(add);
  fireEvent.click(add);
  const figma = within(section('Figma — tidepool-web'));
  await figma.findByDisplayValue('Figma 2');
  const [name] = figma.getAllByLabelText<HTMLInputElement>('e.g. Design system');
  const [links] = figma.getAllByLabelText('File URLs');
  const edit = (field: Element, value: string) => {
    fireEvent.change(field, { target: { value } });
    fireEvent.blur(field);
  };
  edit(name!, 'Buttons');
  edit(links!, ' https://figma.com/a \n\n https://figma.com/b');
  fireEvent.click(figma.getAllByRole('button', { name: 'Test connection' })[0]!);
  await figma.findByText('Figma rejected the token');
  const sources = () => useApp.getState().workspaces.find(({ id }) => id === 'tidepool-web')!.figmaSources;
  expect(sources()).toMatchObject([
    { name: 'Buttons', fileUrls: ['https://figma.com/a', 'https://figma.com/b'] },
    { name: 'Figma 2', mode: 'token' },
  ]);
  const calls = bridge.calls.filter(({ channel }) => /figma/i.test(channel)); // other parts of the app ask in between
  expect(calls.at(-1)!.channel).toBe('figma:test');
  edit(name!, ' ');
  await waitFor(() => expect(name!.value).toBe('Buttons'));
  fireEvent.click(figma.getAllByRole('button', { name: 'Remove source' })[0]!);
  await waitFor(() => expect(sources()).toHaveLength(1));
});

test("only a source of Figma's desktop app blames that app", async () => {
  await open({ 'figma:test': { ok: false, code: 'unreachable', message: '', user: null } });
  const figma = within(section('Figma — tidepool-web'));
  fireEvent.click(figma.getByRole('button', { name: 'Add Figma source' }));
  fireEvent.click((await figma.findAllByRole('button', { name: 'Test connection' }))[0]!);
  await figma.findByText("Couldn't reach the API");
  fireEvent.click(figma.getAllByRole('radio', { name: 'Figma desktop app' })[0]!);
  expect(figma.queryByRole('status')).toBeNull(); // what was tried is no longer what is set
  fireEvent.click(figma.getAllByRole('button', { name: 'Test connection' })[0]!);
  await waitFor(() => expect(figma.getByRole('status').textContent).toContain("desktop app isn't running"));
});

test('a connection is tried as soon as it is made; its project brings the team along', async () => {
  await open({ 'vercel:listProjects': [{ id: 'prj_1', name: 'shop', teamId: 'team_1' }] });
  fireEvent.click(screen.getByRole('button', { name: 'Connect Vercel' }));
  const vercel = within(section('Vercel — tidepool-web'));
  await vercel.findByText('No token: paste one, or set VERCEL_TOKEN in your environment');
  fireEvent.click(vercel.getByRole('button', { name: 'Re-scan' }));
  await vercel.findByRole('option', { name: 'shop' });
  const connection = () => useApp.getState().workspaces.find(({ id }) => id === 'tidepool-web')!.vercelConnections[0];
  const pick = (value: string) => fireEvent.change(vercel.getByLabelText('Project'), { target: { value } });
  pick('prj_1');
  await waitFor(() =>
    expect(connection()).toMatchObject({ projectId: 'prj_1', projectName: 'shop', teamId: 'team_1' }),
  );
  expect(vercel.getAllByText('No URL yet')).toHaveLength(3);
  pick('');
  await waitFor(() => expect(connection()).toMatchObject({ projectId: null, projectName: null, teamId: null }));
  fireEvent.click(vercel.getByRole('radio', { name: 'Sign in with Vercel' }));
  fireEvent.click(await vercel.findByRole('button', { name: 'Authorize' }));
  await vercel.findByText(/no reply for integration:oauthRequest/); // why it failed, in the main process's words
});

test.each<[string, Partial<EvuUsageSummary>, string[], string]>([
  ['some left', {}, ['1,235 remaining of 4,938 credits', '766 credits', 'core: 765', 'input: 0'], '25%'],
  ['none left', { remaining: -3 }, ['0 remaining · resets soon'], '0%'],
  ['no budget', { budget: 0 }, ['1,235 remaining of 0 credits'], '0%'],
])('credits: %s', (_name, change, texts, width) => {
  const usage: EvuUsageSummary = {
    unit: 'credits',
    used: 765.5,
    budget: 4938,
    remaining: 1234.5,
    resetsAt: 'soon',
    perAlias: { core: 765.4 },
    inputTokens: 0,
    ...change,
  };
  const { container } = render(<EvuPlanUsageCard usage={usage} asOf={null} />);
  for (const text of texts) screen.getByText(text);
  expect(container.querySelector<HTMLElement>('.progress > i')!.style.getPropertyValue('--value')).toBe(width);
});

test.each<[string, string, object | undefined, object]>([
  ['the default', '', undefined, { ok: true, routed: false, message: 'playing on the system default' }],
  ['a device', 'usb', { setSinkId: async () => {} }, { ok: true, routed: true }],
  [
    'a web view that cannot choose',
    'usb',
    undefined,
    { ok: true, routed: false, message: 'playing on the system default' },
  ],
  [
    'a device that is gone',
    'usb',
    { setSinkId: () => Promise.reject(new DOMException('', 'NotFoundError')) },
    { ok: false, routed: false, message: expect.stringContaining('(NotFoundError)') },
  ],
])('the test tone on %s', async (_name, device, sink, result) => {
  vi.stubGlobal('Audio', function Audio() {
    return { play: async () => {}, ...sink };
  });
  expect(await playTestTone(device)).toMatchObject(result);
});
