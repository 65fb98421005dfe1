import { beforeEach, vi } from 'vitest';
import { followLanguage } from '../common/sentences.ts';
import { AppState } from './index.ts';

/** The tests of this file run on a Portuguese computer. */
export const speakPortuguese = (): void =>
  beforeEach(() => {
    followLanguage(() => 'pt-BR');
    vi.spyOn(AppState.prototype, 'uiLocale').mockImplementation(function (this: AppState) {
      return this.getSettings().locale === 'en' ? 'en' : 'pt-BR';
    });
  });
