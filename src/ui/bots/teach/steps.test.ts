import { TeachStep, type TeachTarget } from '@halvek/shared/domain/teach/step';
import { expect, test } from 'vitest';
import { stepHints } from './steps.ts';

test.each<[string, Partial<TeachTarget>, Partial<TeachStep>, string[]]>([
  ['a link in a row', {}, {}, ['sameOne']],
  ['the only one of its name', { around: '' }, {}, []],
  ['one that nothing tells from the others', { around: '?' }, {}, ['namesakes']],
  ['a blank field of a table', { role: 'textbox', around: '?' }, { kind: 'type', edit: 'filled' }, []],
  ['one of its cells', { around: '?', exactTwins: null }, { kind: 'type', edit: 'filled' }, ['namesakes']],
  ['what is no control to a bot', { role: 'other', exactTwins: null }, {}, ['unlisted']],
  ['what deletes', {}, { destructive: 'delete' }, ['destructive']],
  ['at another site', {}, { offSite: true }, ['offSite']],
])('"always this one" stands where a skill presses it: %s', (_, target, step, hints) => {
  const link = { role: 'link', name: 'Edit', exactTwins: 3, around: '1x', ...target };
  expect(stepHints(TeachStep.parse({ id: 's1', at: 1, kind: 'click', sends: false, target: link, ...step }))).toEqual(
    hints,
  );
});
