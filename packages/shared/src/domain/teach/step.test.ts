import { expect, test } from 'vitest';
import { isTeachGenericConfirmTerm, isTeachSendStep } from './step.ts';

const on = (role: 'link' | 'button' | 'textbox' | 'checkbox' | 'radio' | 'select' | 'other') => ({ target: { role } });

test.each([
  [{ kind: 'submit', sends: false }, true],
  [{ kind: 'type', confirm: true, sends: true }, false],
  [{ kind: 'press', key: 'Tab', confirm: true, sends: true }, false],
  [{ kind: 'press', key: null }, true],
  [{ kind: 'press', key: 'Enter' }, true],
  [{ kind: 'press', sends: false }, false],
  [{ kind: 'click', ...on('checkbox'), confirm: true, sends: false }, true],
  [{ kind: 'click', ...on('button'), sends: false }, false],
  [{ kind: 'click', ...on('checkbox'), sends: true }, true],
  [{ kind: 'click', ...on('link'), sends: null, navigates: false }, true],
  [{ kind: 'click', ...on('link'), sends: null, navigates: true }, false],
  [{ kind: 'click', target: null, sends: null }, true],
  [{ kind: 'click', ...on('button') }, true],
  [{ kind: 'click', ...on('other') }, true],
  [{ kind: 'click', ...on('checkbox') }, false],
  [{ kind: 'click', ...on('radio') }, false],
  [{ kind: 'click', ...on('select') }, false],
  [{ kind: 'click', ...on('textbox') }, false],
] as const)('%j sends something: %s', (step, sends) => expect(isTeachSendStep(step)).toBe(sends));

test.each([
  ['Confirm', true],
  ['CONFIRMAR', true],
  [' confirm', false],
  ['confirm payment', false],
  ['', false],
  [null, false],
])('%j only confirms: %s', (term, generic) => expect(isTeachGenericConfirmTerm(term)).toBe(generic));
