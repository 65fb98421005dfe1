import { expect, test } from 'vitest';
import { diffLines } from '../../common/diffLines.ts';
import { aGenome } from '../testing.ts';
import { buildGenome } from './build.ts';
import { genomeDiff } from './diff.ts';
import { canonicalJson, genomeHash } from './identity.ts';
import { deliveryBlock } from './profile.ts';

test('the hash heeds the order of lists, but neither that of keys nor omitted defaults', () => {
  const withTool = (params: Record<string, number>) => genomeHash(aGenome({ tools: [{ name: 'bash', params }] }));
  expect(canonicalJson({ b: [undefined], a: undefined, 10: 1, 9: -0 })).toBe('{"10":1,"9":0,"b":[null]}');
  expect(withTool({ a: 1, b: 2 })).toBe(withTool({ b: 2, a: 1 }));
  expect(genomeHash(aGenome({ skills: ['a', 'b'] }))).not.toBe(genomeHash(aGenome({ skills: ['b', 'a'] })));
  expect(genomeHash({ systemPrompt: 'You build.', adapter: 'claude', model: 'sonnet', effort: 'high' })).toBe(
    genomeHash(aGenome()),
  );
});

const shown = (a: string[], b: string[]) =>
  diffLines(a, b).map(({ kind, text }) => ({ add: '+', remove: '-', same: '' })[kind] + text);

test.each([
  ['a b', 'b c', '-a b +c'],
  ['x y', 'y x', '-x y +x'],
  ['a', 'b', '-a +b'],
])('from "%s" to "%s"', (a, b, expected) => {
  expect(shown(a.split(' '), b.split(' ')).join(' ')).toBe(expected);
});

test('a diff has the changed fields in their order, and gives up on huge ones', () => {
  const changed = aGenome({ systemPrompt: 'You build.\n', tools: [{ name: 'bash' }], sensitive: { production: true } });
  expect(genomeDiff(aGenome(), changed)).toMatchObject([
    { field: 'systemPrompt', approval: null, lines: [{ kind: 'same' }, { kind: 'add', text: '' }] },
    { field: 'tools', approval: 'tools', lines: [{ text: 'bash {}' }] },
    { field: 'sensitive.production', approval: 'production', lines: [{ text: 'false' }, { text: 'true' }] },
  ]);
  const huge = Array.from({ length: 2001 }, String);
  expect(diffLines(huge, huge)).toHaveLength(4002);
});

test('of a proposal, only what may change and fits is taken', () => {
  const { changes, dropped } = buildGenome(
    aGenome({ validations: ['lint'] }),
    [
      { field: 'model', after: 'opus' },
      { field: 'skills', after: ['testing', 'invented', 7] },
      { field: 'skills', after: 'testing' },
      { field: 'instructions', after: 'no list' },
      { field: 'validations' },
      { field: 'sensitive.permissions', after: ['read'] },
      { field: 'sensitive.permissions', after: ['deploy'] },
    ],
    ['testing'],
  );
  expect(changes).toEqual([{ field: 'sensitive.permissions', before: [], after: ['deploy'], approval: 'permissions' }]);
  expect(dropped).toEqual([
    expect.stringContaining('model: the maestro routes'),
    expect.stringContaining('unknown skill(s) invented, 7 —'),
    expect.stringContaining('(not a list)'),
    expect.stringContaining('instructions: the value does not fit'),
    expect.stringContaining('validations: the value does not fit'),
  ]);
});

test('a profile holds what has evolved and the last three lessons, and nothing sensitive', () => {
  const profile = (genome = aGenome(), lessons: string[] = []) =>
    deliveryBlock({
      agentName: 'Piloto',
      version: { label: 'v1.1', genome },
      catalogGenome: aGenome(),
      memories: lessons.map((lesson) => ({ result: 'rejected', lesson })),
    });
  expect(profile(aGenome(), [' '])).toBeNull();
  const evolved = aGenome({ instructions: ['Test it.'], routingStrategy: 'ask', sensitive: { secrets: ['hunter2'] } });
  expect(profile(evolved, ['one', 'two', 'a\n b', 'x'.repeat(400)])!.split('\n\n')).toEqual([
    '[AGENT PROFILE — Piloto v1.1, delivered by the Evu Evolution Engine]',
    'Instructions:\n- Test it.',
    'Routing: ask',
    `Lessons from earlier versions of this agent:\n- [rejected] ${'x'.repeat(300)}\n- [rejected] a b\n- [rejected] two`,
    '[END AGENT PROFILE]',
  ]);
});
