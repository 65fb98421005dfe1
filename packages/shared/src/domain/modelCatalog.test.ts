import { afterEach, expect, test } from 'vitest';
import {
  defaultModelForAdapter,
  findModelOption,
  isModelOption,
  LEGACY_MODEL_OPTIONS,
  MODEL_OPTIONS,
  type ModelOption,
  modelContextWindow,
  modelOptions,
  modelsForAdapter,
  paneContextLimitFor,
  setDiscoveredModels,
  withSavedModels,
} from './modelCatalog.ts';

afterEach(() => setDiscoveredModels({}));

const found = (id: string, adapter: ModelOption['adapter']): ModelOption => ({
  id,
  label: id,
  adapter,
  tier: 'standard',
  cost: 'low',
  bestFor: '',
  discovered: true,
});

test('ids are unique', () => {
  const ids = [...MODEL_OPTIONS, ...LEGACY_MODEL_OPTIONS].map((model) => model.id);
  expect(new Set(ids).size).toBe(ids.length);
});

test('a discovered list replaces the rows of its adapter, and older ids still resolve', () => {
  setDiscoveredModels({ shell: [found('sh', 'shell')], codex: [found('gpt-7', 'grok')], grok: [], cursor: null });
  expect(modelsForAdapter('codex')).toEqual([found('gpt-7', 'codex')]); // the key wins over the row's adapter
  expect([...new Set(modelOptions().map((model) => model.adapter))]).toEqual([
    'claude',
    'codex',
    'gemini',
    'grok',
    'cursor',
    'evu',
    'shell',
  ]);
  expect(isModelOption('gpt-6-astra')).toBe(true);
  expect(defaultModelForAdapter('grok')).toBe('grok-4.7');
  expect(defaultModelForAdapter('browser')).toBeNull();

  setDiscoveredModels({});
  expect(modelOptions()).toEqual(MODEL_OPTIONS);
});

test('ids are matched exactly', () => {
  expect(findModelOption('claude-opus-5')?.label).toBe('Opus 5');
  for (const id of ['Opus', '', null, undefined]) expect(findModelOption(id)).toBeUndefined();
});

test.each([
  ['opus', null, {}, null],
  ['opus', 120_000, {}, 120_000],
  [null, 120_000, {}, 120_000],
  ['evu-core', 120_000, {}, 450_000],
  ['evu-max', 120_000, {}, 225_000],
  ['evu-core', 500_000, {}, 500_000],
  ['evu-core', 120_000, { 'evu-core': 200_000 }, 120_000], // the published window wins
  ['constructor', 120_000, {}, 120_000],
])(
  'a pane with %s and the setting %s and published windows %j may carry %s tokens',
  (model, setting, windows, limit) => {
    expect(paneContextLimitFor(model, setting, windows)).toBe(limit);
  },
);

test('no model has no window, whatever is published', () => {
  expect(modelContextWindow(null, { null: 5 })).toBeNull();
});

test('a picker keeps the saved models that are no longer live', () => {
  const live = modelOptions();
  expect(withSavedModels(live, [null, '', 'opus', 'unknown'])).toBe(live);
  expect(withSavedModels(live, ['grok-4.5', 'opus', 'grok-4.5']).slice(live.length)).toEqual([
    findModelOption('grok-4.5'),
  ]);
});
