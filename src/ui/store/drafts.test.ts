import { expect, test } from 'vitest';
import { createDrafts } from './drafts.ts';

test('a half-written text is there again at the next start, and a damaged one does not prevent it', () => {
  createDrafts<string>('letters').setState({ mission: 'Use a friendly' });
  expect(createDrafts('letters').getState()).toEqual({ mission: 'Use a friendly' });
  localStorage.setItem('evu.drafts.letters', '{"mission');
  expect(createDrafts('letters').getState()).toEqual({});
});
