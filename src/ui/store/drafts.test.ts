import { expect, test } from 'vitest';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { useApp } from './app.ts';
import { createDrafts } from './drafts.ts';

test('a half-written text is there again at the next start, and a damaged one does not prevent it', () => {
  createDrafts<string>('letters').setState({ mission: 'Use a friendly' });
  expect(createDrafts('letters').getState()).toEqual({ mission: 'Use a friendly' });
  localStorage.setItem('evu.drafts.letters', '{"mission');
  expect(createDrafts('letters').getState()).toEqual({});
});

test('a half-written text goes from the disk with its mission, bot, question or project', () => {
  const [mission] = sampleSnapshot.missions;
  const [workspace] = sampleSnapshot.workspaces;
  const kept = { [mission!.id]: 'Use a friendly', [`${workspace!.id} squad`]: 'Build a', 'new bot': 'Ada' };
  localStorage.setItem('evu.drafts.letters', JSON.stringify({ ...kept, deleted: 'My token is', 'deleted squad': 'A' }));
  const useLetters = createDrafts('letters');
  expect(useLetters.getState()).toHaveProperty('deleted'); // what there is, is not known yet
  useApp.getState().hydrate(sampleSnapshot);
  expect(useLetters.getState()).toEqual(kept);
  expect(JSON.parse(localStorage.getItem('evu.drafts.letters')!)).toEqual(kept);
});
