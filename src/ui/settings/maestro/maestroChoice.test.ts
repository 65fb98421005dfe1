import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { MaestroSetting } from '@halvek/shared/domain/maestroBackend';
import { expect, test } from 'vitest';
import {
  isAdapterInstalled,
  maestroModelChoices,
  maestroResolutionLine,
  nextMaestroModel,
  nextMaestroSetting,
} from './maestroChoice.ts';

const cli = (adapter: AdapterId, needsSetup = false) => ({ adapter, installed: true, needsSetup }) as CliInfo;
const claude = cli('claude');
const gemini = cli('gemini');

test.each<[MaestroSetting, CliInfo[], string | null, object]>([
  ['auto', [claude], null, { kind: 'auto', backend: 'claude-code' }],
  ['auto', [claude, gemini], 'flash', { kind: 'auto', backend: 'gemini' }],
  ['auto', [], null, { kind: 'unavailable' }],
  ['codex', [cli('codex', true), claude], null, { kind: 'fallback', requested: 'codex', backend: 'claude-code' }],
  ['codex', [cli('codex', true)], null, { kind: 'unavailable' }],
  ['evu-agent', [claude], null, { kind: 'fallback', requested: 'evu-agent', backend: 'claude-code' }],
  ['gemini', [], null, { kind: 'explicit-unavailable', backend: 'gemini' }],
  ['gemini', [gemini], null, { kind: 'none' }],
  ['mock', [], null, { kind: 'none' }],
])('%s: what the choice comes to', (setting, clis, model, line) => {
  expect(maestroResolutionLine(setting, clis, model)).toEqual(line);
});

test('the models of the program at work come first, then those of the other usable ones', () => {
  const choices = maestroModelChoices('claude-code', [claude, cli('codex', true), gemini], 'claude-opus-5');
  expect(choices.map(({ id, foreign }) => (foreign ? `(${id})` : id))).toEqual([
    'fable',
    'opus',
    'sonnet',
    'haiku',
    'claude-opus-5', // no longer offered, but stored
    '(pro)',
    '(flash)',
    '(flash-lite)',
  ]);
  expect(maestroModelChoices('mock', [claude], null)).toEqual([]);
});

test.each<[string | null, MaestroSetting, CliInfo[], MaestroSetting]>([
  ['flash', 'claude-code', [claude, gemini], 'gemini'],
  ['flash', 'auto', [claude, gemini], 'auto'], // it follows the model by itself
  ['flash', 'claude-code', [claude], 'claude-code'],
  ['flash', 'claude-code', [], 'gemini'],
  ['flash', 'mock', [gemini], 'mock'],
  [null, 'codex', [claude], 'codex'],
])('choosing the model %s with %s', (model, setting, clis, expected) => {
  expect(nextMaestroSetting(model, setting, clis)).toBe(expected);
});

test('a model stays only with its own program', () => {
  expect(nextMaestroModel('opus', 'claude-code')).toBe('opus');
  expect([nextMaestroModel('opus', 'codex'), nextMaestroModel('opus', 'mock'), nextMaestroModel('opus', null)]).toEqual(
    [null, null, null],
  );
  expect([isAdapterInstalled('claude', []), isAdapterInstalled('codex', [cli('codex', true)])]).toEqual([false, true]);
});
