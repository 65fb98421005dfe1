import type { TaughtSkillFile } from '@halvek/shared/domain/teach/skill';
import { WebElement, WebPageElements, type WebPageWindow } from '@halvek/shared/domain/web/page';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { SentRequest } from '../../../runtime/sentRequests.ts';
import { WebSessionError } from '../../state/core/errors.ts';
import { answerLost } from '../../web/browser/refusals.ts';
import type { Pressed } from '../../web/page/contract.ts';
import type { WebListing } from '../../web/toolPort.ts';
import { click, skillFile, skillSummary, type StepFields, typing } from '../testSkills.ts';
import { teachTools } from '../tools.ts';
import { TeachExecutor } from './queue.ts';
import type { TeachRunResult } from './result.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** With the words of a dialog around it, and the button that Enter presses in its form. */
type Control = Partial<WebElement & Pressed>;
const FORM: Control[] = [
  { role: 'textbox', name: 'Search' },
  { name: 'Save' },
  { name: 'Delete' },
  { name: 'Confirm' },
  { role: 'checkbox', name: 'On', checked: true },
  { role: 'checkbox', name: 'Odd' },
  { role: 'checkbox', name: 'Delete all', checked: false },
];
/** So many controls have a number at a time. */
const LISTED = 8;
const ALLOWED = { confirmAllowed: true };
const ORDERS = 'https://crm.example/orders2'; // not all that a page sends goes there, though a number may vary
const ctx = { botId: 'ana', conversationId: 'c', runId: 'r', delegationId: null };

/** Every call takes `callMs`; `refusals` meet the first acts; what is `late` comes with the third look. */
const site = (
  controls = FORM,
  {
    refusals = [] as (string | Error)[],
    callMs = 100,
    truncated = false,
    late = [] as Control[],
    reloadsAt = 0,
    frameNames = [] as string[],
    framesAfterMs = 0,
    leavesAfter = Infinity, // so many acts
    refused = null as string | null, // in the first field
    sends = [] as (Partial<SentRequest> & { afterMs: number })[], // at a click
  } = {},
) => {
  const acts: string[] = [];
  const manners: object[] = [];
  const toElement = (control: Control, index: number) => WebElement.parse({ index, role: 'button', ...control });
  let elements = controls.map(toElement);
  let focusedIndex: number | null = null;
  const begun = Date.now();
  let looks = 0;
  let isLeft = false; // what was disabled until then is so no more
  let first = 0;
  const read = async (from = 0) => {
    if (++looks === 3) elements = [...controls, ...late].map(toElement);
    if (isLeft) elements = elements.map((one) => ({ ...one, disabled: false }));
    await new Promise((resolve) => setTimeout(resolve, callMs));
    const where = { accountId: '', paneId: '', finalUrl: 'https://crm.example/?q=Ana', title: '', readAt: 0 };
    const shown = elements.slice((first = from), from + LISTED);
    const page = { ...where, elements: shown, stateToken: 't', actionsAllowed: true };
    const places = elements.map(({ index }) => ({ same: index, around: '', records: [] }));
    const window = { first, last: first + shown.length - 1 } as WebPageWindow;
    return {
      ...WebPageElements.parse(page),
      window,
      takeNewText: () => 'Saved',
      scan: {
        document: Number(looks >= reloadsAt),
        elements,
        captions: [],
        fields: refused === null ? [] : [{ index: 0, text: refused, by: 'ada' }],
        fixed: [],
        lists: [],
        openLists: [],
        refused: refused === null ? [] : [{ index: 0, isMissing: !refused }],
        isInList: false,
        options: [],
        places,
        said: [],
        frameNames: Date.now() - begun >= framesAfterMs ? frameNames : [],
        focusedIndex,
        truncated,
        personSteps: 0,
      },
    } as unknown as WebListing;
  };
  let onRequest: ((request: SentRequest) => void) | undefined;
  const executor = new TeachExecutor({
    async hearRequests(_, listener) {
      onRequest = listener;
      return () => (onRequest = undefined);
    },
    alone: (_caller, _accountId, work) => work(),
    async elements(_, { from, url, anew }) {
      if (anew && url?.includes('#')) acts.push('load anew');
      if (acts.length >= leavesAfter) throw new WebSessionError('web/origin-mismatch', 'No.');
      return read(from);
    },
    async act(_, { action, index: number = -1, text, key, vet, stateToken: _token, ...how }) {
      const code = refusals.shift();
      if (code) throw typeof code === 'string' ? new WebSessionError(code, 'No.') : code;
      const index = number < 0 ? number : first + number;
      const {
        role = 'button',
        name = '',
        month = '',
        enter = null,
        question = [],
      } = controls[index < 0 ? focusedIndex! : index] ?? {};
      if (action !== 'scroll') vet?.({ role, name, month, enter, question, option: text ?? '' });
      if (index >= 0) focusedIndex = index;
      if (action === 'click')
        for (const { afterMs, ...request } of sends)
          setTimeout(() => onRequest?.({ at: 0, method: 'POST', url: ORDERS, channel: 'http', ...request }), afterMs);
      acts.push([action, elements[index]?.name, text, key].filter(Boolean).join(' '));
      manners.push(how);
      return read();
    },
    async leaveField() {
      acts.push('leave');
      isLeft = true;
      return read();
    },
  });
  const start = (file: TaughtSkillFile, params = {}, signal = new AbortController().signal) =>
    executor.run({ file, params, ctx, signal });
  const run = async (...args: Parameters<typeof start>) =>
    (await Promise.all([start(...args), vi.runAllTimersAsync()]))[0];
  return { acts, manners, start, run };
};

const toggle = (name: string, checked: boolean) => click('', { target: { role: 'checkbox', name, checked } });
const enter = (more: Partial<StepFields> = ALLOWED): StepFields => ({
  kind: 'press',
  target: { role: 'textbox', name: 'Search' },
  ...more,
});

test.each<[string, StepFields, Partial<TeachRunResult>, string[]]>([
  ['an allowed send', click('Save', ALLOWED), { status: 'done', atStep: null }, ['click Save']],
  ['a send that is not allowed', click('Save'), { status: 'handoff', reason: 'confirmation' }, []],
  ['an Enter that is not allowed', enter({}), { reason: 'confirmation' }, []],
  ['an allowed Enter', enter(), { status: 'done' }, ['click Search', 'press Enter']],
  [
    'an allowed Confirm',
    click('Confirm', { ...ALLOWED, destructive: 'confirm' }),
    { status: 'done' },
    ['click Confirm'],
  ],
  ['an allowed Delete', click('Delete', { ...ALLOWED, destructive: 'delete' }), { term: 'delete' }, []],
  [
    'a Save of an older recording, beside "Cancel"',
    click('Save', { ...ALLOWED, destructive: 'cancel' }),
    { status: 'done' },
    ['click Save'],
  ],
  [
    'one that asked to delete',
    click('', { ...ALLOWED, destructive: 'delete', target: { role: 'button', name: 'Save', around: '' } }),
    { term: 'delete' },
    [],
  ],
  ['one that was recorded as harmless', click('Delete', ALLOWED), { reason: 'destructive', term: 'delete' }, []],
  [
    'a link that reads as irreversible',
    click('Delete', { sends: false, destructive: 'delete' }),
    { term: 'delete' },
    [],
  ],
  ['a link that does so now', click('Delete it', { sends: false }), { reason: 'target-not-found' }, []],
  ['a switch whose name does', toggle('Delete all', true), { term: 'delete' }, []],
  ['a switch that is on already', toggle('On', true), { status: 'done' }, []],
  ['a switch to turn off', toggle('On', false), { status: 'done' }, ['click On']],
  ['a switch of unknown state', toggle('Odd', true), { reason: 'toggle-state' }, []],
  ['a missing control', click('Archive', ALLOWED), { reason: 'target-not-found' }, []],
  ['another site', click('Save', { ...ALLOWED, offSite: true }), { reason: 'off-site' }, []],
  ['a list', { kind: 'select' }, { reason: 'select' }, []],
])('%s', async (_, step, result, done) => {
  const { run, acts } = site();
  expect(await run(skillFile([step]))).toMatchObject(result);
  expect(acts).toEqual(done);
});

test.each<[string, StepFields, Control[], Partial<TeachRunResult>]>([
  [
    'a harmless form',
    enter({ ...ALLOWED, presses: 'Save' }),
    [{ enter: 'Save' }, { name: 'Delete' }],
    { status: 'done' },
  ],
  [
    'a form with another button',
    enter({ ...ALLOWED, presses: 'Save' }),
    [{ enter: 'Add' }],
    { reason: 'target-changed' },
  ],
  ['a form that deletes', enter(), [{ enter: 'Delete all' }], { term: 'delete' }],
  ['a field outside of forms, before a button that deletes', enter(), [{}, { name: 'Delete' }], { term: 'delete' }],
  ['a new dialog', enter(), [{}, { name: 'OK', inDialog: true }], { reason: 'confirmation' }],
])('an allowed Enter looks at what it presses now: %s', async (_, step, [field, ...others], result) => {
  const { run, acts } = site([{ role: 'textbox', name: 'Search', ...field }, ...others]);
  expect(await run(skillFile([step]))).toMatchObject(result);
  expect(acts.includes('press Enter')).toBe(result.status === 'done');
});

test.each<[string[], string | null]>([
  [['Archive this file?'], null],
  [['Please confirm.'], null],
  [['Archive this file?', 'It is deleted for good.'], 'delete'],
])('an allowed button in a dialog that says %j', async (question, term) => {
  const { run } = site([{ name: 'OK', inDialog: true, question }]);
  expect(await run(skillFile([click('OK', { ...ALLOWED, confirm: true })]))).toMatchObject({ term });
});

test.each([
  ['Export customers', null],
  ['Delete customers', 'delete'],
])('the option %j is chosen, unless it reads as irreversible', async (what, term) => {
  const { run, acts } = site([{ role: 'select', name: 'Action' }]);
  const step = { ...typing('Action', 'what'), kind: 'select', target: { role: 'select', name: 'Action' } } as const;
  expect(await run(skillFile([step]), { what })).toMatchObject({ term });
  expect(acts).toEqual(term ? [] : [`type Action ${what}`]);
});

test('a control far down is listed before it is pressed', async () => {
  const lines = Array.from({ length: 3 * LISTED }, (_, at) => ({ role: 'textbox', name: `Line ${at}` }) as const);
  const { run, acts } = site([...lines, { name: 'Save' }]);
  await run(skillFile([typing('Line 20', 'who'), typing('Line 2', 'who'), click('Save', ALLOWED)]), { who: 'Ana' });
  expect(acts).toEqual(['type Line 20 Ana', 'type Line 2 Ana', 'click Save']);
});

test.each([
  [undefined, { replace: true, onlyIfEmpty: true }],
  ['filled', { replace: true, onlyIfEmpty: true }],
  ['replaced', { replace: true }],
  ['added', { replace: false, joint: '\n' }],
  ['changed', null],
] as const)('typing that has %s the text of a field', async (edit, manner) => {
  const { run, manners } = site();
  const step = { ...typing('Search', 'who'), ...(edit && { edit }), ...(edit === 'added' && { joint: '\n' }) };
  const { reason } = await run(skillFile([step]), { who: 'Ana' });
  expect(reason).toBe(manner ? null : 'held-text');
  expect(manners).toMatchObject(manner ? [manner] : []);
});

test('a cookie notice that was closed while teaching is passed over, unless it shows again or there is no other task', async () => {
  const close: StepFields = { kind: 'select', frame: { name: 'Cookies 🍪', isGone: true } };
  const open: StepFields = { kind: 'navigate', url: 'https://crm.example/' };
  const task = skillFile([open, close, click('Save', ALLOWED)]);
  expect(await site().run(task)).toMatchObject({ status: 'done', passedOver: [2] });
  const handedBack = { reason: 'select', atStep: 2, passedOver: [] };
  expect(await site(FORM, { frameNames: ['Cookies 🍪\uFE0F'] }).run(task)).toMatchObject(handedBack);
  expect(await site().run(skillFile([open, close]))).toMatchObject(handedBack);
});

test('a frame that comes late stops the run before the next act, or is told of at its end', async () => {
  const open: StepFields = { kind: 'navigate', url: 'https://crm.example/', at: 1000 };
  const close: StepFields = { kind: 'select', frame: { name: 'Branch', isGone: true }, at: 4000 };
  const task = skillFile([open, close, typing('Search', 'who'), click('Save', ALLOWED)]);
  const runWith = async (framesAfterMs: number, leavesAfter?: number) => {
    const { run, acts } = site(FORM, { frameNames: ['Branch'], framesAfterMs, leavesAfter });
    const { status, atStep, stepsDone, remaining } = await run(task, { who: 'Ana' });
    return [status, atStep, stepsDone, remaining.length, acts.length];
  };
  expect(await runWith(3000)).toEqual(['handoff', 2, 1, 3, 0]); // as late as while teaching
  expect(await runWith(3250)).toEqual(['handoff', 2, 3, 1, 1]);
  expect(await runWith(4000)).toEqual(['handoff', 2, 4, 0, 2]);
  expect(await runWith(9000)).toEqual(['done', null, 4, 0, 2]);
  expect(await runWith(9000, 2)).toEqual(['done', null, 4, 0, 2]);
});

test('values: passed, from the example, skipped, or without a parameter', async () => {
  const { run, acts } = site();
  const steps = ['who', 'usual', 'constructor', 'twenty_first'].map((param) => typing('Search', param));
  const params = [
    { name: 'who' },
    { name: 'usual', required: false, example: 'Hi' },
    { name: 'constructor', required: false },
  ];
  const file = skillFile(steps, { params });
  await expect(run(file, { whom: 'Ana' })).rejects.toThrow('unknown parameter(s): whom — this skill takes: who, usual');
  await expect(run(file)).rejects.toThrow('missing required parameter(s): who');
  expect(await run(file, { who: 'Ana' })).toMatchObject({ reason: 'refused', atStep: 4 });
  expect(acts).toEqual(['type Search Ana', 'type Search Hi']);
});

test.each<[string[], Partial<TeachRunResult>]>([
  [['web/stale-page'], { status: 'done' }],
  [['web/stale-page', 'web/stale-page'], { status: 'handoff', reason: 'refused', code: 'web/stale-page' }],
  [Array(3).fill('web/busy'), { status: 'done' }],
  [Array(4).fill('web/busy'), { status: 'handoff', code: 'web/busy' }],
  [['web/actions-not-allowed'], { status: 'failed', reason: 'refused', code: 'web/actions-not-allowed' }],
])('the refusals %j', async (refusals, result) => {
  expect(await site(FORM, { refusals }).run(skillFile([enter()]))).toMatchObject(result);
});

const SEEN = { afterMs: 50, answer: 'taken', url: 'https://crm.example/seen' } as const;
test.each<[number, string | null, ...(Partial<SentRequest> & { afterMs: number })[]]>([
  [0, null, { afterMs: 50, answer: 'taken' }],
  [0, null, { afterMs: 7000, answer: 'taken' }], // as late as while teaching
  [2, null, { afterMs: 12_000, answer: 'taken' }],
  [2, null, { afterMs: 50, answer: 'refused' }],
  [0, null, { afterMs: 50, answer: 'refused' }, { afterMs: 900, answer: 'taken' }],
  [1, null, { afterMs: 50 }],
  [0, null, { afterMs: 50, answer: 'taken', method: 'PUT', url: `${ORDERS}/INV-17` }], // it has a number by now
  [1, '', SEEN], // the page has emptied what it has saved
  [2, '5.5', SEEN],
])('%i steps are left where the browser refuses %j, and a press that has sent an order sends %j', async (...row) => {
  const [left, refused, ...sends] = row;
  const { run } = site(FORM, { sends, refused });
  const order = click('Save', { ...ALLOWED, request: { url: ORDERS, afterMs: 5000 } });
  const result = await run(skillFile([typing('Search', 'price'), order, click('Save', ALLOWED)]), { price: '5.5' });
  expect(result).toMatchObject({ stepsDone: left > 0 ? 1 : 3, remaining: { length: left } });
});

test.each([
  [2, { request: { url: ORDERS, afterMs: 0 } }], // such as a search that the page remembers
  [1, {}], // such as "OK" below an error
])(
  'a press that sends nothing ends a run at step %i where the next control comes with it, and has %j',
  async (atStep, more) => {
    const request = { url: `${ORDERS}/search`, afterMs: 0 };
    const { run } = site(FORM, { late: [{ name: 'Ship' }] });
    const steps = [click('Save', { ...ALLOWED, request }), click('Ship', { ...ALLOWED, ...more })];
    expect(await run(skillFile(steps))).toMatchObject({ status: 'handoff', atStep });
  },
);

test('a run begins with a fresh page, unless that may keep what the last one has not sent', async () => {
  const { run, acts } = site(FORM, { refusals: ['', '', 'web/not-empty'] });
  const open: StepFields = { kind: 'navigate', url: 'https://crm.example/#/order' };
  const line = skillFile([open, typing('Search', 'what')]);
  for (const what of ['Ink', 'Pens', 'Glue']) await run(line, { what });
  await run(skillFile([open, click('Save', { ...ALLOWED, request: { url: ORDERS, afterMs: 0 } })]));
  await run(line, { what: 'Tape' });
  expect(acts.filter((act) => act !== 'leave')).toEqual([
    'load anew',
    'type Search Ink',
    'type Search Pens',
    'load anew', // it stood there still
    'type Search Glue',
    'click Save',
    'load anew',
    'type Search Tape',
  ]);
});

test('the last field is left, unless its text was sent', async () => {
  const lastOf = async (...steps: StepFields[]) => {
    const { acts, run } = site();
    await run(skillFile(steps), { who: 'Ana' });
    return acts.at(-1);
  };
  expect(await lastOf(typing('Search', 'who'))).toBe('leave');
  expect(await lastOf(typing('Search', 'who'), enter())).toBe('press Enter');
});

test('a button that is disabled until the last field has been left is pressed then', async () => {
  const { acts, run } = site([FORM[0]!, { name: 'Save', disabled: true }]);
  expect(await run(skillFile([typing('Search', 'who'), click('Save', ALLOWED)]), { who: 'Ana' })).toMatchObject({
    status: 'done',
  });
  expect(acts).toEqual(['type Search Ana', 'leave', 'click Save']);
});

test('a list in which a number has found something is not left before that is clicked', async () => {
  const { acts, run } = site([FORM[0]!, { role: 'other', name: '1007 Green Garden' }]);
  const found = click('', { ...ALLOWED, target: { role: 'other', name: '[typed value] Fox Bakery' } });
  await run(skillFile([typing('Search', 'who'), found]), { who: '1007' });
  expect(acts).toEqual(['type Search 1007', 'click 1007 Green Garden']);
});

test('Enter goes to its box, also when nothing was typed there', async () => {
  const { run, acts } = site();
  const file = skillFile([typing('Search', 'who'), enter()], { params: [{ name: 'who', required: false }] });
  await run(file);
  await run(file, { who: 'Ana' });
  expect(acts).toEqual(['click Search', 'press Enter', 'type Search Ana', 'press Enter']);
});

test('what was typed into a page that was loaded anew is typed again, not sent without it', async () => {
  const form = skillFile([{ kind: 'scroll' }, typing('Search', 'who'), toggle('On', false), click('Save', ALLOWED)]);
  const { run, acts } = site(FORM, { refusals: ['', '', '', 'web/stale-page'], reloadsAt: 5 });
  expect(await run(form, { who: 'Ana' })).toMatchObject({ reason: 'refused', atStep: 4, remaining: { length: 3 } });
  expect(acts).toEqual(['scroll', 'type Search Ana', 'click On']);
});

test('what bears a value of the run may come late, and none that is typed later', async () => {
  const { run, acts } = site(FORM, { late: [{ name: 'Ana' }] });
  const open = click('[typed value]', { sends: false });
  const file = skillFile([typing('Search', 'who'), open, typing('Search', 'next')]);
  expect((await run(file, { who: 'Ana', next: 'Bob' })).status).toBe('done');
  expect(acts.slice(0, 2)).toEqual(['type Search Ana', 'click Ana']);
  expect(await run(file, { who: 'Bob', next: 'Ana' })).toMatchObject({ reason: 'target-not-found', atStep: 2 });
});

test('a field of numbers takes the point for decimals, also where a whole number was taught', async () => {
  const target = { role: 'textbox', name: 'Price', inputType: 'number' } as const;
  const { run, acts } = site([{ role: 'textbox', name: 'Price', inputType: 'number' }]);
  const file = skillFile([{ ...typing('Price', 'price'), target }]);
  expect(await run(file, { price: '1.500' })).toMatchObject({ reason: 'refused' });
  await run(file, { price: '84,5' });
  expect(acts[0]).toBe('type Price 84.5');
});

test('where no record bears what was typed, the bot hears so', async () => {
  const target = { role: 'button', name: 'Save', bears: { place: 'td0', how: 'whole' } } as const;
  const file = skillFile([typing('Search', 'who'), click('Save', { ...ALLOWED, target })]);
  const { message } = await site().run(file, { who: '108' });
  expect(message).toBe('No record there has "108" where the taught one had its own.');
});

test.each([
  [{ city: 'Bonn' }, ['click Bonn Energy € 35']],
  [{ who: 'Fox', city: 'Bonn' }, []],
])(
  'after a search for %j, a result that only names the last of them is clicked where it is the only one',
  async (params, clicks) => {
    const { run, acts } = site([
      { role: 'textbox', name: 'Name' },
      { role: 'textbox', name: 'City' },
      { role: 'link', name: 'Bonn Energy € 35' },
    ]);
    const open = click('', { sends: false, target: { role: 'link', name: '[typed value] € 20' } });
    const optional = ['who', 'city'].map((name) => ({ name, required: false }));
    await run(skillFile([typing('Name', 'who'), typing('City', 'city'), open], { params: optional }), params);
    expect(acts.filter((act) => act.startsWith('click'))).toEqual(clicks);
  },
);

test('what was picked for a value stands for it in later names', async () => {
  const edits = [{ name: 'Edit Miller Inc' }, { name: 'Edit Miller Ltd' }];
  const { run, acts } = site([FORM[0]!, ...edits], { late: [{ name: 'Miller Ltd' }] });
  const pick = click('[typed value]…', { picks: true, sends: false });
  const file = skillFile([typing('Search', 'who'), pick, click('Edit [typed value]', { sends: false })]);
  expect((await run(file, { who: 'Mil' })).status).toBe('done');
  expect(acts).toEqual(['type Search Mil', 'click Miller Ltd', 'click Edit Miller Ltd']);
});

test('a long page is searched by three scrolls', async () => {
  const { run, acts } = site(FORM, { truncated: true });
  await run(skillFile([click('Archive')]));
  expect(acts).toEqual(['scroll', 'scroll', 'scroll']);
});

test('a run ends after five minutes, in the middle of a call', async () => {
  const save = click('Save', ALLOWED);
  const result = await site(FORM, { callMs: 120_000 }).run(skillFile([save, save, save]));
  expect(result).toMatchObject({ reason: 'timeout', atStep: 2, remaining: { length: 2 } });
});

describe('several runs', () => {
  const twice = (accountId = 'crm') =>
    skillFile([typing('Search', 'who'), typing('Search', 'who')], { accountId, params: [{ name: 'who' }] });

  test('take turns on one account; one that is stopped ends at once and keeps the order', async () => {
    const { start, acts } = site();
    const stop = new AbortController();
    const runs = [
      start(twice(), { who: 'A' }),
      start(twice(), { who: 'B' }, stop.signal),
      start(twice(), { who: 'C' }),
    ];
    stop.abort();
    expect(await runs[1]).toMatchObject({ reason: 'aborted', stepsDone: 0, atStep: 1, remaining: { length: 2 } });
    await vi.runAllTimersAsync();
    expect(acts.filter((act) => act !== 'leave').map((act) => act.at(-1))).toEqual(['A', 'A', 'C', 'C']);
  });

  test.each([
    [1000, 'done'],
    [30_000, 'bots/teach-busy'],
  ])('a fourth waits a minute for a slot (calls of %i ms)', async (callMs, ending) => {
    const { start } = site(FORM, { callMs });
    const endings = ['a', 'b', 'c', 'd'].map((who) =>
      start(twice(who), { who }).then(
        ({ status }) => status,
        ({ code }) => code,
      ),
    );
    await vi.runAllTimersAsync();
    expect(await Promise.all(endings)).toEqual(['done', 'done', 'done', ending]);
  });
});

describe("a bot's tools", () => {
  const signingIn = skillFile([
    typing('E-mail', 'email'),
    typing('Password'),
    { kind: 'select' }, // in a frame, that they are no robot
    { kind: 'press' },
    click('Save', ALLOWED),
  ]);
  const toolsOn = ({ run }: Pick<ReturnType<typeof site>, 'run'>, skill = signingIn) => {
    const tools = teachTools({
      liveTurn: (id) => (id === 'ana' ? { ...ctx, chain: [], depth: 0, signal: new AbortController().signal } : null),
      service: async () => ({
        skillsForBot: async () => [skillSummary('note', { name: '</taught_skill>', params: skill.params })],
        runForBot: async (_, __, { params, signal }) => ({ skill, result: await run(skill, params, signal) }),
      }),
    });
    return async (name: string, args = {}, botId = 'ana', signal?: AbortSignal): Promise<any> => {
      const tool = tools.find((one) => one.name === name)!;
      const context = { caller: 'bot', botId, missionId: null, paneId: null, server: null, signal } as const;
      return tool.handler(tool.input.parse({ skillId: 'note', params: { email: 'a@b.c' }, ...args }), context);
    };
  };
  const call = (name: string, page: ReturnType<typeof site>, ...more: [args?: object, botId?: string]) =>
    toolsOn(page)(name, ...more);

  test('list the skills inside a block that they cannot end', async () => {
    const { skills, text } = await call('bot_skill_list', site());
    expect(skills).toMatchObject([{ skillId: 'note', params: [{ name: 'email', required: true, hasDefault: false }] }]);
    expect(text.match(/<\/taught_skill/g)).toHaveLength(1);
  });

  test('pass over the sign-in of an account that is signed in', async () => {
    const signedIn = site();
    const reply = await call('bot_skill_run', signedIn);
    expect(reply).toMatchObject({ ok: true, status: 'done', stepsDone: 5, finalUrl: 'https://crm.example/' });
    expect(reply.text).toContain('the page has said since it was opened:\nSaved\n');
    expect(signedIn.acts).toEqual(['click Save']);
  });

  test('type nothing into a sign-in form, and number what is left after it', async () => {
    const signedOut = site(['E-mail', 'Password'].map((name) => ({ role: 'textbox', name })));
    const reply = await call('bot_skill_run', signedOut);
    expect(reply).toMatchObject({ ok: true, status: 'handoff', reason: 'redacted', atStep: 1 });
    expect(reply.text).toContain('remaining steps:\n5. Click the button «Save»\nsuccess check');
    expect(signedOut.acts).toEqual([]);
  });

  test("take a customer's number for no sign-in, and leave it to the user", async () => {
    const asked = [typing('Name', 'name'), typing('CPF'), click('Save', ALLOWED)];
    const record = site(['Name', 'CPF'].map((name) => ({ role: 'textbox', name })));
    const reply = await toolsOn(record, skillFile(asked))('bot_skill_run', { params: { name: 'Ana' } });
    expect(reply).toMatchObject({ status: 'handoff', reason: 'redacted', atStep: 2 });
    expect(reply.next).toContain('let THEM type it');
    expect(reply.text).toContain('3. Click the button «Save»');
    expect(record.acts).toHaveLength(1);
  });

  test.each([
    [
      'web/grant-required',
      'Ask the user with web_login_request (account "crm") and wait with web_login_wait. Then continue from step 5',
    ],
    [
      'web/actions-not-allowed',
      'turn on "Let bots act here" for it in Web accounts, and say what you would do there. Then',
    ],
    ['web/turn-limit', 'You cannot go on by hand either: tell the user.'],
    ['web/unsaved-text', 'Continue from step 5 yourself'],
  ])('say what to do after %s', async (code, advice) => {
    expect((await call('bot_skill_run', site(FORM, { refusals: [code] }))).next).toContain(advice);
  });

  test('never say to press again what was pressed', async () => {
    const { next } = await call('bot_skill_run', site(FORM, { refusals: [answerLost('click')] }));
    expect(next).toContain('Do NOT repeat it');
    expect(next).not.toContain('Continue from step 5');
  });

  test('do nothing again for a CLI that has not waited for the answer', async () => {
    const page = site();
    const steps = [click('Save', ALLOWED), click('Confirm', ALLOWED)];
    const run = toolsOn({ run: page.start }, skillFile(steps, { params: [{ name: 'email' }] }));
    const gaveUp = new AbortController();
    const first = run('bot_skill_run', {}, 'ana', gaveUp.signal);
    await vi.advanceTimersByTimeAsync(150); // it has pressed "Save", and reads the page
    gaveUp.abort();
    const second = run('bot_skill_run');
    await vi.runAllTimersAsync();
    expect(await first).toMatchObject({ reason: 'aborted' });
    expect(await second).toMatchObject({
      reason: 'aborted',
      next: expect.stringMatching(/^NOTHING was done.*may have been done/),
    });
    expect(page.acts).toEqual(['click Save']);

    const third = run('bot_skill_run');
    await vi.runAllTimersAsync();
    expect(await third).toMatchObject({ status: 'done' });
  });

  test('tell a failure as one', async () => {
    const replies = [
      await call('bot_skill_run', site(FORM, { refusals: ['web/turn-limit'] })),
      await call('bot_skill_run', site(), { params: {} }),
      await call('bot_skill_run', site(), {}, 'idle'),
    ];
    const codes = ['web/turn-limit', 'bots/teach-invalid', 'bots/unavailable'];
    expect(replies).toMatchObject(codes.map((code) => ({ ok: false, code })));
  });
});
