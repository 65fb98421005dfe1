import { TeachTarget } from '@halvek/shared/domain/teach/step';
import { WebElement } from '@halvek/shared/domain/web/page';
import { expect, test } from 'vitest';
import type { Place } from '../../web/page/contract.ts';
import { resolveSuggestion, resolveTeachTarget } from './resolve.ts';

type Named = string | Partial<WebElement & TeachTarget & Place>;
const fieldsOf = (named: Named) => ({ role: 'button', ...(typeof named === 'string' ? { name: named } : named) });

const pageOf = (controls: Named[]) => ({
  url: 'https://crm.example/12/search',
  elements: controls.map((control, index) => WebElement.parse({ index, ...fieldsOf(control) })),
  places: controls.map((control, index) => ({ same: index, around: '', records: [], ...fieldsOf(control) })),
  said: [],
  links: [],
  captions: controls.flatMap((control, index) =>
    typeof control === 'object' && control.nearby ? [{ index, text: control.nearby }] : [],
  ),
});
const resolve = (allowedSend: boolean, target: Named, controls: Named[], byOrder = false) => {
  const page = pageOf(controls);
  const how = { allowedSend, byOrder, bound: ['Ana Costa', 'Op', ''], searched: 'Ana Costa' };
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
  ['+', ['−', { name: '+', disabled: true }], 'target-not-found'],
  [{ name: 'Quantity', nearby: 'Price' }, ['Price'], 'target-not-found'],
  ['Chat with Ann Miller', ['Chat with Ann Fox'], 'target-not-found'],
  ['Open', ['Open report'], 'target-not-found'],
  [{ name: 'Go', label: 'Next page' }, ['Back', 'Next page'], 1],
  [{ name: 'Pick a date', label: 'Day Pick a date' }, ['Home', 'Day'], 1],
  ['Open [typed value] now', ['Open now', 'Open Bob Lee now'], 'target-not-found'],
  ['[typed value] Ltd', ['Home', 'Ana Costa-Lee Ltd'], 1],
  ['[typed value] Ltd', ['Ana Costa Inc', 'Ana Costa-Lee Ltd'], 'ambiguous-target'],
  ['[typed value] Ltd', ['Ana Costa Inc', 'Ana Costa Ltd'], 1],
  ['[typed value] Ltd', ['Ana Costa-Lee Inc', 'Ana Costa-Lee Ltd'], 'ambiguous-target'],
  ['Call [typed value]', ['Edit Ana Costa-Lee', 'Call Ana Costa-Lee'], 1],
  ['[typed value]', ['Home', 'Bob Lee', 'ANA COSTA'], 2],
  ['[typed value]', ['Home', 'Bob Lee'], 'target-not-found'],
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
  [{ ...LIST, name: 'Size [typed value]' }, [{ ...LIST, name: 'Size' }], 0], // nothing is chosen there yet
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
  ['Send to [typed value]', ['Send to Bob'], 'target-not-found'],
  ['[typed value]', ['»'], 'target-not-found'],
  [{ exactTwins: 1 }, ['Help', ''], 1],
  [{ exactTwins: 1 }, ['', ''], 'target-changed'],
])('the allowed send %j among %j is %s', (target, controls, found) => {
  expect(resolve(true, target, controls)).toBe(found);
});

test.each<[string, Named[], number | string]>([
  ['Miller Ltd', ['Home', 'Miller Ltd', 'Miller Ltd & Sons'], 1],
  ['Miller', ['Miller Ltd', 'Miller-Schulze GmbH'], 'ambiguous-target'],
  ['Miller', ['Create "Miller"'], 'target-not-found'],
  ['Miller', ['Miller Ltd', 'Millerson Inc'], 0],
  ['Mil', ['Miller Ltd', 'Ana Milton'], 0],
  ['Mil', ['Miller Ltd', 'Milton Inc'], 'ambiguous-target'],
  ['Home', ['Home', BOX, 'Home Stores'], 2],
  ['Fischer', ['Fischer Ltd', 'Fischer & Sons'], 'ambiguous-target'], // one of them was in the list before
  ['Fischer', ['Fischer Ltd', BOX, 'Fischer Ltd', 'Fischer & Sons'], 'ambiguous-target'], // or elsewhere in the page
  ['104', ['1041 Hansen'], 'target-not-found'],
  ['Home', ['Home', 'Fischer'], 0],
  ['Hom', ['Home', 'Fischer'], 'target-not-found'], // that was there before
])(
  'where a part of a name was taught, of what is suggested for %j, %j, the skill picks %s',
  (text, controls, picked) => {
    const target = TeachTarget.parse(fieldsOf('[typed value]…'));
    const before = pageOf(['Home', 'Fischer Ltd']).elements;
    const found = resolveSuggestion(target, pageOf(controls), { text, before });
    expect(typeof found === 'string' ? found : found.index).toBe(picked);
  },
);

test.each<[string, string[], number | string]>([
  ['Ann', ['Annabel Lee', 'Ann Miller'], 1],
  ['Ann', ['Annabel Lee'], 'target-not-found'],
  ['1041', ['1041 Hansen'], 0],
])('where a whole name was taught, of what is suggested for %j, %j, the skill picks %s', (text, controls, picked) => {
  const target = TeachTarget.parse(fieldsOf('[typed value]'));
  const found = resolveSuggestion(target, pageOf(controls), { text, before: [] });
  expect(typeof found === 'string' ? found : found.index).toBe(picked);
});

test.each<[Partial<TeachTarget>, string, string[], number | string]>([
  [{}, '[typed value] € 20', ['Home', 'Office chair € 35'], 1],
  [{}, '[typed value] € 20', ['Office chair € 35', 'Office chair, blue € 45'], 'ambiguous-target'],
  [{}, '[typed value]', ['Office chair', 'Office chair, blue'], 0],
  [{}, '[typed value]', ['Office chairs'], 'target-not-found'],
  [{}, '[typed value]', ['Office chair, blue'], 'target-not-found'],
  [{}, '[typed value]…', ['Office chairs'], 0],
  [{}, '[typed value] € 20', ['My office chair € 35'], 'target-not-found'],
  [{}, '#7 [typed value]', ['#8 Office chair'], 0],
  [{}, 'Desk [typed value]', ['Invite Office chair'], 'target-not-found'],
  [{ role: 'other' }, '[typed value] € 20', ['Office chair € 35'], 0],
  [{ role: 'button' }, '[typed value] Ltd', ['Office chair AG'], 'target-not-found'], // called otherwise, and no other button
])('after a search, %j "%s" is found among %j: %s', (more, name, names, found) => {
  const target = TeachTarget.parse({ role: 'link', name, ...more });
  const page = pageOf(names.map((one) => ({ role: target.role, name: one })));
  const run = { allowedSend: target.role !== 'link', bound: ['Office chair', 'x'], searched: 'office chair' };
  const resolved = resolveTeachTarget(target, page, run);
  expect(typeof resolved === 'string' ? resolved : resolved.index).toBe(found);
});

test.each<[NonNullable<TeachTarget['bears']>['how'], string, number | string]>([
  ['whole', '1007', 1],
  ['whole', '104', 'target-not-found'], // 1041 begins so
  ['whole', '1250', 'target-not-found'], // that is a total
  ['first', 'Baker', 0],
  ['first', 'Ann', 'target-not-found'],
  ['within', 'Ann', 1],
  ['within', 'Bak', 'target-not-found'],
  ['begun', 'Bak', 0],
  ['begun', 'Ann', 1],
  ['begun', 'Zed', 'target-not-found'],
])('where a row bore the value as %s, the control of %s is at %s', (how, value, found) => {
  const rows = [
    ['1002', 'Baker GmbH', '84.50'],
    ['1007', 'Miller, Ann', '1250'],
    ['1041', 'Hansen & Co', '1250.00'],
  ];
  const page = {
    ...pageOf(rows.map((_, at) => ({ name: 'Ship', around: `row ${at}`, records: [at] }))),
    said: rows.map((cells) => cells.map((text, at) => ({ place: `td${at}`, text }))),
  };
  const bears = { place: how === 'whole' ? 'td0' : 'td1', how };
  for (const allowedSend of [false, true]) {
    const target = TeachTarget.parse({ role: 'button', name: 'Ship', around: 'the taught row', bears });
    const resolved = resolveTeachTarget(target, page, { allowedSend, bound: [value] });
    expect(typeof resolved === 'string' ? resolved : resolved.index).toBe(found);
  }
});

test.each<[string, string, string, string, number | string]>([
  ['1250', 'Order [typed value], Fox Bakery', 'Order 1250, Hansen & Co', 'orders/1250', 0],
  ['1250', 'Order [typed value]', 'Create order 1250', 'orders/new?no=1250', 'target-not-found'],
  ['1250', 'Order [typed value]', 'Invoice 1250', 'invoices/1250', 'target-not-found'],
  ['iPhone 15', 'Samsung [typed value]', 'Apple iPhone 15', 'phones/15', 0],
  ['ABC-24', 'Bug [typed value] Login fails', 'Task ABC-24 New logo', 'browse/ABC-24', 0],
  ['bob99@163.com', 'Ann Lee [typed value]', 'Bob Ray bob99@163.com', 'people/18', 0],
  ['Lee', 'Ann [typed value], 3 orders', 'Bob Lee, 5 orders', 'customers/9', 0],
  ['Lee', 'Ann [typed value], 3 orders', 'Bob Lee, 5 orders', 'customers/9?q=Lee', 0],
  ['Bonn', 'Ann Lee, [typed value]', 'Fox Bakery, Bonn', 'customers/fox-bakery', 0],
  ['Lee', 'Ann [typed value], 3 orders', 'Bob Lee, 5 orders', '12/search#', 0], // a script opens it
  ['Lee', 'Ann [typed value], 3 orders', 'Invite Lee', 'invite?name=Lee', 'target-not-found'],
  ['Lee', 'Ann [typed value], 3 orders', 'Create customer Lee', '12/new?name=Lee&list=3', 'target-not-found'],
  ['Lee', 'Ann [typed value], 3 orders', 'Create customer Lee', '12/search#', 'target-not-found'],
  ['Lee', 'Ann [typed value], 3 orders', 'Customer Lee', '12/search#/new', 'target-not-found'],
  ['zoe9@hill.com', 'Ann Lee [typed value]', 'Invite zoe9@hill.com', 'invite/zoe9%40hill.com', 'target-not-found'],
])('where %j is looked for, as %j was, %j at %s is %s', (searched, name, shown, path, found) => {
  const page = {
    ...pageOf([{ role: 'link', name: shown, records: [0] }]),
    said: [[{ place: 'a0', text: shown }]],
    links: [{ index: 0, url: `https://crm.example/${path}` }],
  };
  const target = TeachTarget.parse({ role: 'link', name, bears: { place: 'a0', how: 'within' } });
  const resolved = resolveTeachTarget(target, page, { allowedSend: false, bound: [searched], searched });
  expect(typeof resolved === 'string' ? resolved : resolved.index).toBe(found);
});

test('of an invoice and its reminder, which bear one number, the one is opened that was taught', () => {
  const names = ['Reminder INV-13, Fox', 'Invoice INV-13, Fox'];
  const page = {
    ...pageOf(names.map((name, at) => ({ role: 'link', name, records: [at] }))),
    said: names.map((text) => [{ place: 'a0', text }]),
  };
  const target = TeachTarget.parse({
    role: 'link',
    name: 'Invoice [typed value], Lee',
    bears: { place: 'a0', how: 'within' },
  });
  const run = { allowedSend: false, bound: ['INV-13'], searched: 'INV-13' };
  expect(resolveTeachTarget(target, page, run)).toMatchObject({ index: 1 });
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
