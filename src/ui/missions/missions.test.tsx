import type { Mission, MissionStatus } from '@halvek/shared/domain/mission';
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { useSharedKeyboard } from '../kit/index.ts';
import { useTour } from '../onboarding/tour.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { useDraftFiles } from '../store/drafts.ts';
import { useNativeViewSuspension } from '../store/nativeViews.ts';
import { setLocale } from '../texts.ts';
import { MissionBoard, MissionSidebar, shouldShowMissionsIntro } from './index.ts';

const app = () => useApp.getState();
const use = (replies: Replies = {}) => {
  const bridge = createSampleBridge({}, replies);
  bridge.install();
  return bridge;
};
beforeEach(() => {
  setLocale('en');
  useTour.setState({ hydrated: true, active: false, missionsIntroSeen: true });
  useApp.setState(emptyAppState);
  app().hydrate(structuredClone(sampleSnapshot));
});
afterEach(cleanup);

const passkeys = sampleSnapshot.missions.find(({ id }) => id === 'passkeys')!;
const show = (fields: Partial<Mission>) => {
  app().upsertMission({ ...passkeys, ...fields });
  app().setActiveMission('passkeys');
  return render(<MissionBoard />);
};
const button = (name: string | RegExp) => screen.getByRole('button', { name });
const footer = () =>
  within(screen.getByRole('contentinfo'))
    .getAllByRole('button')
    .map(({ textContent }) => textContent);

const review = { status: 'done', startedAt: 1, finishedAt: 2, analysis: '', summary: '', recommendations: [] } as const;
const ended = ['Archive', 'Delete'];
test.each<[MissionStatus, Partial<Mission>, string[], hasMessage?: boolean]>([
  ['draft', {}, ['Start', 'Delete']],
  ['planning', {}, ['Close mission', 'Pause', 'Abort', 'Delete']],
  ['running', {}, ['Close mission', 'Pause', 'Abort', 'Delete']],
  ['running', { closeAskedAt: 5 }, ['Pause', 'Abort', 'Delete'], true],
  ['merging', {}, ['Close mission', 'Delete']],
  ['paused', {}, ['Close mission', 'Resume', 'Delete'], true],
  ['done', {}, ['Reopen (7 open cards)', ...ended], true],
  ['aborted', {}, ['Resume', ...ended], true],
  ['aborted', { archived: true }, ['Resume', 'Delete'], true],
  ['aborted', { summary: 'Orçamento excedido ' }, ended, true],
  ['failed', {}, ['Resume', ...ended], true],
  ['failed', { maestro: 'mock' }, ['Resume', ...ended]],
  ['failed', { skillReview: { ...review, recommendations: [] } }, ['Resume', ...ended]],
])('a mission that is %s %j', (status, fields, actions, hasMessage = false) => {
  show({ status, ...fields });
  expect(footer()).toEqual(actions);
  expect(screen.queryByRole('textbox') !== null).toBe(hasMessage);
  expect(screen.queryByText(/The maestro is asking to close/) !== null).toBe('closeAskedAt' in fields);
});

test('a finished mission without open cards cannot be reopened by its board', () => {
  app().patch({ boardCards: app().boardCards.filter(({ columnId }) => columnId === 'done') });
  show({ status: 'done' });
  expect(footer()).toEqual(ended);
});

test('the second click of a double click does not resume what the first one paused', async () => {
  const bridge = use();
  const stop = bridge.evu.events.onMissionUpdate(app().upsertMission);
  show({ status: 'running' });
  fireEvent.click(button('Pause'), { detail: 1 });
  const resume = await screen.findByRole('button', { name: 'Resume' });
  await waitFor(() => expect(resume.getAttribute('aria-busy')).toBe('false'));
  fireEvent.click(resume, { detail: 2 });
  expect(bridge.inputs('mission:resume')).toEqual([]);
  fireEvent.click(resume, { detail: 1 });
  await screen.findByRole('button', { name: 'Pause' });
  stop();
});

test.each([
  [4.25, 5, '85%', ''],
  [4.26, 5, '85.2%', 'var(--color-error)'],
  [7, 5, '100%', 'var(--color-error)'],
])('$%d of $%d spent', (usd, maxUsd, value, tone) => {
  const { container } = show({ usd, maxUsd });
  const { style } = container.querySelector<HTMLElement>('.progress')!;
  expect([style.getPropertyValue('--value'), style.getPropertyValue('--tone')]).toEqual([value, tone]);
});

test('evidence that belongs to no card stands in the panel', () => {
  const file = { id: 'f', title: 'Evidence: test.log', path: '/f', mimeType: 'text/plain', addedBy: 'evu', at: 1 };
  show({ evidence: [file] });
  expect(screen.getByText('Evidence without a card').nextSibling?.textContent).toContain('test.log');
});

test('the budget is raised above what is spent, or lifted', async () => {
  const bridge = use();
  show({ usd: 5.3, maxUsd: 5 });
  for (const name of ['+$5 → $11', '+$10 → $16', '∞']) await act(async () => fireEvent.click(button(name)));
  expect(bridge.inputs('mission:setBudget')).toEqual(
    [11, 16, null].map((maxUsd) => ({ missionId: 'passkeys', maxUsd })),
  );
});

test('a message stays with its mission until the maestro has accepted it', async () => {
  let accepted = false;
  const bridge = use({ 'mission:sendMessage': () => (accepted ? { accepted } : { accepted, blocked: 'budget' }) });
  const picture = { path: '/attachments/login.png', name: 'login.png', mime: 'image/png', size: 9 };
  useDraftFiles.setState({ passkeys: [picture] }); // attached below the maestro's pane, before the mission ended
  show({ status: 'done' });
  const field = () => screen.getByRole<HTMLInputElement>('textbox');
  fireEvent.change(field(), { target: { value: ' One more thing:\na footer ' } });
  fireEvent.keyDown(field(), { key: 'Enter', shiftKey: true }); // begins a line
  expect(bridge.inputs('mission:sendMessage')).toEqual([]);
  fireEvent.keyDown(field(), { key: 'Enter' });
  fireEvent.keyDown(field(), { key: 'Enter' });
  await screen.findByText(/Budget cap reached/);
  expect(bridge.inputs('mission:sendMessage')).toEqual([
    { missionId: 'passkeys', text: 'One more thing:\na footer', attachments: [picture] },
  ]);

  act(() => app().setActiveMission('runner'));
  expect(field().value).toBe('');
  act(() => app().setActiveMission('passkeys'));
  expect(field().value).toBe(' One more thing:\na footer ');
  accepted = true;
  fireEvent.click(button('Send'));
  await waitFor(() => expect(field().value).toBe(''));
  expect(screen.queryByText('login.png')).toBeNull();
});

test('while its maestro has no pane yet, such as at the start, a mission takes messages in its panel', () => {
  show({ status: 'planning' });
  expect(screen.queryByRole('textbox')).toBeNull();
  act(() => app().removePane('pane-maestro-1'));
  expect(screen.getByRole('textbox', { name: 'Talk to the maestro…' })).toBeDefined();
});

test.each(['Enter', 'the button'])(
  'who sends a message with %s writes on below the pane of its maestro',
  async (way) => {
    use({ 'mission:sendMessage': { accepted: true } });
    const MaestroLine = () => <textarea aria-label="To the maestro" {...useSharedKeyboard('passkeys')} />;
    render(<MaestroLine />);
    show({ status: 'paused' });
    const field = screen.getByRole('textbox', { name: /^Message/ });
    act(() => field.focus());
    fireEvent.change(field, { target: { value: 'Go on' } });
    if (way === 'Enter') fireEvent.keyDown(field, { key: way });
    else {
      act(() => button('Send').focus());
      fireEvent.click(button('Send'));
    }
    act(() => app().upsertMission({ ...passkeys, status: 'running' }));
    await waitFor(() => expect(document.activeElement?.getAttribute('aria-label')).toBe('To the maestro'));
  },
);

test('the rail lists what is live, and says where an agent waits', () => {
  render(<MissionSidebar />);
  const rows = screen.getAllByRole('listitem').map(({ textContent }) => textContent);
  expect(rows).toEqual([
    'Passkey sign-in: running6',
    'Receipts by e-mail: paused',
    'Slow product search: planning',
    'Upgrade the test runner: done',
    'Tax rules for 2026: draft',
  ]);
  expect(screen.getAllByRole('img', { name: 'waiting' }).map((sign) => sign.nextSibling?.textContent)).toEqual(['6']);
  expect(screen.getByText('ARCHIVED').nextSibling?.textContent).toBe('1');
  fireEvent.click(button(/^Receipts by e-mail/));
  expect(app().activeMissionId).toBe('receipts');

  act(() => {
    for (let n = 1; n <= 9; n++) app().upsertMission({ ...passkeys, id: `new-${n}`, name: `New ${n}` });
    app().toggleSidebar();
  });
  const dots = screen.getAllByRole('button').map((dot) => dot.title);
  const latest = [9, 8, 7, 6, 5, 4, 3, 2].map((n) => `New ${n}: running`);
  expect(dots.slice(1)).toEqual([...latest, 'Passkey sign-in: waiting']);
  act(() => app().upsertMission({ ...passkeys, status: 'aborted' }));
  expect(screen.queryByTitle('Passkey sign-in: waiting')).toBeNull();
});

test('a click keeps the screen, and a second one leads to the panes of the mission, as the user left them', () => {
  render(<MissionSidebar />);
  const hasBar = () => document.querySelector('.mission.is-in-view') !== null;
  const looks: unknown[] = [];
  const click = () => {
    fireEvent.click(button(/^Receipts by e-mail/));
    looks.push([app().screen, app().cockpitTab, hasBar()]);
  };
  act(() => app().setScreen('settings'));
  click();
  act(() => app().setCockpitTab('board'));
  click();
  expect(looks).toEqual([
    ['settings', 'terminals', false],
    ['cockpit', 'board', true],
  ]);
});

test('a refused review of skills says why, below its button', async () => {
  use({ 'mission:skillReview': () => refuse('MAESTRO_UNAVAILABLE', 'Install an agent CLI.') });
  render(<MissionSidebar />);
  fireEvent.click(button('Review skills'));
  expect((await screen.findByRole('alert')).textContent).toBe('Install an agent CLI.');
});

test('a mission is deleted by two presses without leaving its row', async () => {
  const bridge = use();
  render(<MissionSidebar />);
  const row = screen.getAllByRole('listitem')[0]!;
  fireEvent.click(within(row).getByRole('button', { name: 'Delete' }));
  fireEvent.pointerLeave(row);
  fireEvent.click(within(row).getByRole('button', { name: 'Delete' }));
  expect(bridge.inputs('mission:delete')).toEqual([]);
  const confirm = within(row).getByRole('button', { name: 'Confirm delete' });
  fireEvent.click(confirm, { detail: 2 }); // a double click
  expect(bridge.inputs('mission:delete')).toEqual([]);
  confirm.focus();
  fireEvent.click(confirm);
  await waitFor(() => expect(screen.queryByText('Passkey sign-in')).toBeNull());
  expect(document.activeElement?.textContent).toBe('Receipts by e-mail: paused'); // the keyboard goes on from there
  expect(app().activeMissionId).toBeNull();
});

test('the introduction shows once, when nothing else explains the cockpit', async () => {
  const due = { tourHydrated: true, tourActive: false, missionsIntroSeen: false, sidebarCollapsed: false };
  expect(shouldShowMissionsIntro(due)).toBe(true);
  for (const [name, value] of Object.entries(due)) {
    expect(shouldShowMissionsIntro({ ...due, [name]: !value })).toBe(false);
  }

  const bridge = use();
  useTour.setState({ missionsIntroSeen: false });
  render(<MissionSidebar />);
  expect(screen.getByRole('dialog', { name: 'How missions work here' })).toBeDefined();
  expect(useNativeViewSuspension.getState().holders).not.toEqual({}); // no web page covers it
  fireEvent.mouseDown(screen.getByText(/A squad is the team/));
  fireEvent.keyDown(document.body, { key: 'Escape' });
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(bridge.inputs('settings:set')).toEqual([{ onboardingTour: { missionsIntroSeen: true } }]);
  await waitFor(() => expect(app().settings?.onboardingTour.missionsIntroSeen).toBe(true));
});
