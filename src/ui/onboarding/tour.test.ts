import { OnboardingTourSettings } from '@halvek/shared/domain/onboarding';
import type { SettingsPatch } from '@halvek/shared/ipc/settings';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createFakeBridge, refuse } from '../fakeBridge/fakeBridge.ts';
import { emptyAppState, useApp } from '../store/app.ts';
import { selectCurrentStep, selectShouldAutoStart, useTour } from './tour.ts';

const initial = useTour.getInitialState();
let written: SettingsPatch['onboardingTour'][];
let refused: boolean;
beforeEach(() => {
  written = [];
  refused = false;
  useTour.setState(initial, true);
  useApp.setState({ ...emptyAppState, ready: true });
  const set = (patch: SettingsPatch) => {
    if (refused) refuse('HANDLER_ERROR', 'No.');
    written.push(patch.onboardingTour);
    return { onboardingTour: patch.onboardingTour } as never;
  };
  createFakeBridge({ replies: { 'settings:set': set } }).install();
});
afterEach(() => {
  document.body.innerHTML = '';
});

const tour = () => useTour.getState();
const step = () => selectCurrentStep(tour())?.id;
const hydrate = (stored: Partial<OnboardingTourSettings> = {}) =>
  tour().hydrateFromSettings({ onboardingTour: OnboardingTourSettings.parse(stored) });
const show = (...anchors: string[]) => {
  document.body.innerHTML = anchors.map((anchor) => `<i data-tour="${anchor}"></i>`).join('');
};

test('starts by itself once, leaves out what is not there, and goes both ways', () => {
  hydrate();
  show('new-mission');
  expect(selectShouldAutoStart(tour())).toBe(false);
  tour().armAutoStart();
  expect(selectShouldAutoStart(tour())).toBe(true);
  tour().start();
  const seen = [];
  for (let id = step(); id; id = step()) {
    seen.push(id);
    tour().next();
  }
  expect(seen).toEqual([
    'welcome',
    'workspace-bar',
    'mission-sidebar',
    'new-mission',
    'pane-grid',
    'settings',
    'finish',
  ]);
  expect(tour()).toMatchObject({ status: 'completed', active: false });
  expect(selectShouldAutoStart(tour())).toBe(false);

  show();
  tour().goTo('pane-grid');
  tour().back();
  expect(step()).toBe('mission-sidebar');
  tour().goTo('new-mission'); // asked for by name, it shows all the same
  expect(step()).toBe('new-mission');
  tour().skip();
  expect(tour()).toMatchObject({ status: 'skipped', active: false, armed: false });

  useApp.getState().setScreen('settings');
  tour().restart();
  expect([step(), useApp.getState().screen]).toEqual(['welcome', 'cockpit']);
});

test('goes on where it was interrupted, within the steps that there are', () => {
  hydrate({ status: 'active', stepIndex: 42 });
  expect(step()).toBe('finish');
  hydrate({ status: 'pending' });
  expect(step()).toBe('finish'); // only the first settings count
});

test('the changes of one moment are one write; nothing writes before the stored part is there', async () => {
  tour().markMilestone('workspaceOpened');
  await expect.poll(() => tour().journey.workspaceOpened).toBe(true);
  expect(written).toEqual([]);
  hydrate({ introSeen: true, journey: { ...initial.journey, missionCreated: true } });
  await expect.poll(() => written).toHaveLength(1);
  expect(written[0]).toMatchObject({ introSeen: true, journey: { workspaceOpened: true, missionCreated: true } });

  tour().markMilestone('cardInQa');
  tour().markMilestone('firstPaneLive');
  tour().dismissChecklist();
  await expect.poll(() => written).toHaveLength(2);
  expect(written[1]).toMatchObject({ checklistDismissed: true, journey: { cardInQa: true, firstPaneLive: true } });
});

test('after a failed write the next change writes everything', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  hydrate();
  refused = true;
  tour().markIntroSeen();
  await expect.poll(() => warn).toHaveBeenCalled();
  refused = false;
  tour().markMilestone('missionCreated');
  await expect.poll(() => written).toMatchObject([{ introSeen: true, journey: { missionCreated: true } }]);
});
