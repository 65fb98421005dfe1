import { afterEach, expect, test } from 'vitest';
import { setDiscoveredModels } from '../modelCatalog.ts';
import { Bot, BotCreateInput, BotDelegationPolicy, BotUpdateInput, clampBotErrorMessage } from './bot.ts';
import { botModelOptions } from './model.ts';

afterEach(() => setDiscoveredModels({}));

const stored = { id: 'b1', name: 'Ana', avatar: { glyph: 'bot', accent: 'blue' }, createdAt: 1, updatedAt: 2 };

test('a bot of an earlier version gets defaults that allow nothing new', () => {
  const bot = Bot.parse(stored);
  expect(bot).toEqual({
    ...stored,
    label: '',
    description: '',
    capability: { summary: '', skills: [], keywords: [], notFor: [] },
    persona: '',
    model: null,
    tools: {
      allow: [],
      deny: [],
      web: false,
      skills: [],
      canGenerateImages: false,
      imageModel: null,
      webAccounts: 'ask',
      desktop: false,
    },
    delegation: {
      canDelegate: false,
      delegable: true,
      allowTo: 'any',
      maxDepth: null,
      otherPeers: 'ask',
      askPeers: [],
    },
    seeded: false,
  });
  bot.tools.allow.push('Read');
  expect(Bot.parse(stored).tools.allow).toEqual([]);
});

test('a name counts UTF-16 units', () => {
  const isName = (name: string) => Bot.safeParse({ ...stored, name }).success;
  expect([isName('😀'.repeat(30)), isName(`${'a'.repeat(59)}😀`), isName('')]).toEqual([true, false, false]);
});

test('a model that no CLI has reported yet may be stored, not chosen', () => {
  const id = 'gemini-next';
  const choose = () => BotCreateInput.safeParse({ name: 'Ana', model: id });
  expect(Bot.parse({ ...stored, model: id }).model).toBe(id);
  expect(choose().error?.issues[0]).toMatchObject({
    path: ['model'],
    message: 'unknown model, or not a model of a bot CLI',
  });
  const known = botModelOptions().find((option) => option.adapter === 'gemini')!;
  setDiscoveredModels({ gemini: [{ ...known, id }] });
  expect(choose().success).toBe(true);
  expect(BotCreateInput.parse({ name: 'Ana', model: null }).model).toBeNull();
  expect(BotCreateInput.safeParse({ name: 'Ana', model: '' }).success).toBe(false);
});

test('a patch invents nothing, but replaces a nested record whole', () => {
  expect(BotUpdateInput.parse({})).toEqual({});
  expect(BotUpdateInput.parse({ tools: { web: true } }).tools).toEqual({ ...Bot.parse(stored).tools, web: true });
  expect(BotUpdateInput.safeParse({ name: '' }).success).toBe(false);
});

test.each([
  [{ allowTo: 'all' }, false],
  [{ allowTo: Array(32).fill('b') }, true],
  [{ allowTo: Array(33).fill('b') }, false],
  [{ maxDepth: 4 }, true],
  [{ maxDepth: 5 }, false],
])('delegation policy %j: %s', (policy, valid) => {
  expect(BotDelegationPolicy.safeParse(policy).success).toBe(valid);
});

test('an error message is cut to what a row takes, never inside an emoji', () => {
  expect(clampBotErrorMessage('x'.repeat(2000))).toBe('x'.repeat(2000));
  expect(clampBotErrorMessage('x'.repeat(2001))).toBe(`${'x'.repeat(1999)}…`);
  expect(clampBotErrorMessage(`${'x'.repeat(1998)}😀yz`)).toBe(`${'x'.repeat(1998)}…`);
});
