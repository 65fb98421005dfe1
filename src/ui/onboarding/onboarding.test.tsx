import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { App } from '../App.tsx';
import { refuse, type Replies } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { createSampleBridge } from '../fakeBridge/sampleBridge.ts';
import { firstRun } from '../fakeBridge/setup.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { useTour } from './tour.ts';
import './Onboarding.tsx'; // loaded on demand otherwise, in the time of the first test

const initialTour = useTour.getInitialState();
beforeEach(() => {
  useApp.setState(emptyAppState);
  useTour.setState(initialTour, true);
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const start = (replies: Replies = {}, changes: Partial<AppSnapshot> = firstRun(sampleSnapshot)) => {
  const bridge = createSampleBridge(changes, replies);
  bridge.install();
  render(<App />);
  return bridge;
};
const press = async (name: string | RegExp) => fireEvent.click(await screen.findByRole('button', { name }));
const answered = (settings: Partial<AppSnapshot['settings']>): Partial<AppSnapshot> => {
  const first = firstRun(sampleSnapshot);
  return { ...first, settings: { ...first.settings!, ...settings } };
};

test('leads from the first slide to the tour of the cockpit', async () => {
  let saves = true;
  const bridge = start({
    'setup:installDependencies': { results: [{ id: 'codex', ok: false, message: 'no space' }] },
    'settings:set': (change) => {
      if (!saves) refuse('HANDLER_ERROR', 'No.');
      const settings = useApp.getState().settings!;
      const onboardingTour = { ...settings.onboardingTour, ...change.onboardingTour } as never;
      return { ...settings, ...change, onboardingTour } as never;
    },
  });
  await screen.findByRole('heading', { name: /calm command center/ });
  fireEvent.keyDown(document.body, { key: 'ArrowLeft' });
  fireEvent.keyDown(document.body, { key: 'Enter' });
  await screen.findByRole('heading', { name: 'Start with a Workspace.' });
  fireEvent.keyDown(screen.getByRole('button', { name: 'Next' }), { key: 'Enter' }); // the button's own press
  screen.getByRole('heading', { name: 'Start with a Workspace.' });
  fireEvent.keyDown(document.body, { key: 'Escape' });

  const yes = await screen.findByRole('button', { name: 'Yes, send error reports' });
  saves = false;
  fireEvent.click(yes);
  fireEvent.click(yes);
  await screen.findByText('Could not save your answer. Please try again.');
  expect(bridge.inputs('settings:set').filter((change) => 'telemetryConsent' in (change as object))).toHaveLength(1);
  saves = true;
  fireEvent.click(yes);

  fireEvent.click(await screen.findByRole('checkbox', { name: /Claude Code/ }));
  screen.getByText('Select at least one CLI.');
  expect(screen.getByRole('button', { name: 'Install' })).toHaveProperty('disabled', true);
  fireEvent.click(screen.getByRole('checkbox', { name: /Codex/ }));
  await press('Install');
  await screen.findByText('install codex');
  expect(bridge.inputs('setup:installDependencies')).toEqual([{ ids: ['codex', 'playwright'] }]);
  await press('Continue');

  expect(await screen.findByRole('radio', { name: /Grok 4.7/ })).toHaveProperty('disabled', true);
  fireEvent.click(screen.getByRole('radio', { name: /GPT-6 Sol/ }));
  await press('Use this model');
  await screen.findByRole('heading', { name: 'A team of AIs builds it right in front of you.' });
  expect(useApp.getState().settings).toMatchObject({
    telemetryConsent: 'granted',
    depsSetupDone: true,
    maestro: 'codex',
    maestroModel: 'gpt-6-sol',
  });

  act(() => useTour.getState().armAutoStart());
  act(() => useApp.setState({ screen: 'cockpit' }));
  await screen.findByRole('dialog', { name: 'Welcome to your cockpit' });
  expect(screen.queryByRole('dialog', { name: 'How missions work here' })).toBeNull();
});

const introSeen = sampleSnapshot.settings.onboardingTour;
test.each<[string, Partial<AppSnapshot['settings']>, RegExp]>([
  ['the introduction', { telemetryConsent: 'denied' }, /calm command center/],
  ['the programs', { telemetryConsent: 'denied', onboardingTour: introSeen }, /Set up dependencies/],
  ['the model, without an introduction', { telemetryConsent: 'denied', depsSetupDone: true }, /default model/],
])('after a restart the person goes on at %s', async (_name, settings, title) => {
  start({}, answered(settings));
  expect(await screen.findByRole('heading', { name: title })).toBeDefined();
});

test('a folder that cannot be opened says why', async () => {
  const onboardingTour = { ...introSeen, maestroModelStepDone: true };
  start(
    { 'workspace:inspect': () => refuse('HANDLER_ERROR', 'The folder cannot be read.') },
    answered({ telemetryConsent: 'denied', depsSetupDone: true, onboardingTour }),
  );
  await press('Open a folder');
  expect(await screen.findByText('The folder cannot be read.')).toBeDefined();
});

test('the question about errors waits until nothing else introduces itself', async () => {
  const settings = {
    ...sampleSnapshot.settings,
    telemetryConsent: 'unset' as const,
    onboardingTour: { ...sampleSnapshot.settings.onboardingTour, missionsIntroSeen: false },
  };
  start({}, { settings, panes: [] });
  await screen.findByRole('dialog', { name: 'How missions work here' });
  const question = () => screen.queryByRole('dialog', { name: 'Help us fix what breaks?' });
  expect(question()).toBeNull();
  await press('Got it');
  await waitFor(() => expect(question()).not.toBeNull());
  expect(document.activeElement).toBe(question()); // no answer is suggested
  await press('No, send nothing');
  await waitFor(() => expect(question()).toBeNull());
});

test('the button that a step of the tour shows can be pressed there', async () => {
  const onboardingTour = { ...sampleSnapshot.settings.onboardingTour, checklistDismissed: false };
  start({}, { settings: { ...sampleSnapshot.settings, onboardingTour }, missions: [], panes: [], boardCards: [] });
  await press('Show me');
  await screen.findByRole('dialog', { name: 'Create the first real goal' });
  fireEvent.click(document.querySelector('.tour-spot')!);
  await screen.findByText('Ready-made teams. Pick by the result.');
  expect(screen.queryByRole('dialog')).toBeNull();
});

test('the list of first steps points at the next one, and celebrates the last', async () => {
  const onboardingTour = { ...sampleSnapshot.settings.onboardingTour, checklistDismissed: false };
  const settings = { ...sampleSnapshot.settings, onboardingTour };
  const missions = sampleSnapshot.missions.filter(({ status }) => status !== 'done');
  start({}, { settings, missions, panes: [], boardCards: [], boardColumns: [] });
  await screen.findByRole('complementary', { name: '4 of 6 milestones' });
  await press('Show me');
  await screen.findByRole('dialog', { name: 'Follow the proof, not just the promise' });
  fireEvent.keyDown(document.body, { key: 'Escape' });
  await press('Collapse checklist');
  await press('4 of 6 milestones');
  act(() => useApp.getState().toggleSidebar()); // it would cover the panes
  await press('4 of 6 milestones');

  vi.useFakeTimers();
  const { boardCards, boardColumns, missions: all } = sampleSnapshot; // a finished one, and cards in QA
  act(() => useApp.getState().patch({ boardCards, boardColumns, missions: all }));
  screen.getByText('First journey complete');
  expect(useTour.getState().checklistDismissed).toBe(true);
  act(() => void vi.advanceTimersByTime(4800));
  expect(screen.queryByText('First journey complete')).toBeNull();
});
