import type { SettingsPatch } from '@halvek/shared/ipc/settings';
import { expect, test, vi } from 'vitest';
import { testState } from '../testing.ts';
import { defaultSettings } from './defaults.ts';
import { mergeSettings } from './merge.ts';
import { applySettingsPatch } from './patch.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

test('a stored record loses only what is invalid in it', () => {
  const stored = {
    ...defaultSettings(),
    locale: 'fr',
    voiceProvider: undefined,
    paneContextLimit: null,
    gridLayout: '3x3',
    contextEngine: { enabled: false, briefingBudgetTokens: 5000 },
    onboardingTour: { status: 'done', stepIndex: 3, journey: { cardInQa: true, missionCreated: 'yes' } },
    unknown: 1,
  };
  const invalid: string[] = [];
  const { onboardingTour, ...merged } = mergeSettings(JSON.parse(JSON.stringify(stored)), (key) => invalid.push(key));
  const { onboardingTour: tour, ...factory } = defaultSettings();
  expect(merged).toEqual({ ...factory, paneContextLimit: null, gridLayout: '3x3' });
  expect(onboardingTour).toEqual({ ...tour, stepIndex: 3, journey: { ...tour.journey, cardInQa: true } });
  expect(invalid).toEqual(['locale', 'contextEngine', 'onboardingTour']);
  for (const none of [null, 'text', [1], undefined]) expect(mergeSettings(none)).toEqual(defaultSettings());
});

test('a patch replaces records whole, but merges the tour and the evolution settings', () => {
  const current = defaultSettings();
  const { contextEngine, evolution, onboardingTour: tour } = current;
  const cases: [SettingsPatch, object][] = [
    [{ locale: undefined, maestroModel: null, gridLayout: '' }, { gridLayout: '' }],
    [{ contextEngine: { ...contextEngine, enabled: false } }, { contextEngine: { ...contextEngine, enabled: false } }],
    [
      { evolution: { requireApprovalFor: { tools: false } } },
      { evolution: { ...evolution, requireApprovalFor: { ...evolution.requireApprovalFor, tools: false } } },
    ],
    [
      { onboardingTour: { stepIndex: 2, journey: { cardInQa: true } } },
      { onboardingTour: { ...tour, stepIndex: 2, journey: { ...tour.journey, cardInQa: true } } },
    ],
    [{ onboardingTour: { status: 'active' } }, { onboardingTour: { ...tour, status: 'active' } }],
  ];
  for (const [patch, changed] of cases) expect(applySettingsPatch(current, patch)).toEqual({ ...current, ...changed });
  expect(current).toEqual(defaultSettings());
});

test('a change is saved and passed on to whom it concerns; an unknown maestro model changes nothing', () => {
  const { state, pushes } = testState();
  const before = state.getSettings();
  const recordSettingsChange = vi.fn<() => void>();
  state.evolutionService = { ...state.evolutionService, recordSettingsChange };
  const redetect = vi.spyOn(state.models, 'keysChanged');

  for (const maestroModel of ['', 'no-such-model']) {
    expect(() => state.settings.updateSettings({ maestroModel, gridLayout: '1x1' })).toThrow(
      expect.objectContaining({ code: 'SETTINGS_INVALID', message: `modelo de maestro desconhecido: ${maestroModel}` }),
    );
  }
  expect(state.getSettings()).toBe(before);

  expect(state.settings.updateSettings({ maestroModel: 'claude-opus-5', evolution: {} })).toBe(state.getSettings());
  expect(recordSettingsChange).toHaveBeenCalledExactlyOnceWith(before.evolution, before.evolution);
  expect(redetect).not.toHaveBeenCalled();
  state.settings.updateSettings({ openaiApiKey: '' });
  expect(redetect).toHaveBeenCalledOnce();
  expect(pushes).toEqual([]);
});
