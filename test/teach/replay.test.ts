/** A taught skill, repeated on a real page by the very port that a bot acts through. */
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { TeachExecutor } from '../../src/main/teach/replay/queue.ts';
import { click, skillFile, type StepFields, typing } from '../../src/main/teach/testSkills.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from '../web/startBrowser.ts';
import { webOver } from '../web/webOver.ts';

describe.skipIf(lacks('certificates'))('repeating in a real browser', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  test('each run begins with a fresh page, also where its address leads to a place in the last one', async () => {
    const url = `${browser.site.origin}/app#/new`;
    browser.site.pages['/app'] = '<input aria-label="Day">';
    const file = skillFile([{ kind: 'navigate', url }, typing('Day', 'day')], {
      accountId: it.accountId,
      params: [{ name: 'day' }],
    });
    for (const day of ['Sunday', 'Monday']) {
      const run = { file, params: { day }, ctx: { botId: 'ada', ...it.turn }, signal: new AbortController().signal };
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ status: 'done' });
      expect(await it.inPage('[document.querySelector("input").value, location.hash]')).toEqual([day, '#/new']);
      await it.inPage('location.hash = "#/list"');
    }
    const back = await it.inPage('navigation.entries().map(({ url }) => new URL(url).hash)');
    expect(back).toEqual(['#/new', '#/list', '#/new', '#/list']); // no blank page
  });

  test('a text that a field holds is added to or replaced as it was taught, and never erased unseen', async () => {
    const list = '  * Monday\n  * Tuesday\n';
    const fields: [held: string, how: Partial<StepFields>, left: string][] = [
      [list, { edit: 'added', joint: '\n  * ' }, `${list}  * Sunday`],
      ['', { edit: 'added', joint: '\n  * ' }, '  * Sunday'],
      ['Monday', { edit: 'added', joint: ', ' }, 'Monday, Sunday'],
      ['', { edit: 'added', joint: ', ' }, 'Sunday'],
      [list, { edit: 'replaced' }, 'Sunday'],
      ['', { edit: 'filled' }, 'Sunday'],
      [list, { edit: 'filled' }, list],
    ];
    const url = `${browser.site.origin}/edit`;
    browser.site.pages['/edit'] = fields
      .map(([held], at) => `<textarea aria-label="Field ${at}">\n${held}</textarea>`)
      .join('');
    const steps = fields.map(([, how], at) => ({ ...typing(`Field ${at}`, 'day'), ...how }));
    const file = skillFile([{ kind: 'navigate', url }, ...steps], {
      accountId: it.accountId,
      params: [{ name: 'day' }],
    });
    const ctx = { botId: 'ada', ...it.turn };
    const run = { file, params: { day: 'Sunday' }, ctx, signal: new AbortController().signal };
    const result = await new TeachExecutor(it.web.tools).run(run);
    expect(result).toMatchObject({ status: 'handoff', reason: 'held-text', atStep: 8 });
    expect(await it.inPage('[...document.querySelectorAll("textarea")].map((field) => field.value)')).toEqual(
      fields.map(([, , left]) => left),
    );
  });

  test('a text that the page takes out of its field ends as it was taught, and has to be taken', async () => {
    const url = `${browser.site.origin}/mail`;
    browser.site.pages['/mail'] = ['To', 'Copy']
      .map(
        (name) => `<input aria-label="${name}" onkeydown="if (event.key === ',' && name) {
        event.preventDefault(); document.title += value; value = ''; }" name="${name === 'To' ? 'to' : ''}">`,
      )
      .join('');
    const steps = ['To', 'Copy'].map((name) => ({ ...typing(name, 'who'), takenAt: ',' }));
    const file = skillFile([{ kind: 'navigate', url }, ...steps], {
      accountId: it.accountId,
      params: [{ name: 'who' }],
    });
    const ctx = { botId: 'ada', ...it.turn };
    const run = { file, params: { who: 'rita' }, ctx, signal: new AbortController().signal };
    expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ reason: 'refused', atStep: 3 });
    expect(await it.inPage('document.title')).toBe('rita');
  });

  test('a cell that closes once its text is whole stays open for the Enter that follows', async () => {
    const url = `${browser.site.origin}/cell`;
    browser.site.pages['/cell'] =
      `<input aria-label="Price" value="20" onchange="this.replaceWith(value)" onkeydown="if (event.key === 'Enter') document.title = value">`;
    const target = { role: 'textbox', name: 'Price' } as const;
    const enter: StepFields = { kind: 'press', key: 'Enter', target, confirmAllowed: true };
    const file = skillFile([{ kind: 'navigate', url }, { ...typing('Price', 'price'), edit: 'replaced' }, enter], {
      accountId: it.accountId,
      params: [{ name: 'price' }],
    });
    const ctx = { botId: 'ada', ...it.turn };
    const run = { file, params: { price: '84' }, ctx, signal: new AbortController().signal };
    expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ status: 'done' });
    expect(await it.inPage('document.title')).toBe('84');
  });

  test('an amount that the page has taken for another one is not sent', async () => {
    const url = `${browser.site.origin}/price`;
    browser.site.pages['/price'] =
      `<input aria-label="Price" oninput="value = value.replace('.', ',').slice(0, 4)"><button onclick="document.title = 'sent'">Save</button>`;
    const file = skillFile(
      [{ kind: 'navigate', url }, typing('Price', 'price'), click('Save', { confirmAllowed: true })],
      {
        accountId: it.accountId,
        params: [{ name: 'price' }],
      },
    );
    for (const [price, result, title] of [
      ['1.234,5', { reason: 'refused', atStep: 3 }, ''],
      ['1.25', { status: 'done' }, 'sent'],
    ] as const) {
      const run = { file, params: { price }, ctx: { botId: 'ada', ...it.turn }, signal: new AbortController().signal };
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject(result);
      expect(await it.inPage('document.title')).toBe(title);
    }
  });

  test('a text that the page drops as its field is left, at the end of the task, is not told as typed', async () => {
    const url = `${browser.site.origin}/city`;
    const file = skillFile([{ kind: 'navigate', url }, typing('City', 'city')], {
      accountId: it.accountId,
      params: [{ name: 'city' }],
    });
    for (const [onLeft, result] of [
      ['document.title = value', { status: 'done' }],
      ['value = ``', { reason: 'refused', atStep: 2 }],
      ['nextSibling.append(`Remove ` + value); value = ``', { status: 'done' }], // it has become a label
    ] as const) {
      browser.site.pages['/city'] = `<input aria-label="City" onblur="${onLeft}"><button></button>`;
      const ctx = { botId: 'ada', ...it.turn };
      const run = { file, params: { city: 'Gen' }, ctx, signal: new AbortController().signal };
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject(result);
    }
  });

  test('a line of a form is filled in by its place where lines are blank, and none where they are records', async () => {
    const url = `${browser.site.origin}/count`;
    const input = (name: string, value = '') => `<input name="${name}" value="${value}">`;
    const list = (chosen: string) =>
      `<select aria-label="Item">${['Pears', 'Apples'].map((one) => `<option ${one === chosen && 'selected'}>${one}`).join('')}</select>`;
    const show = (besides: readonly string[], heads = '<tr><th>Item<th>Count') => {
      const lines = besides.map((beside) => `<tr><td>${beside}<td><input name="count" aria-label="Count">`);
      browser.site.pages['/count'] = `<table>${heads}${lines.join('')}</table>`;
    };
    const run = async (...steps: StepFields[]) => {
      const file = skillFile([{ kind: 'navigate', url }, ...steps], {
        accountId: it.accountId,
        params: [{ name: 'count' }],
      });
      const ctx = { botId: 'ada', ...it.turn };
      const signal = new AbortController().signal;
      await new TeachExecutor(it.web.tools).run({ file, params: { count: '7' }, ctx, signal });
      return it.inPage('[...document.getElementsByName("count")].map(({ value }) => value)');
    };
    const chosen = () => it.inPage('[...document.querySelectorAll("select")].map(({ value }) => value)');
    // As skills hold them that were taught where the lines were blank, or before their fields counted.
    show([list('Pears'), list('Pears')]);
    const caller = { botId: 'ada', ...it.turn };
    const { scan } = await it.web.tools.elements(caller, { accountId: it.accountId, url, places: true });
    const marksOf = (role: string) =>
      scan.elements.filter((one) => one.role === role).map(({ index }) => scan.places[index]!.around);
    const [counts, [firstList]] = [marksOf('textbox'), marksOf('select')];
    const count = (at: number, around = counts[at]!): StepFields => ({
      ...typing('Count', 'count'),
      edit: 'filled',
      target: { role: 'textbox', name: 'Count', around, exactOrdinal: at, exactTwins: 2 },
    });
    const choose: StepFields = {
      kind: 'select',
      target: { role: 'select', name: 'Item', around: firstList!, exactOrdinal: 0, exactTwins: 2 },
      value: { kind: 'literal', text: 'Apples' },
    };
    expect(await run(choose, count(0))).toEqual(['7', '']);
    const chooseSecond = { ...choose, target: { ...choose.target!, around: '?', exactOrdinal: 1 } };
    show([list('Pears'), list('Pears')], '');
    expect(await run(chooseSecond, count(1, '?'))).toEqual(['', '7']);
    show([list('Apples'), list('Apples')], ''); // somebody's order already
    await run({ ...chooseSecond, value: { kind: 'literal', text: 'Pears' } });
    expect(await chosen()).toEqual(['Apples', 'Apples']);
    for (const [besides, isFilled] of [
      [[input('line', '10') + list('Pears'), input('line', '20') + list('Pears')], true],
      [['Pears', 'Apples'].map((one) => input('item', one)), false],
      [['Pears', 'Apples'].map(list), false],
    ] as const) {
      show(besides);
      expect(await run(count(0))).toEqual([isFilled ? '7' : '', '']);
      expect(await run(count(1))).toEqual(['', isFilled ? '7' : '']);
      show(besides, '');
      expect(await run(count(1, '?'))).toEqual(['', isFilled ? '7' : '']);
    }
    show(
      ['Pears', 'Apples'].map((one) => input('item', one) + list('Pears')),
      '',
    );
    await run(chooseSecond);
    expect(await chosen()).toEqual(['Pears', 'Pears']);
    // What stands in a new line already gives way, and a record's number does not.
    const recount: StepFields = { ...count(1, '?'), edit: 'replaced' };
    for (const held of ['1', '40']) {
      const field = `<p><input name="count" aria-label="Count" value="${held}">`;
      browser.site.pages['/count'] = field + field;
      expect(await run(recount)).toEqual([held, held === '1' ? '7' : held]);
    }
  });

  test('of several buttons of one name, the one below what was typed is pressed, whatever stands around it', async () => {
    const add = (what: string) => `<button onclick="document.title = '${what}'">Add</button>`;
    browser.site.pages['/product'] = `<main><section><h1>Chair</h1><input aria-label="Count">${add('Chair')}</section>
      <p>Lamp ${add('Lamp')}<p>Table ${add('Table')}</main>`;
    const target = { role: 'button', name: 'Add', around: 'rug', typedBeside: true } as const;
    const steps = [typing('Count', 'count'), click('', { target, confirmAllowed: true })];
    const file = skillFile([{ kind: 'navigate', url: `${browser.site.origin}/product` }, ...steps], {
      accountId: it.accountId,
    });
    // A name may have been looked for in vain.
    for (const [count, status, pressed] of [
      ['2', 'done', 'Chair'],
      ['Dora', 'handoff', ''],
    ] as const) {
      const run = { file, params: { count }, ctx: { botId: 'ada', ...it.turn }, signal: new AbortController().signal };
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ status });
      expect(await it.inPage('document.title')).toBe(pressed);
    }
  });

  test('a cookie notice in a frame stops a run only while the page shows it', async () => {
    const url = `${browser.site.origin}/notice`;
    const close: StepFields = { kind: 'select', frame: { name: 'Cookies', isGone: true } };
    const file = skillFile([{ kind: 'navigate', url }, close, typing('Day', 'day')], {
      accountId: it.accountId,
      params: [{ name: 'day' }],
    });
    const run = {
      file,
      params: { day: 'Sunday' },
      ctx: { botId: 'ada', ...it.turn },
      signal: new AbortController().signal,
    };
    const comesLate = 'oninput="document.querySelector(`iframe`).hidden = false"';
    for (const [field, frame, result] of [
      ['', '', { reason: 'select', atStep: 2, stepsDone: 1 }],
      ['', 'hidden', { status: 'done', passedOver: [2] }],
      [comesLate, 'hidden', { status: 'handoff', reason: 'select', atStep: 2, stepsDone: 3 }],
    ] as const) {
      browser.site.pages['/notice'] =
        `<input aria-label="Day" ${field}><iframe title="Cookies" srcdoc="<button>OK</button>" ${frame}></iframe>`;
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject(result);
    }
  });

  test('another option is chosen from a list, but nothing where several may belong together', async () => {
    const url = `${browser.site.origin}/club`;
    const options = '<option>Choir<option>Chess<option>Rowing</select>';
    browser.site.pages['/club'] = `<select aria-label="Group">${options}<select multiple aria-label="Teams">${options}`;
    const choice = (name: string): StepFields => ({
      ...typing(name, 'group'),
      kind: 'select',
      target: { role: 'select', name },
    });
    const file = skillFile([{ kind: 'navigate', url }, choice('Group'), choice('Teams')], {
      accountId: it.accountId,
      params: [{ name: 'group' }],
    });
    const ctx = { botId: 'ada', ...it.turn };
    const run = { file, params: { group: 'Rowing' }, ctx, signal: new AbortController().signal };
    expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ reason: 'refused', atStep: 3 });
    const chosen = '[...document.querySelectorAll("select")].map((list) => list.value)';
    expect(await it.inPage(chosen)).toEqual(['Rowing', '']);
  });

  test('what is suggested for a text is picked, also from a list that a click has opened, and no other control', async () => {
    const url = `${browser.site.origin}/bill`;
    browser.site.pages['/bill'] = `<button onclick="document.title += 'tab'">Miller Ltd</button>
      <div role="combobox" aria-label="Customer" tabindex="0" onclick="box.oninput()">None</div>
      <button onclick="box.oninput()">Choose</button>
      <input id="box" aria-label="Find"><ul role="listbox"></ul><script>
      const list = document.querySelector('ul');
      box.oninput = () => (list.innerHTML = ['Baker GmbH', 'Fischer Ltd', 'Miller & Sons', 'Millet Inc']
        .map((name) => (name.includes(box.value) ? '<li role="option" aria-selected="true">' + name : '')).join(''));
      list.onclick = ({ target }) => (document.title += target.innerText);</script>`;
    const open = click('', { target: { role: 'select', name: 'Customer' }, sends: false });
    const choose = click('Choose', { sends: false });
    const suggestion = { role: 'button', name: '[typed value]…', checked: true } as const;
    const pick = click('', { target: suggestion, picks: true, sends: false });
    const titles: unknown[] = [];
    for (const customer of ['Fischer', 'Miller', 'Mill', 'Baker GmbH', '']) {
      for (const before of [[], [open], [choose]]) {
        const file = skillFile([{ kind: 'navigate', url }, ...before, typing('Find', 'customer'), pick], {
          accountId: it.accountId,
          params: [{ name: 'customer', required: false }],
        });
        const ctx = { botId: 'ada', ...it.turn };
        const params: Record<string, string> = customer ? { customer } : {};
        const run = { file, params, ctx, signal: new AbortController().signal };
        const { reason } = await new TeachExecutor(it.web.tools).run(run);
        titles.push(reason ?? (await it.inPage('document.title')));
      }
    }
    const expected = ['Fischer Ltd', 'Miller & Sons', 'ambiguous-target', 'Baker GmbH', ''];
    expect(titles).toEqual(expected.flatMap((one) => [one, one, one]));
  });

  test('an option is chosen that its list has only marked, and none is pressed again that is chosen', async () => {
    const url = `${browser.site.origin}/sizes`;
    const target = { role: 'button', name: 'Small', checked: true } as const;
    const open = click('', { target: { role: 'select', name: 'Size' }, sends: false });
    const steps = [{ kind: 'navigate', url } as const, open, click('', { target, sends: false })];
    for (const [chosen, pressed] of [
      ['', 'Small'],
      ['Small, Large', ''],
      ['2 sizes', ''],
      ['Small', ''],
    ]) {
      browser.site.pages['/sizes'] = `<input role="combobox" aria-label="Search the shop" aria-expanded="true">
        <div role="combobox" tabindex="0">Small</div>
        <div role="combobox" aria-label="Size" tabindex="0" onclick="list.hidden = !(ariaExpanded = true)">${chosen}&nbsp;</div>
        <ul id="list" role="listbox" hidden onclick="document.title += event.target.innerText">
        <li role="tab" aria-selected="true">All</li>
        <li role="option" aria-selected="${/Large|2/.test(chosen!)}">Large</li><li role="option" aria-selected="true">Small</li></ul>`;
      const run = {
        file: skillFile(steps, { accountId: it.accountId }),
        params: {},
        ctx: { botId: 'ada', ...it.turn },
      };
      const { signal } = new AbortController();
      expect(await new TeachExecutor(it.web.tools).run({ ...run, signal })).toMatchObject({ status: 'done' });
      expect(await it.inPage('document.title')).toBe(pressed);
    }
  });

  test.each([
    ['role="combobox"', 'ariaExpanded = true', true],
    ['role="combobox"', 'ariaExpanded = true', false],
    ['aria-haspopup="listbox"', '', true],
    ['aria-haspopup="listbox" aria-controls="days"', 'ariaExpanded = true; days.focus()', true],
  ])(
    'a list that stays open is closed before the next step: its field has %s, a click does %s, and it is chosen already: %s',
    async (field, expands, isChosen) => {
      browser.site.pages['/days'] =
        `<div style="border: 1px solid">Monday <input ${field} aria-label="Days" readonly style="border: 0"
      onclick="days.hidden = false; ${expands}"></div>
      <div id="days" role="listbox" tabindex="-1" hidden onmousedown="return false" style="position: absolute; width: 300px; height: 200px; background: white">
      <div role="option" aria-selected="${isChosen}" onclick="ariaSelected = ariaSelected !== 'true'">Monday</div></div>
      <button onclick="document.title = document.querySelector('[aria-selected]').ariaSelected">Save</button>
      <script>onkeydown = (event) => (days.hidden = event.key === 'Escape')</script>`;
      const open = click('', { target: { role: 'textbox', name: 'Days' }, sends: false });
      const choose = click('', { target: { role: 'button', name: 'Monday', checked: true }, sends: false });
      const steps = [open, choose, click('Save', { confirmAllowed: true })];
      const file = skillFile([{ kind: 'navigate', url: `${browser.site.origin}/days` }, ...steps], {
        accountId: it.accountId,
      });
      const run = { file, params: {}, ctx: { botId: 'ada', ...it.turn }, signal: new AbortController().signal };
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ status: 'done' });
      expect(await it.inPage('document.title')).toBe('true');
    },
  );

  test.each([
    ['was sent and only met a question', '', 'sent'],
    ['meets a notice, once the list has closed', 'to.ariaExpanded = false; notice.hidden = false', ''],
  ])('no Escape and no second press follow a choice from a list where the next one %s', async (_, chosen, title) => {
    browser.site.pages['/send'] =
      `<dialog id="dialog"><input id="to" role="combobox" aria-label="To" aria-expanded="true">
      <div role="option" aria-selected="false" onmousedown="return false" onclick="ariaSelected = true; ${chosen}">Ana</div>
      <button onclick="document.title += 'sent'; confirm('Another one?')">Save</button>
      <p id="notice" hidden style="position: fixed; inset: 0">Draft saved</p></dialog><script>dialog.showModal()</script>`;
    const targets = [{ role: 'textbox', name: 'To' }, { name: 'Ana', checked: true }, { name: 'Save' }] as const;
    const allowed = { confirm: true, confirmAllowed: true };
    const steps = targets.map((target) => click('', { target: { role: 'button', ...target }, ...allowed }));
    const file = skillFile([{ kind: 'navigate', url: `${browser.site.origin}/send` }, ...steps], {
      accountId: it.accountId,
    });
    const run = { file, params: {}, ctx: { botId: 'ada', ...it.turn }, signal: new AbortController().signal };
    expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ reason: 'refused', atStep: 4 });
    expect(await it.inPage('[document.title, dialog.open]')).toEqual([title, true]);
  });

  test('an option is judged by what is written in the list, not by what was asked for', async () => {
    const url = `${browser.site.origin}/booking`;
    const choice: StepFields = { ...typing('Do', 'what'), kind: 'select', target: { role: 'select', name: 'Do' } };
    const file = skillFile([{ kind: 'navigate', url }, choice], {
      accountId: it.accountId,
      params: [{ name: 'what' }],
    });
    const options = `<option>Choose<option value="2027-02-09">Book 9 Feb<option value="2027-02-10">Cancel 10 Feb
      <option value="2027-02-11">Book 11 Feb
      <optgroup label="Delete"><option>All guests</optgroup>`;
    browser.site.pages['/booking'] =
      `<select aria-label="Do" onfocus="options[3].label = 'Delete 11 Feb'" onchange="document.title = this.value">${options}</select>`;
    for (const [what, term, chosen] of [
      ['2027-02-09', null, '2027-02-09'],
      ['2027-02-10', 'cancel', ''],
      ['2027-02-11', 'delete', ''],
      ['All guests', 'delete', ''],
    ] as const) {
      const ctx = { botId: 'ada', ...it.turn };
      const run = { file, params: { what }, ctx, signal: new AbortController().signal };
      expect(await new TeachExecutor(it.web.tools).run(run)).toMatchObject({ term });
      expect(await it.inPage('document.title')).toBe(chosen);
    }
  });

  test('what a press sets off is judged as it stands there now, and a row is known by its words', async () => {
    const { site } = browser;
    const url = `${site.origin}/files`;
    const rows = (...names: string[]) =>
      `<table>${names.map((name) => `<tr><td>${name}<td><button onclick="document.title += '${name}'">Archive</button>`).join('')}</table>`;
    const dialog = (question: string) =>
      `<dialog open><h2>${question}</h2><a href="/">Delete it</a> <button onclick="document.title += 'OK'">OK</button></dialog>`;
    const find = (button: string) =>
      `<form onsubmit="document.title += 'sent'; return false"><label>Find <input></label><button>${button}</button></form>`;
    const show = (html: string) => (site.pages['/files'] = html);
    const caller = { botId: 'ada', ...it.turn };
    const run = async (step: StepFields) => {
      const file = skillFile([{ kind: 'navigate', url }, step], { accountId: it.accountId });
      const request = { file, params: {}, ctx: caller, signal: new AbortController().signal };
      const { reason } = await new TeachExecutor(it.web.tools).run(request);
      return [reason, await it.inPage('document.title')];
    };
    const allowed = { confirmAllowed: true };

    show(rows('Invoice', 'Duplicate', 'Contract'));
    const { scan } = await it.web.tools.elements(caller, { accountId: it.accountId, url, places: true });
    const archive = click('', {
      ...allowed,
      target: { role: 'button', name: 'Archive', around: scan.places[1]!.around },
    });
    show(rows('New', 'Invoice', 'Duplicate', 'Contract'));
    expect(await run(archive)).toEqual([null, 'Duplicate']);
    show(rows('Invoice', 'Contract', 'Diary'));
    expect(await run(archive)).toEqual(['ambiguous-target', '']);
    const headed = (...names: string[]) => rows(...names).replace('<tr>', '<tr><th>File<th>What to do<tr>');
    show(headed('Invoice', 'Contract'));
    const { places } = (await it.web.tools.elements(caller, { accountId: it.accountId, url, places: true })).scan;
    // As it is taught now, and as skills from before hold it.
    const [first, headedFirst] = [places[0]!.furtherDown, places[0]!.around].map((around) =>
      click('', { ...allowed, target: { role: 'button', name: 'Archive', around } }),
    );
    for (const step of [first!, headedFirst!]) expect(await run(step)).toEqual([null, 'Invoice']);
    show(headed('Contract', 'Invoice'));
    expect(await run(first!)).toEqual([null, 'Invoice']);

    const ok = click('OK', { ...allowed, confirm: true });
    show(dialog('Publish it?'));
    expect(await run(ok)).toEqual([null, 'OK']);
    show(dialog('Delete the account?'));
    expect(await run(ok)).toEqual(['destructive', '']);

    const yes = click('Yes', allowed);
    const below = (question: string, more = '') =>
      `<h1>${question}</h1><p>Notes</p><div><button ${more} onclick="document.title += 'yes'">Yes</button></div>`;
    show(below('Publish it?'));
    expect(await run(yes)).toEqual([null, 'yes']);
    show(below('Archive invoice 12 (€50)?'));
    expect(await run(yes)).toEqual([null, 'yes']);
    for (const question of ['Delete it?', 'Book it for €50?', 'Book it for <i>€</i><b>50?</b>']) {
      show(below(question));
      expect(await run(yes)).toEqual(['destructive', '']);
    }
    show(below('Publish it?', `aria-label="Yes" onmouseenter="textContent = 'Delete'"`));
    expect(await run(yes)).toEqual(['destructive', '']);
    show(`<a href="#" aria-label="Open" onclick="document.title += 'gone'">Delete</a>`);
    expect(await run(click('', { ...allowed, target: { role: 'link', name: 'Open' } }))).toEqual(['destructive', '']);

    const confirm = click('Confirm', allowed);
    const total = (sum: string) =>
      `<p>Total: ${sum}</p><div><button onclick="document.title += 'sent'">Confirm</button></div>`;
    show(total('3 places'));
    expect(await run(confirm)).toEqual([null, 'sent']);
    for (const sum of ['€5,000', '<i>R$</i><b>50,00</b>']) {
      show(total(sum));
      expect(await run(confirm)).toEqual(['destructive', '']);
    }
    show(`<h1>Delete the order?</h1><div>${total('€50').replace('Confirm', 'Go ahead')}</div>`);
    expect(await run(click('Go ahead', allowed))).toEqual(['destructive', '']);

    const day = (month?: string) =>
      click('', { ...allowed, target: { role: 'button', name: '15', around: '', ...(month && { month }) } });
    const calendar = (month: string) =>
      `<b>${month}</b><p>${Array.from({ length: 30 }, (_, at) => `<button onclick="document.title += 'set'">${at + 1}</button>`).join(' ')}`;
    show(calendar('June 2026'));
    expect(await run(day('June 2026'))).toEqual([null, 'set']);
    expect(await run(day())).toEqual(['ambiguous-target', '']);
    show(calendar('July 2026'));
    expect(await run(day('June 2026'))).toEqual(['ambiguous-target', '']);

    const enter: StepFields = { ...allowed, kind: 'press', target: { role: 'textbox', name: 'Find' } };
    show(`${find('Search')}<button>Delete all</button>`);
    expect(await run(enter)).toEqual([null, 'sent']);
    show(find('Delete all'));
    expect(await run(enter)).toEqual(['destructive', '']);
  });

  test('a message goes to nobody else when the window is led to another chat meanwhile', async () => {
    const { origin } = browser.site;
    for (const who of ['ana', 'bruno']) {
      const send = `onclick="document.title += ': ' + document.querySelector('input').value"`;
      browser.site.pages[`/${who}`] =
        `<title>${who}</title><a href="/bruno">Bruno</a><p><input aria-label="Message"><button ${send}>Send</button>`;
    }
    it.web.setGrant('bob', it.accountId, 'always');
    const otherBot = () => it.call('page_elements', { url: `${origin}/bruno` }, 'bob');
    const person = async () => {
      await it.clickThere(20, 15);
      await expect.poll(() => it.inPage('document.title')).toBe('bruno');
    };
    const steps = [typing('Message', 'text'), click('Send', { confirmAllowed: true })];
    const file = skillFile([{ kind: 'navigate', url: `${origin}/ana` }, ...steps], {
      accountId: it.accountId,
      params: [{ name: 'text' }],
    });
    const { tools } = it.web;
    /** `meanwhile` happens right before the act with this number. */
    const run = async (meanwhile: () => Promise<unknown>, before: number) => {
      let acts = 0;
      const act: typeof tools.act = async (...ask) => {
        if (++acts === before) await meanwhile();
        return tools.act(...ask);
      };
      const ctx = { botId: 'ada', ...it.turn };
      const signal = new AbortController().signal;
      const result = await new TeachExecutor({ ...tools, act }).run({ file, params: { text: 'Hi' }, ctx, signal });
      return [result.status, result.remaining.length, await it.inPage('document.title')];
    };
    for (const before of [1, 2]) expect(await run(otherBot, before)).toEqual(['done', 0, 'ana: Hi']);
    expect(await run(person, 1)).toEqual(['done', 0, 'ana: Hi']); // nothing was done yet, so it has gone back
    expect(await run(person, 2)).toEqual(['handoff', 2, 'bruno']);
    expect(await otherBot()).toMatchObject({ ok: true }); // it has the window again

    // Many a person clicks into a window as it opens: while the page settles, or a picture has not come yet.
    it.guards.probeSettleMs = 1000;
    for (const late of [
      '',
      '<img src="/never"><script>setTimeout(() => (document.images[0].src = ""), 2000)</script>',
    ]) {
      browser.site.pages['/ana'] += late;
      const running = run(async () => {}, 0);
      await expect.poll(() => it.inPage('document.title').catch(() => '')).toBe('ana');
      await person();
      expect(await running).toEqual(['done', 0, 'ana: Hi']);
    }
  });
});
