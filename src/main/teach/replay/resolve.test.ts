import { TeachTarget } from '@halvek/shared/domain/teach/step';
import { WebElement } from '@halvek/shared/domain/web/page';
import { expect, test } from 'vitest';
import type { Place } from '../../web/page/contract.ts';
import { skillFile, type StepFields } from '../testSkills.ts';
import { resolveFound, resolveSuggestion, resolveTeachTarget } from './resolve.ts';

type Named = string | Partial<WebElement & TeachTarget & Place>;
const fieldsOf = (named: Named) => ({ role: 'button', ...(typeof named === 'string' ? { name: named } : named) });

const pageOf = (controls: Named[]) => ({
  elements: controls.map((control, index) => WebElement.parse({ index, ...fieldsOf(control) })),
  places: controls.map((control, index) => ({ same: index, around: '', ...fieldsOf(control) })),
  captions: controls.flatMap((control, index) =>
    typeof control === 'object' && control.nearby ? [{ index, text: control.nearby }] : [],
  ),
});
const resolve = (allowedSend: boolean, target: Named, controls: Named[], byOrder = false) => {
  const page = pageOf(controls);
  const how = { allowedSend, byOrder, bound: ['Ana Costa', 'Op'] };
  const found = resolveTeachTarget(TeachTarget.parse(fieldsOf(target)), page, how);
  return typeof found === 'string' ? found : found.index;
};
const EDIT_A = { name: 'Edit', around: 'a' };
const EDIT_B = { name: 'Edit', around: 'b' };
const LIST = { role: 'select' } as const;
const BOX = { role: 'textbox', name: 'Find' } as const;

test.each<[Named, Named[], number | string]>([
  ['Próxima página', ['Back', 'proxima pagina ›'], 1],
  ['Edit', [{ name: 'Edit', disabled: true }], 'target-not-found'],
  ['»', ['«', '»'], 1],
  ['Open the monthly report', ['Open the monthly sales report'], 0],
  ['Open the monthly report', ['Open the weekly report', 'Open the yearly report'], 'ambiguous-target'],
  ['Open', ['Open report'], 'target-not-found'],
  [{ name: 'Go', label: 'Next page' }, ['Back', 'Next page'], 1],
  ['Open [typed value] now', ['Open now', 'Open Ana Lee now'], 1],
  ['Open [typed value] now', ['Open now', 'Open Bob Lee now'], 'ambiguous-target'],
  ['[typed value] Ltd', ['Home', 'Ana Costa-Lee Ltd'], 1],
  ['[typed value] Ltd', ['Ana Costa Inc', 'Ana Costa-Lee Ltd'], 'ambiguous-target'],
  ['[typed value] Ltd', ['Ana Costa Inc', 'Ana Costa Ltd'], 1],
  ['[typed value] Ltd', ['Ana Costa-Lee Inc', 'Ana Costa-Lee Ltd'], 'ambiguous-target'],
  ['[typed value] Ltd', ['Op Inc', 'Op-Lee Ltd'], 'ambiguous-target'],
  ['[typed value] Ltd', ['Open', 'Op-Lee Ltd'], 1],
  ['Call [typed value]', ['Edit Ana Costa-Lee', 'Call Ana Costa-Lee'], 1],
  [
    'Show all the open bills and notes of [typed value]',
    ['Ana Costa', 'Show the open bills and notes of Bob'],
    'ambiguous-target',
  ],
  ['[typed value]', ['Home', 'Bob Lee', 'ANA COSTA'], 2],
  ['[typed value]', ['Home', 'Bob Lee'], 'ambiguous-target'],
  ['[typed value]', ['Sign out'], 'ambiguous-target'],
  [
    { ...LIST, name: '[typed value]', nearby: 'Status', around: 'a' },
    [{ ...LIST, name: 'Paid', nearby: 'Status', around: 'b' }], // another record's
    'ambiguous-target',
  ],
  ['Filter', [{ ...LIST, name: 'Filter' }, 'Filter'], 1],
  ['Filter', [{ ...LIST, name: 'Filter' }, 'Home'], 0],
  [
    { ...LIST, name: 'Size [typed value]' },
    [
      { ...LIST, name: 'Colour Red' },
      { ...LIST, name: 'Size Small' },
    ],
    1,
  ],
  [
    { ...LIST, name: '[typed value]', nearby: 'Size' },
    [
      { ...LIST, name: 'Red', nearby: 'Colour' },
      { ...LIST, name: 'Small', nearby: 'Size' },
    ],
    1,
  ],
])('%j among %j is %s', (target, controls, found) => {
  expect(resolve(false, target, controls)).toBe(found);
});

test.each<[Named, Named[], number | string]>([
  [EDIT_B, [{ name: 'Edit', role: 'link', around: 'b' }, EDIT_A, EDIT_B], 2],
  [EDIT_B, [EDIT_B, EDIT_A], 0],
  [EDIT_B, [EDIT_A, { name: 'Edit', around: 'c' }], 'ambiguous-target'],
  [EDIT_B, [EDIT_B, EDIT_B], 'ambiguous-target'],
  [{ name: 'Edit', around: 'icon' }, [EDIT_A, { ...EDIT_A, detail: 'icon' }], 1],
  [EDIT_B, ['Edit'], 'ambiguous-target'],
  ['Edit', [EDIT_A, EDIT_B], 'ambiguous-target'],
  [{ name: 'Edit', around: '?' }, [{ name: 'Edit', around: '?' }, EDIT_A], 'ambiguous-target'],
  // Above and below a form, as a button of another kind
  [
    { name: 'Save', around: '?', inputType: 'submit', exactTwins: 2 },
    [
      { name: 'Save', around: '?' },
      { name: 'Save', inputType: 'submit', around: 'x' },
    ],
    1,
  ],
  [
    { name: 'Save', around: '?', inputType: 'submit', exactTwins: 2 },
    [
      { name: 'Save', around: '?' },
      { name: 'Save', inputType: 'submit' },
      { name: 'Save', around: 'y' },
    ],
    'ambiguous-target',
  ],
  // Links to one address
  ['Edit', ['Edit', { name: 'Edit', same: 0 }], 1],
  [EDIT_B, [EDIT_A, EDIT_B, { ...EDIT_B, same: 1 }], 2],
  // The words around it are those of another product
  [{ ...EDIT_A, typedBeside: true }, [EDIT_B, { name: 'Edit', around: 'c', typedBeside: true }], 1],
  [{ ...EDIT_A, typedBeside: true }, [{ ...EDIT_B, typedBeside: true }, EDIT_A], 1],
  // What is chosen in a list, as a button above it
  [
    { name: 'Friday', checked: true },
    [EDIT_A, { name: 'Friday', around: 'x' }, { name: 'Friday', checked: true, around: 'y' }],
    2,
  ],
  // Recorded without the words around it
  [{ name: 'Edit', ordinal: 1 }, [EDIT_A, EDIT_B], 'ambiguous-target'],
  [{ name: 'Edit', exactTwins: 2 }, ['Edit'], 'ambiguous-target'],
  [{ name: 'Edit', exactTwins: 2 }, ['Edit', { name: 'Edit', same: 0 }], 1],
])('of several, %j among %j is %s: its place is no proof', (target, controls, found) => {
  for (const allowedSend of [false, true]) expect(resolve(allowedSend, target, controls)).toBe(found);
});

test.each<[Named, Named[], number | string]>([
  ['Pause summer campaign now', ['Resume summer campaign now'], 'target-changed'],
  ['Pause campaign', ['Resume campaign'], 'target-not-found'],
  ['Vote 👍', ['Vote 👎'], 'target-changed'],
  [{ name: 'Send', inputType: 'submit' }, [{ name: 'Send', inputType: 'button' }], 'target-changed'],
  ['Send', [{ name: 'Send', disabled: true }], 'target-not-found'],
  ['Send to [typed value]', ['Send to Bob', 'Send to Ana Costa'], 1],
  ['Send to [typed value]', ['Send to -Ana Costa'], 'target-changed'],
  [{ exactTwins: 1 }, ['Help', ''], 1],
  [{ exactTwins: 1 }, ['', ''], 'target-changed'],
])('the allowed send %j among %j is %s', (target, controls, found) => {
  expect(resolve(true, target, controls)).toBe(found);
});

test.each<[string, Named[], number | string]>([
  ['Miller Ltd', ['Home', 'Miller Ltd', 'Miller Ltd & Sons'], 1],
  ['Miller', ['Miller Ltd', 'Miller-Schulze GmbH'], 'ambiguous-target'],
  ['Miller', ['Create "Miller"'], 'ambiguous-target'],
  ['Miller', ['Miller Ltd', 'Millerson Inc'], 0],
  ['Mil', ['Miller Ltd', 'Ana Milton'], 0],
  ['Mil', ['Miller Ltd', 'Milton Inc'], 'ambiguous-target'],
  ['Home', ['Home', BOX, 'Home Stores'], 2],
  ['Fischer', ['Fischer Ltd', 'Fischer & Sons'], 'ambiguous-target'], // one of them was in the list before
  ['Fischer', ['Fischer Ltd', BOX, 'Fischer Ltd', 'Fischer & Sons'], 'ambiguous-target'], // or elsewhere in the page
  ['Home', ['Home', 'Fischer'], 0],
  ['Hom', ['Home', 'Fischer'], 'target-not-found'], // that was there before
])('of what is suggested for %j, %j, the skill picks %s', (text, controls, picked) => {
  const target = TeachTarget.parse(fieldsOf('[typed value]'));
  const before = pageOf(['Home', 'Fischer Ltd']).elements;
  const found = resolveSuggestion(target, pageOf(controls), { text, before });
  expect(typeof found === 'string' ? found : found.index).toBe(picked);
});

test.each<[Partial<StepFields>, string, string[], number | undefined]>([
  [{}, '[typed value] € 20', ['Home', 'Office chair € 35'], 1],
  [{}, '[typed value] € 20', ['Office chair € 35', 'Office chair, blue € 45'], undefined],
  [{}, '[typed value]', ['Office chair', 'Office chair, blue'], 0],
  [{}, '[typed value]', ['Office chairs'], undefined],
  [{}, '[typed value]…', ['Office chairs'], 0],
  [{}, '[typed value] € 20', ['My office chair € 35'], undefined],
  [{}, '#7 [typed value]', ['#8 Office chair'], 0],
  [{}, 'Edit [typed value]', ['Office chair € 35'], undefined],
  [{ sends: true }, '[typed value] – pause', ['Office chair – resume'], undefined],
])('after a search, a link %j "%s" is found among %j at %s', (more, name, names, found) => {
  const page = { ...pageOf(names.map((one) => ({ role: 'link', name: one }))), links: [] };
  const { steps } = skillFile([{ kind: 'click', sends: false, target: { role: 'link', name }, ...more }]);
  expect(resolveFound(steps[0]!, page, { text: 'office chair', before: [] })?.index).toBe(found);
});

test.each<[string, Record<string, string>, number | undefined, string?]>([
  ['Office', { 'Reviews of Office Ltd': '/reviews/2', 'New "Office"': '/item/new', 'My office': '/item/12?from=1' }, 2],
  ['chair', { 'Office chair': '/item/office-chair', 'Chairs for offices': '/item/chairs' }, 0],
  ['chair', { 'Office chair': '/item/1', 'Blue chair': '/item/2' }, undefined],
  ['12', { 'Lamp € 12': '/item/1' }, undefined],
  ['12', { 'Lamp € 12': '/item/1', 'Desk 12': '/item/2' }, 1],
  ['Eva', { 'Bob: Party with Eva': '/item/1' }, undefined, '[typed value]: Lunch'],
])(
  'after a search for "%s", that of the links %j leads to it',
  (text, addresses, found, name = 'Desk [typed value]') => {
    const page = {
      ...pageOf(Object.keys(addresses).map((name) => ({ role: 'link', name }))),
      links: Object.values(addresses).map((url, index) => ({ index, url: `https://shop.test${url}` })),
    };
    const { steps } = skillFile([{ kind: 'click', sends: false, target: { role: 'link', name } }]);
    expect(resolveFound(steps[0]!, page, { text, before: [] }, 'https://shop.test/item/*')?.index).toBe(found);
  },
);

test.each([
  [{ 'Invite Fox': '/#' }, undefined],
  [{ 'Invite Fox': '/#', 'Eva Fox': '/people/7', 'Create "Fox"': '/people/new' }, 1],
])('where the skill ends with what it has found, that of the links %j is the record', (addresses, found) => {
  const page = {
    ...pageOf(Object.keys(addresses).map((name) => ({ role: 'link', name }))),
    links: Object.values(addresses).map((url, index) => ({ index, url: `https://crm.test${url}` })),
  };
  const { steps } = skillFile([{ kind: 'click', sends: false, target: { role: 'link', name: 'Ann [typed value]' } }]);
  expect(resolveFound(steps[0]!, page, { text: 'Fox', before: [] })?.index).toBe(found);
});

test('a row that the search has left in its list is what it found, and none that offers to add the text', () => {
  const { steps } = skillFile([{ kind: 'click', target: { role: 'other', name: 'Ann [typed value]' } }]);
  const rows = (...names: string[]) => ({ ...pageOf(names.map((name) => ({ role: 'other', name }))), links: [] });
  const search = { text: 'Fox', before: rows('Ann Baker', 'Eva Fox').elements };
  expect(resolveFound(steps[0]!, rows('Add Fox', 'Eva Fox'), search)?.index).toBe(1);
  expect(resolveFound(steps[0]!, rows('Add Fox'), search)).toBeNull();
});

test('of fields that nothing tells apart, the one at the same place is meant while there are as many', () => {
  const blank = { role: 'textbox', around: '?' } as const;
  const third = { ...blank, exactOrdinal: 2, exactTwins: 3 };
  expect(resolve(false, third, ['Save', blank, blank, blank], true)).toBe(3);
  expect(resolve(false, third, [blank, blank, blank, blank], true)).toBe('ambiguous-target');
  expect(resolve(false, third, [blank, blank, { ...blank, around: 'a' }], true)).toBe('ambiguous-target');
  const item = { ...blank, around: 'item[]' };
  expect(resolve(false, third, [blank, item, item], true)).toBe(2);
});
