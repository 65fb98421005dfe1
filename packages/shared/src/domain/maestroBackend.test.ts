import { expect, test } from 'vitest';
import type { AdapterId } from './adapter.ts';
import {
  backendForModel,
  type MaestroResolution,
  type MaestroSetting,
  resolveMaestroBackend,
} from './maestroBackend.ts';

const cli = (adapter: AdapterId, ready = true) => ({ adapter, installed: true, needsSetup: !ready });
type Clis = ReturnType<typeof cli>[];

const cases: [MaestroSetting, Clis, string | null, MaestroResolution][] = [
  ['mock', [cli('claude')], 'opus', { backend: 'mock', reason: 'explicit' }],
  ['auto', [cli('codex'), cli('claude')], null, { backend: 'claude-code', reason: 'auto' }],
  ['auto', [cli('claude', false), cli('codex'), cli('evu')], null, { backend: 'evu-agent', reason: 'auto' }],
  ['auto', [cli('grok'), cli('cursor')], null, { backend: 'cursor', reason: 'auto' }],
  ['auto', [cli('shell')], null, { backend: null, reason: 'unavailable' }],
  ['codex', [cli('codex'), cli('claude')], 'opus', { backend: 'claude-code', reason: 'model' }],
  ['codex', [cli('codex'), cli('claude', false)], 'opus', { backend: 'codex', reason: 'explicit' }],
  ['codex', [cli('claude')], null, { backend: 'claude-code', reason: 'fallback', requested: 'codex' }],
  ['codex', [cli('gemini')], 'gpt-6-sol', { backend: 'gemini', reason: 'fallback', requested: 'codex' }],
  ['codex', [cli('claude', false)], null, { backend: null, reason: 'unavailable', requested: 'codex' }],
  // Nothing detected yet: the request is trusted.
  ['gemini', [], null, { backend: 'gemini', reason: 'explicit' }],
  ['auto', [], 'gpt-6-sol', { backend: 'codex', reason: 'model' }],
  ['auto', [], null, { backend: null, reason: 'unavailable' }],
];

test.each(cases)('the setting %s with %j and the model %s gives %j', (setting, clis, model, resolution) => {
  expect(resolveMaestroBackend(setting, clis, model)).toEqual(resolution);
});

test('a model tells its backend', () => {
  expect(['auto', 'evu-core', 'unknown', null].map(backendForModel)).toEqual(['cursor', 'evu-agent', null, null]);
});
