import { expect, test } from 'vitest';
import { botModelGroups, botModelOptions, resolveBotModel } from './model.ts';

test('an Automatic bot takes the first CLI that works', () => {
  const firstGemini = botModelOptions().find((option) => option.adapter === 'gemini')?.id;
  expect([
    resolveBotModel(null),
    resolveBotModel(null, { usable: ['evu', 'claude'] }),
    resolveBotModel(null, { usable: ['evu', 'codex'] }),
    resolveBotModel(null, { usable: ['cursor', 'gemini'] }),
    resolveBotModel(null, { usable: [] }),
    resolveBotModel('gone', { usable: ['claude'] }),
  ]).toEqual(['sonnet', 'sonnet', 'evu-core', firstGemini, 'sonnet', 'gone']);
});

test('the picker keeps the saved model in sight when its CLI is not usable', () => {
  const clis = [
    { adapter: 'codex' as const, installed: true, needsSetup: false },
    { adapter: 'claude' as const, installed: true, needsSetup: true },
  ];
  const codex = botModelOptions().filter((option) => option.adapter === 'codex');
  const sonnet = botModelOptions().filter((option) => option.id === 'sonnet');
  expect(botModelGroups(clis, 'sonnet')).toEqual([
    { adapter: 'claude', usable: false, models: sonnet },
    { adapter: 'codex', usable: true, models: codex },
  ]);
  expect(botModelGroups(clis, codex[0]!.id)).toEqual([{ adapter: 'codex', usable: true, models: codex }]);
});
