import { modelOptions } from '@halvek/shared/domain/modelCatalog';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { expect, test } from 'vitest';
import { discoverModels, inferTier, parseCodexModels, parseCursorModels, parseGrokModels } from './models.ts';

const known = (id: string) => modelOptions().find((model) => model.id === id);

test("reads Codex's list out of what it prints", () => {
  const models = [
    { slug: 'codex-x-mini', display_name: 'GPT-5.6-Terra-X', priority: 2, description: ' ' },
    { slug: 'new', visibility: 'hide' },
    { slug: 'plain', description: 'our most capable "}{" model\\' },
    { slug: 'gpt-6-sol', display_name: 'Else', visibility: 'list', priority: 1, context_window: 7 },
    'nonsense',
  ];
  const found = parseCodexModels(`a "log line\n${JSON.stringify({ models })}\n} bye`);
  expect(found).toEqual([
    { ...known('gpt-6-sol'), contextWindow: 7 },
    {
      id: 'codex-x-mini',
      label: 'GPT-5.6 Terra-X',
      adapter: 'codex',
      tier: 'fast',
      cost: 'low',
      bestFor: 'small mechanical edits, docs, boilerplate',
      discovered: true,
    },
    expect.objectContaining({
      id: 'plain',
      label: 'plain',
      tier: 'frontier',
      bestFor: 'our most capable "}{" model\\',
    }),
  ]);
  expect(['', 'error', '{"models":', '{"models":{}}'].flatMap(parseCodexModels)).toEqual([]);
});

test("reads Grok's and Cursor's lists, with their colours and remarks", () => {
  const grok =
    'Logged in.\n - no model\n\u001b[1mAvailable models:\u001b[0m\n  * grok-4.7 (default)\n  - grok-code-fast-1\n  - grok-4.7\n';
  expect(parseGrokModels(grok).map(({ id, label }) => [id, label])).toEqual([
    ['grok-4.7', 'Grok 4.7'],
    ['grok-code-fast-1', 'Grok Code Fast 1'],
  ]);
  expect(parseGrokModels(`You are not authenticated.\n${grok}`)).toEqual([]);

  const cursor = 'Available models\n\nauto - Auto (current)\nx-1[a=b] - X 1 - Beta  (new)\r\ntip - use --model\n';
  expect(parseCursorModels(cursor)).toEqual([
    known('auto'),
    expect.objectContaining({ id: 'x-1[a=b]', label: 'X 1 - Beta' }),
  ]);
  expect(parseCursorModels(`${cursor}Authentication required`)).toEqual([]);
});

test.each([
  ['flash-lite', 'the most capable', 'fast'],
  ['product-1', '', 'standard'],
  ['x-pro', '', 'frontier'],
])('%s is described as "%s": %s', (id, description, tier) => expect(inferTier(id, description)).toBe(tier));

test('asks only CLIs that are ready, and gives each model to one of them', async () => {
  const cli = (adapter: CliInfo['adapter'], needsSetup = false) =>
    ({ adapter, installed: true, needsSetup, path: `/bin/${adapter}` }) as CliInfo;
  const answers: Record<string, string> = {
    '/bin/codex debug models': '{"models":[{"slug":"both"}]}',
    '/bin/cursor --list-models': 'Available models\nboth - Both\nopus - Opus\nmine - Mine',
  };
  const ask = async (bin: string, args: readonly string[]) =>
    answers[`${bin} ${args.join(' ')}`] ?? Promise.reject(new Error());
  const ids = async (...clis: CliInfo[]) => {
    const found = Object.entries(await discoverModels(clis, ask));
    return Object.fromEntries(found.map(([adapter, models]) => [adapter, models.map(({ id }) => id)]));
  };
  expect(await ids(cli('cursor'), cli('codex'), cli('grok'))).toEqual({ codex: ['both'], cursor: ['mine'] });
  expect(await ids(cli('codex', true), cli('cursor'))).toEqual({ cursor: ['both', 'mine'] });
  answers['/bin/cursor --list-models'] = 'Available models\nopus - Opus';
  expect(await ids(cli('cursor'))).toEqual({});
});
