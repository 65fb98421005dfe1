import { TeachTarget } from '@halvek/shared/domain/teach/step';
import { WebElement, type WebPageWindow } from '@halvek/shared/domain/web/page';
import { expect, test } from 'vitest';
import { resolveTeachTarget } from './resolve.ts';

type Named = string | Partial<WebElement & TeachTarget>;
const fieldsOf = (named: Named) => ({ role: 'button', ...(typeof named === 'string' ? { name: named } : named) });

const resolve = (allowedSend: boolean, target: Named, controls: Named[], first = 0) => {
  const elements = controls.map((control, index) => WebElement.parse({ index, ...fieldsOf(control) }));
  const page = { elements, window: { first } as WebPageWindow };
  const found = resolveTeachTarget(TeachTarget.parse(fieldsOf(target)), page, { allowedSend, bound: ['Ana Costa'] });
  return typeof found === 'string' ? found : found.index;
};

test.each<[Named, Named[], number | string]>([
  ['Próxima página', ['Back', 'proxima pagina ›'], 1],
  [{ name: 'Edit', ordinal: 1 }, ['Edit', { name: 'Edit', role: 'link' }, 'Edit'], 2],
  [{ name: 'Edit', ordinal: 2 }, ['Edit', 'Edit'], 'ambiguous-target'],
  ['Edit', [{ name: 'Edit', disabled: true }], 'target-not-found'],
  ['Open the monthly report', ['Open the monthly sales report'], 0],
  ['Open the monthly report', ['Open the weekly report', 'Open the yearly report'], 'ambiguous-target'],
  ['Open', ['Open report'], 'target-not-found'],
  [{ name: 'Go', label: 'Next page' }, ['Back', 'Next page'], 1],
  ['Open [typed value] now', ['Open now', 'Open Bob Lee now'], 1],
  ['[typed value]', ['Home', 'Bob Lee', 'ANA COSTA'], 2],
  ['[typed value]', ['Home', 'Bob Lee'], 'ambiguous-target'],
  ['[typed value]', ['Sign out'], 'ambiguous-target'],
])('%j among %j is %s', (target, controls, found) => {
  expect(resolve(false, target, controls)).toBe(found);
});

test.each<[Named, Named[], number | string]>([
  ['Pause summer campaign now', ['Resume summer campaign now'], 'target-changed'],
  ['Pause campaign', ['Resume campaign'], 'target-not-found'],
  ['Vote 👍', ['Vote 👎'], 'target-changed'],
  [{ name: 'Send', inputType: 'submit' }, [{ name: 'Send', inputType: 'button' }], 'target-changed'],
  [{ name: 'Send', exactOrdinal: 1 }, [{ name: 'Send', disabled: true }, 'Send', 'Send'], 1],
  [{ name: 'Send', exactOrdinal: 0 }, [{ name: 'Send', disabled: true }, 'Send'], 'target-not-found'],
  ['Send to [typed value]', ['Send to Bob', 'Send to Ana Costa'], 1],
  ['Send to [typed value]', ['Send to -Ana Costa'], 'target-changed'],
  [{ exactOrdinal: 1, exactTwins: 2 }, ['', 'Help', ''], 2],
  [{ exactOrdinal: 1, exactTwins: 2 }, ['', '', ''], 'target-changed'],
])('the allowed send %j among %j is %s', (target, controls, found) => {
  expect(resolve(true, target, controls)).toBe(found);
});

test('no twin is taken from a list that begins in the middle of the page', () => {
  expect(resolve(true, { name: 'Send', exactOrdinal: 0, exactTwins: 100 }, ['Send', 'Send'], 40)).toBe(
    'ambiguous-target',
  );
  expect(resolve(true, { name: 'Send', exactOrdinal: 80, exactTwins: 100 }, ['Send'], 40)).toBe('ambiguous-target');
  expect(resolve(false, { name: 'Edit', ordinal: 1 }, ['Edit', 'Edit'], 40)).toBe('ambiguous-target');
  expect(resolve(true, { name: 'Send', exactOrdinal: 0, exactTwins: 1 }, ['Send'], 40)).toBe(0);
});
