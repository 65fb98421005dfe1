import { expect, test } from 'vitest';
import type { SentRequest } from '../../../runtime/sentRequests.ts';
import { echoKit } from '../page/echoKit.ts';
import { RawPageEvent } from './events.ts';
import { TeachLog } from './log.ts';
import { payingTerm, teachStrongTerm } from './terms.ts';

const SITE = 'https://www.shop.com.br';

const started = () => {
  const log = new TeachLog(SITE);
  log.navigation(0, `${SITE}/people?token=1`);
  const tell = (event: object, at = 10_000, path = '/people') =>
    log.page({ at, url: SITE + path, event: RawPageEvent.parse(event) });
  const type = (name: string, more: object = {}) => {
    log.personInput(0, 'key');
    tell({ t: 'type', target: { role: 'textbox', name }, chars: 5, ...more });
  };
  const post = (at: number, url: string, more: Partial<SentRequest> = {}) =>
    log.request({ at, url, method: 'POST', channel: 'http', answer: 'taken', ...more });
  return { log, tell, type, post, last: () => log.steps().at(-1)! };
};

test.each([
  ['Maria Silva', 'Resultados para maria - silva!', 'Resultados para [typed value]!'],
  ['Ação', '/x/a%C3%A7%C3%A3o', '/x/[typed value]'],
  ['rua das', 'Rua das Flores, rua 2', '[typed value] Flores, rua 2'],
  ['12345678', 'ends in 5678', 'ends in [typed value]'],
  ['ok', 'ok%20then', 'ok%20then'],
])('after %s was typed, %s is masked', (value, text, masked) => {
  expect(echoKit('key', echoKit('key').remember(value)).mask(text)).toBe(masked);
});

test('a typed value becomes one parameter, and stays out of later names and paths', () => {
  const { log, tell, type, last } = started();
  const echo = echoKit(log.echoState().key).remember('Maria');
  type('Cliente nº', { echo });
  type('Cliente nº', { echo });
  tell({ t: 'type', target: { role: 'textbox', name: 'Filled by the page' }, chars: 5 });
  tell({ t: 'click', target: { role: 'link', name: 'See Maria' } }, 11_000, '/people/m-s/17');
  expect(log.steps().map(({ kind }) => kind)).toEqual(['navigate', 'type', 'click']);
  expect(log.params().map(({ name }) => name)).toEqual(['cliente_n']);
  expect(last()).toMatchObject({ page: `${SITE}/people/*/*`, target: { name: 'See [typed value]' } });
});

test('a link that half a name has found stands for what is looked for, and one after another text does not', () => {
  for (const [field, name] of [
    ['Search', '[typed value]…'],
    ['City', 'Miller Ltd'],
  ] as const) {
    const { log, tell, type, last } = started();
    type(field, { echo: echoKit(log.echoState().key).remember('Mil') });
    tell({ t: 'click', target: { role: 'link', name: 'Miller Ltd' }, act: 'link' });
    expect(last().target!.name).toBe(name);
  }
});

test.each([{ edit: 'replaced' }, { edit: 'added', again: true }])(
  'what was refused for a wrong text, and sent once that was corrected (%j), is sent once',
  (correction) => {
    const { log, tell, type } = started();
    const add = (name: string) => tell({ t: 'click', target: { role: 'button', name } });
    type('Mail');
    add('One more name');
    type('Name');
    add('Invite');
    type('Mail', { ...correction, corrects: true });
    add('Invite');
    const steps = log.steps().map(({ target }) => target?.name);
    expect(steps).toEqual([undefined, 'Mail', 'One more name', 'Name', 'Invite']);
    expect(log.params().map(({ name }) => name)).toEqual(['mail', 'name']);
    type('Mail', { edit: 'replaced' });
    add('Invite'); // somebody else
    expect(log.steps()).toHaveLength(7);
    expect(log.params()).toHaveLength(3);
  },
);

const ORDERS = `${SITE}/orders`;
test.each<[string, Partial<SentRequest> | null, Partial<SentRequest>, number]>([
  ['sent nothing', null, {}, 1],
  ['was refused', { answer: 'refused' }, {}, 1],
  ['was answered with the form', { answer: 'taken' }, { answer: 'ledOn' }, 1],
  ['was taken', { answer: 'taken' }, {}, 2],
  ['was taken as a change', { method: 'PUT' }, {}, 2],
  ['sent nothing, as the second', null, { url: 'https://other.com.br' }, 2],
])('a press that %s is no step once its text was corrected and sent', (_, first, second, presses) => {
  const { log, tell, type, post } = started();
  const add = (at: number, sent: Partial<SentRequest> | null) => {
    tell({ t: 'click', target: { role: 'button', name: 'Add' } }, at);
    if (sent) post(at + 50, sent.url ?? ORDERS, sent);
  };
  type('Price');
  add(10_000, first);
  type('Price', { edit: 'replaced' });
  type('Note'); // only now
  add(20_000, second);
  expect(log.steps().filter(({ kind }) => kind === 'click')).toHaveLength(presses);
  expect(log.params().map(({ name }) => name)).toEqual(['price', ...(presses > 1 ? ['price_2'] : []), 'note']);
});

test('each page of a long form is sent, also where only the last one leads on', () => {
  const { log, tell, type, post } = started();
  for (const [at, name] of ['Name', 'City'].entries()) {
    type(name);
    tell({ t: 'click', target: { role: 'button', name: 'Next' } }, at * 10_000);
    post(at * 10_000 + 50, ORDERS, { answer: at === 0 ? 'taken' : 'ledOn' });
  }
  expect(log.steps()).toHaveLength(5);
});

test('a press knows what it has sent, but for what the page sends by itself', () => {
  const { log, tell, type, post, last } = started();
  const echo = echoKit(log.echoState().key).remember('Maria');
  const count = () => post(9000, `${SITE}/seen`);
  count();
  type('Name', { echo });
  log.request({ at: 9500, method: 'GET', url: `${SITE}/api/people/m-s`, channel: 'http' });
  log.personInput(10_000, 'pointer');
  tell({ t: 'click', target: { role: 'button', name: 'Save' } });
  post(10_020, `${SITE}/seen`);
  post(15_000, `${SITE}/people/m-s/notes/of-maria/17?token=1`);
  const request = { url: `${SITE}/people/*/notes/*/*`, afterMs: 5000, leadsOn: false };
  expect(last().request).toEqual(request);
  log.personInput(16_000, 'key');
  tell({ t: 'click', target: { role: 'button', name: 'Show more' } }, 16_000);
  log.personInput(17_000, 'key');
  post(19_000, `${SITE}/drafts`); // of what is typed by now
  expect(last().request).toBeUndefined();
});

test.each<[string, number, Partial<SentRequest>, number]>([
  ['noted as it was opened, and saved once that cannot be undone any more', 10_050, { method: 'PUT' }, 25_000],
  ['kept by the page itself as it was written', 15_000, { method: 'PATCH' }, 20_050],
])('a press has sent a record that was %s', (_, notedAt, noted, savedAt) => {
  const { log, tell, type, post, last } = started();
  log.personInput(10_000, 'pointer');
  tell({ t: 'click', target: { role: 'button', name: 'Weekly report' } });
  type('Note');
  post(notedAt, `${SITE}/reports/7`, noted);
  post(10_040, `${SITE}/presses`);
  log.personInput(20_000, 'pointer');
  tell({ t: 'click', target: { role: 'button', name: 'Save' } }, 20_000);
  post(savedAt, `${SITE}/reports/7`, { method: 'PUT' });
  expect(last().request).toMatchObject({ url: `${SITE}/reports/*`, afterMs: savedAt - 20_000 });
});

test('a sign of life that came after a press is none of its own', () => {
  const { log, tell, post } = started();
  const click = (name: string, at: number) => {
    log.personInput(at, 'pointer');
    tell({ t: 'click', target: { role: 'button', name } }, at);
  };
  click('Add line', 10_000);
  for (const at of [11_000, 17_000]) post(at, `${SITE}/alive`);
  click('Save', 20_000);
  post(20_100, `${SITE}/orders`);
  post(23_000, `${SITE}/alive`);
  expect(log.steps().map(({ request }) => request?.url)).toEqual([undefined, undefined, `${SITE}/orders`]);
});

test('what a page sends as the pointer goes down is of that press', () => {
  const { log, tell, post, last } = started();
  post(9990, `${SITE}/menu`);
  log.personInput(10_000, 'pointer');
  tell({ t: 'click', target: { role: 'button', name: 'Menu' } }, 10_100);
  expect(last().request?.url).toBe(`${SITE}/menu`);
});

test.each([['New customer'], []])('what a page sends at each press is not what one of them is for', (...before) => {
  const { log, tell, type, post, last } = started();
  const click = (name: string, at: number) => {
    log.personInput(at, 'pointer');
    tell({ t: 'click', target: { role: 'button', name } }, at);
    post(at + 10, `${SITE}/clicks`);
  };
  for (const name of before) click(name, 10_000);
  type('Name');
  post(19_800, `${SITE}/clicks`); // into the field
  click('Save', 20_000);
  post(20_300, `${SITE}/customers`);
  expect(last().request?.url).toBe(`${SITE}/customers`);
});

test('a text that only gets longer after Enter is one value, unless the page has saved the shorter one', () => {
  for (const [name, hasPosted, params] of [
    ['Item', false, ['item']],
    ['Item', true, ['item', 'item_2']],
    ['Find items', true, ['find_items']], // many a page looks things up by POST
  ] as const) {
    const { log, tell, type, post } = started();
    const echoOf = (value: string) => echoKit(log.echoState().key).remember(value);
    type(name, { echo: echoOf('Tea') });
    tell({ t: 'key', key: 'Enter', act: 'send' });
    if (hasPosted) post(10_100, `${SITE}/items`);
    type(name, { echo: echoOf('Tea bags'), edit: 'replaced', refines: true });
    expect(log.params().map((param) => param.name)).toEqual(params);
  }
});

test('what a field takes after its last value was sent is another parameter, unless it is the same text', () => {
  const { log, tell, type } = started();
  const echoOf = (value: string) => echoKit(log.echoState().key).remember(value);
  const click = (act: string) => tell({ t: 'click', target: { role: 'button', name: 'Add' }, act });
  const enter = (name: string, role: string, more = {}) => {
    type('Name', { echo: echoOf(name), ...more });
    tell({ t: 'select', target: { role: 'select', name: 'Role' }, echo: echoOf(role) });
  };
  enter('Ana', 'Owner');
  click('none');
  enter('Anna', 'Guest', { edit: 'replaced' });
  click('send');
  enter('Bob', 'Owner');
  click('send');
  enter('Anna', 'Guest', { again: true }); // the page leaves the last one there
  type('Name', { echo: echoOf('Anne'), again: true });
  const used = log.steps().flatMap(({ value }) => (value?.kind === 'param' ? value.param : []));
  expect(used).toEqual(['name', 'role', 'name', 'role', 'name_2', 'role_2', 'name', 'role', 'name']);
  expect(log.params().map(({ name }) => name)).toEqual(['name', 'role', 'name_2', 'role_2']);
});

test('a replay opens the page that was asked for, not the sign-in to which the site led', () => {
  const log = new TeachLog(SITE, `${SITE}/people?page=2`);
  log.navigation(0, 'https://accounts.example/login');
  expect(log.steps()).toMatchObject([{ kind: 'navigate', url: `${SITE}/people?page=2`, offSite: false }]);
});

test.each([
  ['/doku.php?id=a:news&do=edit#top', '/doku.php?id=a:news&do=edit#top'],
  ['/list?sid=4f1&PHPSESSID=4f2&page=2&_wpnonce=4f3&apiKey=4f4', '/list?page=2'],
  ['/list;jsessionid=4F5?next=ghp_abcdefghijklmnopqrst&s=lamp', '/list?s=lamp'],
  ['/app#/orders?status=open', '/app#/orders?status=open'],
  ['/app#access_token=4f6', '/app'],
  ['/app#/join?token=4f7&page=2', '/app#/join?page=2'],
  ['/in?code=4/0AdQt8q&ticket=ST-1856339-aA5Yuv&t=9f8b2c&next=1', '/in?next=1'],
  ['/in?authCode=493027', '/in'],
  ['/bugs?code=pt-BR&ticket=APP-42&t=4711', '/bugs?code=pt-BR&ticket=APP-42&t=4711'],
])('of the start page %s is kept %s', (start, kept) => {
  const log = new TeachLog(SITE, SITE + start);
  log.navigation(0, SITE);
  expect(log.steps()[0]!.url).toBe(SITE + kept);
});

test('a click that loads the same address anew navigates; a change within the page does not', () => {
  const { log, tell, last } = started();
  tell({ t: 'click', target: { role: 'button', name: 'Sign in' } });
  log.navigation(10_100, `${SITE}/people#top`);
  expect(last().navigates).toBe(false);
  log.navigation(10_200, `${SITE}/people`, true);
  expect(last().navigates).toBe(true);
});

test('what is written in a frame is one step, and loses no text that was typed before it', () => {
  const { log, tell } = started();
  log.personInput(0, 'key');
  for (let keys = 0; keys < 3; keys++) tell({ t: 'frame', how: 'text', place: 0, use: keys });
  tell({ t: 'type', target: { role: 'textbox', name: 'Subject' }, chars: 5 }); // from a busy page
  expect(log.steps().map(({ target }) => target?.name)).toEqual([undefined, undefined, 'Subject']);
});

test('what was written in a frame that is gone stays a step, whatever is typed into the page', () => {
  const { log, tell, type } = started();
  for (const use of [1, 2]) {
    tell({ t: 'frame', how: 'text', place: 0, use });
    if (use === 1) tell({ t: 'frameGone', use });
    else log.navigation(10_000, `${SITE}/next`, true);
    type('Note', { frame: use === 1 ? -1 : 0 });
  }
  expect(log.steps().flatMap(({ frame, target }) => frame?.name ?? target?.name ?? [])).toEqual([
    '',
    'Note',
    '',
    'Note',
  ]);
});

test('a frame that goes away at a press is a notice, unless the person has done anything in the page before', () => {
  for (const hasPressed of [false, true]) {
    const { log, tell } = started();
    if (hasPressed) log.personInput(0, 'pointer'); // into a field: no step
    tell({ t: 'frame', how: 'press', place: 0, use: 1 });
    tell({ t: 'frameName', use: 1, name: 'Address' });
    tell({ t: 'frameGone', use: 1 });
    expect(log.steps()[1]!.frame).toEqual({ name: 'Address', isGone: !hasPressed });
  }
});

test.each([
  ['Code', 'redacted', { captioned: true }, {}],
  ['E-mail', 'param', { captioned: true }, {}],
  ['Your word', 'redacted', {}, {}],
  ['Answer', 'redacted', { captioned: true }, { redacted: true }],
])('after a secret, fields without a name but beside %j are %s', (nearby, kind, more, first) => {
  const { log, type } = started();
  const fields = ['Code:', nearby, `${nearby} 2`].map((words, ordinal) => {
    return { role: 'textbox', name: '', nearby: words, ordinal };
  });
  type('', { target: fields[0], secretShape: true, ...first });
  for (const target of fields.slice(1)) type('', { target, ...more });
  expect(log.steps().map(({ value }) => value?.kind)).toEqual([undefined, 'redacted', kind, kind]);
});

test('three short values in a row are one secret', () => {
  const { log, type } = started();
  for (const name of ['a', 'b']) type(name, { chars: 1 });
  expect(log.params()).toHaveLength(2);
  type('c', { chars: 1 });
  expect(log.params()).toEqual([]);
});

test.each([
  ['link', 100, 'https://api.shop.com.br/x', 'http', true],
  ['link', -400, SITE, 'http', true],
  ['link', -600, SITE, 'http', false],
  ['link', 100, 'https://other.com.br', 'http', false],
  ['link', 100, SITE, 'ping', false],
  ['none', 4000, '', 'ws', true],
  ['none', 5100, SITE, 'http', false],
] as const)('a %s click, a write %i ms later to "%s" by %s: sends is %s', (act, after, url, channel, sends) => {
  const { log, tell, last, post } = started();
  if (after < 0) post(10_000 + after, url, { channel });
  tell({ t: 'click', target: { role: 'other' }, act });
  if (after > 0) post(10_000 + after, url, { channel });
  log.navigation(16_000, `${SITE}/next`);
  expect(last()).toMatchObject({ sends, navigates: true });
});

test("only the person's scrolls count, and they add up", () => {
  const { log, tell, last } = started();
  tell({ t: 'scroll', dy: 300 });
  log.personInput(9000, 'wheel');
  for (const dy of [300, -300]) tell({ t: 'scroll', dy });
  expect(last().kind).toBe('navigate');
  tell({ t: 'scroll', dy: 10_000 });
  expect(last().deltaY).toBe(4000);
});

test("Enter is as destructive as its form's default button; a click on another button is not", () => {
  const { tell, last } = started();
  const context = { submit: 'Excluir' };
  tell({ t: 'key', key: 'Enter', target: { role: 'textbox' }, context });
  expect(last().destructive).toBe('excluir');
  tell({ t: 'click', target: { role: 'button', name: 'Voltar' }, context });
  expect(last().destructive).toBeNull();
});

test('a box that is ticked, or an option, is as destructive as its name; a field is not', () => {
  const { tell, last } = started();
  const roles = ['checkbox', 'radio', 'button', 'textbox', 'select'];
  const terms = roles.map((role) => {
    tell({ t: 'click', target: { role, name: 'Delete customers' }, act: 'none' });
    return last().destructive;
  });
  expect(terms).toEqual(['delete', 'delete', 'delete', null, null]);
});

test.each([
  ['Confirmar', null],
  ['Confirmar boleto', 'boleto'],
  ['It cannot be undone', 'undone'],
  ['Save information', null],
  ['Delete information', 'delete'],
  ['Date format: dd/mm/yyyy. Drag and drop files here', null],
  ['Formatos aceitos: PDF', null],
  ['Confirme os dados', null],
  ['Confirmar R$ 5.000', 'r$ 5'],
  ['Remova o cliente', 'remova'],
])('%j reads as irreversible by the term %s', (text, term) => expect(teachStrongTerm(text)).toBe(term));

test.each([
  ['Contratar', [], 'contratar'],
  ['Cobrar R$ 50', [], 'cobrar'],
  ['Charge card', [], 'charge'],
  ['Top-up', [], 'top-up'],
  ['Enviar dinheiro', [], 'enviar dinheiro'],
  ['Charges', [], null],
  ['Hire date', [], null],
  ['Confirm booking', ['Total', 'EUR 50.00'], 'eur 50'],
  ['Confirm', ['Total: €5,000'], '€5'],
  ['Sim, continuar', ['Valor', '5.000,00 reais'], '5.000,00 reais'],
  ['Confirm and send', ['To Ana', '$5,000'], '$5'],
  ['Send', ['Re: your offer of $5,000'], null],
  ['OK', ['Publish it?'], null],
  ['Add to cart', ['Total: €50'], null],
  ['Save', ['Price: US$ 50'], null],
  ['Yes', ['Archive invoice 12 (€1,050)?'], null],
  ['Sim', ['Arquivar a fatura 12 (R$ 50)?'], null],
  ['Yes', ['Archive invoice 12 (€50)?', 'Fee: €2'], '€2'],
  ['Yes', ['Archive 9 photos for €5?'], '€5'],
  ['Yes', ['Archive invoice 12 and settle €50?'], '€50'],
  ['Yes', ['Archive invoice 12 & pay €50?'], '€50'],
  ['Yes', ['Archive 9 photos (€5)?'], '€5'],
])('%j below %j pays by the term %s', (pressed, question, term) => expect(payingTerm(pressed, question)).toBe(term));

test('the 201st step is refused, and that is told', () => {
  const { log, tell } = started();
  for (let count = 0; count < 200; count++) tell({ t: 'key', key: 'Escape' });
  expect([log.steps().length, log.truncated]).toEqual([200, true]);
});
