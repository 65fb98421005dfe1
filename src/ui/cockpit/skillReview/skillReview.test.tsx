import type { SkillRecommendationStatus, SkillReview } from '@halvek/shared/domain/skillReview';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { refuse, type Replies } from '../../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../../fakeBridge/sample.ts';
import { createSampleBridge } from '../../fakeBridge/sampleBridge.ts';
import { useTour } from '../../onboarding/tour.ts';
import { emptyAppState, useApp } from '../../store/app.ts';
import { useNativeViewSuspension } from '../../store/nativeViews.ts';
import { setLocale } from '../../texts.ts';
import { derivePhases, formatReviewDuration } from './phases.ts';
import { SkillReviewOffer } from './SkillReviewOffer.tsx';
import { SkillReviewView } from './SkillReviewView.tsx';

const app = () => useApp.getState();
beforeEach(() => {
  setLocale('en');
  useTour.setState({ hydrated: true, active: false, missionsIntroSeen: true });
  useApp.setState(emptyAppState);
  app().hydrate(structuredClone(sampleSnapshot));
});
afterEach(cleanup);

const skills = (...statuses: SkillRecommendationStatus[]) =>
  statuses.map((status, index) => ({
    id: `${index}`,
    name: `skill-${index}`,
    reason: 'It fits.',
    origin: 'example/skills',
    status,
    skillId: null,
    warnings: [],
    hasScripts: false,
    error: null,
  }));
const review = (fields: Partial<SkillReview>): SkillReview => ({
  status: 'running',
  startedAt: 0,
  finishedAt: null,
  analysis: null,
  summary: null,
  recommendations: [],
  ...fields,
});

test.each<[Partial<SkillReview>, string]>([
  [{}, 'active pending pending pending'],
  [{ analysis: '' }, 'done active pending pending'],
  [{ analysis: '', recommendations: skills('installed', 'proposed') }, 'done done active pending'],
  [{ analysis: '', recommendations: skills('installed', 'failed', 'skipped') }, 'done done done active'],
  [{ analysis: '', status: 'failed' }, 'done failed pending pending'],
  [{ analysis: '', recommendations: skills('failed'), summary: '', status: 'failed' }, 'done done done done'],
  [{ status: 'done' }, 'done done done done'],
])('phases of %j', (fields, phases) => {
  expect(
    derivePhases(review(fields))
      .map(({ status }) => status)
      .join(' '),
  ).toBe(phases);
});

test.each([
  [59.4, '59s'],
  [59.6, '1m 00s'],
  [187, '3m 07s'],
  [3725, '1h 02m'],
  [-3, '0s'],
])('%d seconds', (seconds, text) => expect(formatReviewDuration(0, seconds * 1000)).toBe(text));

test('a review shows what is there, and what the maestro works on', () => {
  const show = (fields: Partial<SkillReview>) =>
    act(() => {
      app().upsertMission({ ...sampleSnapshot.missions[0]!, skillReview: review(fields) });
    });
  show({ analysis: 'A **React** shop' });
  render(<SkillReviewView />);
  expect(screen.getByText('React').tagName).toBe('STRONG');
  expect(screen.getByText('Searching for skills that match the project…')).toBeDefined();

  show({ analysis: '', status: 'failed', finishedAt: 42_000 });
  expect(screen.getByText('No skills were recommended.')).toBeDefined();
  expect(screen.getByText('Review failed after 42s')).toBeDefined();

  show({ analysis: '', recommendations: skills('installed', 'installed', 'failed', 'skipped') });
  expect(screen.getByText('2/4 installed')).toBeDefined();
});

const offer = (replies: Replies = {}) => {
  app().patch({ workspaces: app().workspaces.map((workspace) => ({ ...workspace, skillReviewOfferedAt: null })) });
  const bridge = createSampleBridge({ workspaces: structuredClone(app().workspaces) }, replies);
  bridge.install();
  render(<SkillReviewOffer />);
  return bridge;
};
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }));

test('the offer waits for the cockpit, the tour and the introduction, and is gone once it is answered', async () => {
  const bridge = offer();
  const shown = () => screen.queryByRole('dialog') !== null;
  expect(shown()).toBe(true);
  expect(useNativeViewSuspension.getState().holders).not.toEqual({}); // no web page covers it
  act(() => app().setScreen('settings'));
  expect(shown()).toBe(false);
  act(() => app().setScreen('cockpit'));
  act(() => useTour.setState({ active: true }));
  expect(shown()).toBe(false);
  act(() => useTour.setState({ active: false, missionsIntroSeen: false }));
  expect(shown()).toBe(false);
  act(() => useTour.setState({ missionsIntroSeen: true }));
  press('Not now');
  await waitFor(() => expect(shown()).toBe(false));
  expect(bridge.inputs('mission:skillReview')).toEqual([]);
  expect(app().workspaces[0]!.skillReviewOfferedAt).not.toBeNull();
});

test('a refused review says so, and can be tried again or left', async () => {
  const bridge = offer({ 'mission:skillReview': () => refuse('MAESTRO_UNAVAILABLE', 'Install an agent CLI.') });
  press('Review now');
  expect((await screen.findByRole('alert')).textContent).toBe('Install an agent CLI.');
  press('Review now');
  await waitFor(() => expect(bridge.inputs('mission:skillReview')).toHaveLength(2));
  await screen.findByRole('alert');
  press('Not now');
  expect(screen.queryByRole('dialog')).toBeNull();
});
