import { expect, test } from 'vitest';
import { TaughtSkillFile, TeachParam, TeachSkillDraftInput } from './skill.ts';

test('a skill file is written with every field, in a fixed order', () => {
  const file = TaughtSkillFile.parse({
    updatedAt: 2,
    recordedAt: 1,
    compiledBy: 'template',
    steps: [{ kind: 'click', at: 1, id: 's1', target: { role: 'button' } }],
    site: 'https://shop.example',
    accountId: 'a1',
    taughtAs: 'Order',
    name: 'order',
    version: 1,
  });
  expect(JSON.stringify(file)).toBe(
    '{"version":1,"name":"order","description":"","whenToUse":"","taughtAs":"Order","accountId":"a1",' +
      '"site":"https://shop.example","params":[],"steps":[{"id":"s1","at":1,"kind":"click","page":"","target":' +
      '{"role":"button","name":"","inputType":null,"label":"","nearby":"","ordinal":0,"exactOrdinal":null,' +
      '"exactTwins":null,"credential":false,"checked":null},"value":null,"key":null,"deltaY":null,"url":null,' +
      '"navigates":false,"offSite":false,"destructive":null,"confirm":false,"sends":null,"confirmAllowed":false,' +
      '"instruction":""}],"successCheck":"","compiledBy":"template","recordedAt":1,"updatedAt":2}',
  );
});

test('a review changes only what it names', () => {
  const edit = { params: [{ name: 'city', example: null }, { name: 'day' }], steps: [{ id: 's1' }] };
  expect(TeachSkillDraftInput.parse(edit)).toEqual(edit);
  expect(TeachSkillDraftInput.parse({})).toEqual({});
  expect(TeachSkillDraftInput.safeParse({ name: '' }).success).toBe(false);
});

test.each([
  ['city_2', true],
  ['2nd', false],
  ['City', false],
  ['my-city', false],
  ['', false],
  ['a'.repeat(41), false],
])('the parameter name %j', (name, valid) => expect(TeachParam.safeParse({ name }).success).toBe(valid));
