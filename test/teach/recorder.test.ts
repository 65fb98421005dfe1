/** The recorder's window over a real browser. Input sent through the protocol is trusted, as a person's is. */
import { asksTeachPermission, isUnlisted } from '@halvek/shared/domain/teach/step';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { profileOf } from '../../src/main/browser/profiles.ts';
import { Connection, type Session } from '../../src/runtime/connection.ts';
import type { View } from '../../src/runtime/view.ts';
import { clickAsPerson } from '../support/person.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from '../web/startBrowser.ts';
import { recordIn } from './record.ts';

const soon = { timeout: 20_000 };

describe.skipIf(lacks('certificates'))('recording in a real browser', () => {
  let browser: Browser;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());

  const record = (html: string) => recordIn(browser, html);

  test('Enter in a box, Enter on a button and a click on a label are one step each', async () => {
    const { view, click, type, steps } = await record(`<form onsubmit="return false"><input aria-label="Find">
      <button>Go</button></form><label id="l">Daily <input type="checkbox"></label>`);
    await click('input');
    await type('lamps');
    for (const key of ['Enter', 'Tab', 'Enter'] as const) await view.press(key);
    await click('#l');
    expect(await steps()).toEqual(['type Find param', 'press Find sends', 'click Go sends', 'click Daily']);
  });

  test('a search that is refined has one value, and the next thing to look for another one', async () => {
    const { view, log, click, type } = await record('<form onsubmit="return false"><input aria-label="Find">');
    await click('input');
    for (const [text, before] of [['ann'], ['a'], ['bob', 'SelectAll']] as const) {
      if (before) await view.press(before);
      await type(text);
      await view.press('Enter');
    }
    await vi.waitUntil(() => log.steps().length === 7, soon);
    const values = log.steps().flatMap(({ value }) => (value?.kind === 'param' ? value.param : []));
    expect(values).toEqual(['find', 'find', 'find_2']);
  });

  test('an option that turns on the press is taught as the person left it', async () => {
    const turns = ['pointerdown', 'mousedown', 'mouseup', 'click'].map((type) => [type, '']);
    turns.push(['pointerdown', 'event.preventDefault()']); // then no event of the mouse comes but the click
    const option = ([type, more]: string[], at: number) => `<li id="o${at}" role="option" aria-selected="false"
      on${type}="ariaSelected = String(ariaSelected !== 'true'); ${more}">${type} ${at}`;
    const { click, log } = await record(`<ul role="listbox" aria-multiselectable="true">${turns.map(option).join('')}`);
    for (const at of turns.keys()) await click(`#o${at}`);
    await vi.waitUntil(() => log.steps().length > turns.length, soon);
    expect(log.steps().flatMap(({ target }) => target?.checked ?? [])).toEqual(turns.map(() => true));
  });

  test('a typed value is not lost to a scroll, to a suggestion or to the stop, and its echoes are masked', async () => {
    const { view, log, reports, click, type, steps } = await record(`<div style="position: fixed">
      <input id="a" aria-label="City"><input id="b" aria-label="Who"><input id="c" aria-label="Why">
      <button onmousedown="return false">Maria Silva, Porto</button></div><div style="height: 5000px"></div>`);
    await click('#a');
    await type('Lisbon');
    await vi.waitUntil(() => view.wheel(300, 300, 20).then(() => log.steps().length > 1), { ...soon, interval: 1000 });
    await click('#b');
    await type('maria');
    await click('button');
    await click('#c');
    await type('urgent');
    expect(await steps()).toEqual([
      'type City param',
      'scroll',
      'type Who param',
      'click [typed value] Silva, Porto sends',
      'type Why param',
    ]);
    expect(JSON.stringify(reports)).not.toMatch(/lisbon|maria|urgent/i);
  });

  test('a control is told from others of its name by its row, a link by where it leads, a day by its month', async () => {
    const rows = ['Ana', 'Bob'].map((who) => `<tr><td>${who}<td><button>Edit</button><a href="#/${who}">See</a>`);
    const days = Array.from({ length: 30 }, (_, at) => `<button>${at + 1}</button>`).join('');
    const { click, log, steps } = await record(`<table>${rows.join('')}</table><a href="#/Bob">See</a><i>Help</i>
      <b>June 2026</b><p>${days}</p><button id="time">10:30</button>`);
    const targets = ['tr button', 'tr + tr button', 'tr + tr a', 'table + a'];
    for (const target of [...targets, '#time', 'p button']) await click(target);
    await steps();
    const months = log.steps().map(({ target }) => target?.month);
    expect(months).toEqual([undefined, ...targets.map(() => ''), '', 'June 2026']);
    const around = log.steps().flatMap(({ target }) => target?.around || []);
    expect(around).toEqual(targets.map(() => expect.stringMatching(/\w{4}/)));
    expect(new Set(around).size).toBe(3);
  });

  test('the first line of a list is known by what it will be once another one stands above it', async () => {
    const marks = [];
    for (const names of [
      ['Ana', 'Bob'],
      ['Zoe', 'Ana', 'Bob'],
    ]) {
      const rows = names.map((who) => `<tr><td>${who}<td><button id="${who}">Edit</button><td><input><td><input>`);
      const { click, type, log, steps } = await record(
        `<table><tr><th>Who<th>Do<th>Age<th>Note${rows.join('')}</table>`,
      );
      await click('#Ana');
      await click('tr:has(#Ana) td:last-child input');
      await type('x');
      await steps();
      marks.push(log.steps().map(({ target }) => target?.around));
    }
    expect(marks[0]).toEqual([undefined, expect.stringMatching(/\w{4}/), expect.stringMatching(/\w{4}/)]);
    expect(marks[1]).toEqual(marks[0]);
  });

  test('of several buttons of one name, the one below what was typed is known by that', async () => {
    const { log, click, type } =
      await record(`<main><section><h1>Rug</h1><input aria-label="Count"><button>Add</button></section>
      <p>Lamp <button id="lamp">Add</button><p>Table <button>Add</button></main>`);
    await click('input');
    await type('2');
    await click('button');
    await click('#lamp');
    await vi.waitUntil(() => log.steps().length === 4, soon);
    expect(log.steps().map(({ target }) => target?.typedBeside)).toEqual([undefined, undefined, true, undefined]);
  });

  test('a suggestion that takes the place of what was typed stands for that value', async () => {
    const { log, click, type, steps } = await record(`<style>li { cursor: pointer }</style>
      <input id="city" aria-label="City"><ul id="a"><li onclick="city.value = innerText">Antwerp</ul>
      <input id="who" aria-label="Who"><ul id="b"><li role="option" onclick="who.value = ''">Baker GmbH</ul>
      <input id="item" aria-label="Item"><ul id="e"><li aria-selected="false" onclick="item.value = ''">Cable</ul>
      <input id="plan" aria-label="Plan"><ul id="c"><li>Annual</ul>
      <input id="sum" aria-label="Sum" onblur="value = '12.00'"><ul id="d"><li>Pay 12.00</ul>`);
    for (const [field, text, found] of [
      ['city', 'Ant', 'a'],
      ['who', 'Baker GmbH', 'b'],
      ['item', 'Cab', 'e'],
      ['plan', 'Ann', 'c'],
      ['sum', '12', 'd'],
    ] as const) {
      await click(`#${field}`);
      await type(text);
      await click(`#${found} li`);
    }
    const picked = 'click [typed value]';
    const found = `${picked}…`;
    const [city, who, item, plan, sum] = ['City', 'Who', 'Item', 'Plan', 'Sum'].map((name) => `type ${name} param`);
    const others = [plan, 'click Annual sends', sum, 'click Pay 12.00 sends'];
    expect(await steps()).toEqual([city, found, who, picked, item, found, ...others]);
    expect(log.steps().flatMap(({ picks }, at) => (picks ? at : []))).toEqual([2, 4, 6]);
  });

  test('Enter sends in a chat, and begins a line elsewhere', async () => {
    const { view, click, type, steps } = await record(`<textarea id="chat" aria-label="Chat"></textarea>
      <textarea id="letter" aria-label="Letter"></textarea>
      <div id="reply" role="textbox" aria-label="Reply" contenteditable></div><script>chat.oninput = () => {
        if (chat.value.endsWith('t')) setTimeout(() => (chat.value = ''), 50);
      };
      const hint = '<i contenteditable="false" style="pointer-events: none">Say something</i>';
      reply.innerHTML = hint;
      reply.onkeydown = ({ key }) => {
        if (key === 'Enter') setTimeout(() => (reply.innerHTML = hint));
        else reply.querySelector('i')?.remove();
      };</script>`);
    await click('#chat');
    await type('Hi');
    await view.press('Enter');
    await type('t'); // before the page has sent
    await vi.waitUntil(() => view.run('chat.value === ""'), soon);
    await click('#letter');
    await type('Hi');
    await view.press('Enter');
    await type('Ana');
    await click('#reply');
    await type('Hi');
    await view.press('Enter');
    await vi.waitUntil(() => view.run('reply.innerText === "Say something"'), soon);
    const sent = (box: string) => [`type ${box} param`, `press ${box} sends`];
    expect(await steps()).toEqual([...sent('Chat'), 'type Letter param', ...sent('Reply')]);
  });

  test('a text that was there is added to, replaced or changed', async () => {
    const { view, log, click, type, steps } =
      await record(`<textarea id="hours" aria-label="Hours">  * Monday</textarea>
      <input id="phone" aria-label="Phone" value="555 0100"><textarea id="news" aria-label="News">Closed on Monday</textarea>
      <input id="old" aria-label="Old" value="Yes"><textarea id="rest" aria-label="Rest">One\nTwo</textarea><script>hours.onkeydown = (event) => {
        if (event.key !== 'Enter') return;
        event.preventDefault();
        hours.setRangeText('\\n  * ', hours.value.length, hours.value.length, 'end');
      }</script>`);
    const putCursor = (id: string, start: number, end: number) => view.run(`${id}.setSelectionRange(${start}, ${end})`);
    await click('#hours');
    await putCursor('hours', 10, 10);
    await view.press('Enter');
    await type('Sunday');
    await click('#phone');
    await putCursor('phone', 0, 8);
    await type('2500300');
    await click('#news');
    await putCursor('news', 10, 13);
    await type('Sun');
    await click('#old');
    await putCursor('old', 0, 3);
    await view.press('Backspace');
    await click('#rest');
    await putCursor('rest', 3, 7);
    await view.press('Backspace');
    expect(await steps()).toEqual(['type Hours param', 'type Phone param', 'type News', 'type Old', 'type Rest']);
    const edits = log.steps().map(({ edit, joint }) => [edit, joint].filter(Boolean).join());
    expect(edits.slice(1)).toEqual(['added,\n  * ', 'replaced', 'changed', 'replaced', 'changed']);
  });

  test('what is written into a code editor is a step, and left to the person where it held a text', async () => {
    const { view, log, click, type, steps } = await record(`
      <div><div role="textbox" tabindex="0" aria-label="Query" style="height: 9px"></div><p>1</p><pre></pre></div>
      <div><div style="width: 0; height: 0; overflow: hidden"><textarea aria-label="Script"></textarea></div><p>1</p><pre>42</pre></div>
      <div id="chat" role="textbox" aria-label="Chat" contenteditable><i contenteditable="false"
      style="pointer-events: none">Say something</i></div><script>
        const [query, script] = document.querySelectorAll('pre'), area = document.querySelector('textarea');
        const box = document.querySelector('[role=textbox]');
        box.editContext = new EditContext();
        box.editContext.addEventListener('textupdate', ({ target, text }) => (query.innerText += text));
        box.onkeydown = ({ key }) => {
          if (key === 'Enter') box.editContext.updateText(0, 99, ''); // it holds the line of the cursor
        };
        script.onclick = () => area.focus();
        area.oninput = () => { script.innerText += area.value; area.value = ''; };
        chat.onkeydown = () => chat.querySelector('i')?.remove();
      </script>`);
    await click('[role=textbox]');
    await type('select');
    await view.press('Enter');
    await click('div:has(textarea) > pre');
    await type('more');
    await click('#chat');
    await type('Hello');
    expect(await steps()).toEqual(['type Query param', 'type Script', 'type Chat param']);
    expect(log.steps().map(({ edit }) => edit)).toEqual([undefined, 'filled', 'changed', 'filled']);
  });

  test('what the words of a row don’t tell apart is known by its column, icon or rank, or else by nothing', async () => {
    const icons = ['M1 1', 'M2 2']
      .map((d) => `<button><svg width="9" height="9"><path d="${d}"/></svg></button>`)
      .join('');
    const rows = ['Host', 'Port'].map(
      (key) => `<tr><td>${key}${'<td><input aria-label="Value" readonly>'.repeat(2)}<td>${icons}`,
    );
    const { click, log, steps } = await record(`<table><tr><th>Key<th>Test<th>Live<th>${rows.join('')}</table>
      <button id="one">+</button><button id="two">+</button>
      <p>${[1, 2, 3].map((rank) => `<i role="radio" aria-label="star" aria-posinset="${rank}">★</i>`).join('')}`);
    for (const star of [2, 3]) await click(`i:nth-child(${star})`);
    for (const row of [2, 3]) {
      for (const cell of [2, 3]) await click(`tr:nth-child(${row}) td:nth-child(${cell}) input`);
      for (const icon of [1, 2]) await click(`tr:nth-child(${row}) button:nth-child(${icon})`);
    }
    await click('#two');
    await steps();
    const marks = log.steps().flatMap(({ target }) => target?.around ?? []);
    expect([marks.length, new Set(marks).size, marks.indexOf('?')]).toEqual([11, 11, 10]);
  });

  test('each cell of a table is a field of its own, also where the page has one field for all, and holds no code', async () => {
    const row = '<tr><td><td><td>';
    const { view, log, click, type, steps } = await record(`<style>td { width: 90px; height: 30px }</style>
      <table><tr><th>Item<th>Number<th>Price${row}${row}</table><script>
        const cells = [...document.querySelectorAll('td')];
        const edit = (cell) => {
          const box = document.createElement('input');
          cell.append(box);
          box.focus();
          box.onblur = () => (cell.textContent = box.value);
          box.onkeydown = (event) => {
            if (event.key !== 'Tab') return;
            event.preventDefault();
            box.blur();
            edit(cells[cells.indexOf(cell) + 1]);
          };
        };
        cells[0].onclick = () => edit(cells[0]);</script>`);
    await click('td');
    for (const value of ['Nails', '840', '8.40', 'Screws']) {
      await type(value);
      await view.press('Tab');
    }
    expect(await steps()).toEqual(Array(4).fill('type param'));
    expect(log.params().map(({ name }) => name)).toEqual(['item', 'number', 'price', 'item_2']);
    // A replay asks which is meant, and the review says so.
    expect(log.steps().map(({ target }) => target?.around)).toEqual([undefined, '?', '?', '?', '?']);
  });

  test('in a table, only what its own name or its cells of one letter tell is a code', async () => {
    const table = (heads: string[], ...rows: string[][]) =>
      `<table><tr><th>${heads.join('<th>')}${rows.map((row) => `<tr><td>${row.join('<td>')}`).join('')}</table>`;
    const [letter, narrow, plain] = ['<input maxlength="1">', '<input style="width: 30px">', '<input>'];
    const named = (name: string) => `<input aria-label="${name}">`;
    const ordinary = [
      table(['Mon', 'Tue', 'Wed'], [narrow, narrow, narrow]),
      table(['Seg', 'Ter', 'Qua'], [letter, letter, letter]), // shifts
      table(['28', '29', '30'], [letter, letter, letter]),
      table(['Pupil', 'Mark'], ...['Ana', 'Bob', 'Eva'].map((pupil) => [pupil, letter])),
      table(['Code', 'Postal code', 'PIN', 'Código de verificação'], [plain, plain, plain, plain]),
      table(['Produto', 'Conta'], [named('Código do produto'), named('Dígito verificador')]),
      table(['Item', 'Tariff'], [named('Code'), named('Code (8 digits)')]),
    ];
    const codes = [
      table(['Account', 'Access'], ['Ana', named('Code from the SMS')]),
      table(['Conta', 'Acesso'], ['Ana', named('Código de autenticação')]),
      table(['1', '2', '3', '4'], [letter, letter, letter, letter]),
      table(['Account', 'Code'], ['Ana', letter.repeat(4)]),
    ];
    const { view, type, steps } = await record(`<div>${ordinary.join('')}</div><p></p>${codes.join('')}`);
    const count = (selector: string) => view.run(`document.querySelectorAll('${selector}').length`);
    const [all, free] = [await count('input'), await count('div input')];
    for (let at = 0; at < all; at++) {
      await view.run(`document.querySelectorAll('input')[${at}].focus()`);
      await type((await view.run('document.activeElement.matches("[maxlength],[style]")')) ? '8' : '4711');
    }
    const kinds = (await steps()).map((step) => step.split(' ').at(-1));
    expect(kinds).toEqual([...Array(free).fill('param'), ...Array(all - free).fill('redacted')]);
  });

  test('a field that is drawn anew elsewhere is the same one', async () => {
    const { view, log, click, type, steps } = await record(`<div><input aria-label="Mail"></div><script>
      const area = document.querySelector('div');
      area.onchange = () => setTimeout(() => {
        area.innerHTML = '<p style="height: 80px">No address</p><input aria-label="Mail" value="ana">';
      });</script><input id="phone" aria-label="Phone">`);
    await click('input');
    await type('ana');
    await click('#phone');
    await vi.waitUntil(() => view.run('document.querySelector("p") !== null'), soon);
    await type('5550100');
    await click('div input');
    await type('@site');
    expect(await steps()).toEqual(['type Mail param', 'type Phone param', 'type Mail param']);
    expect(log.params().map(({ name }) => name)).toEqual(['mail', 'phone']);
  });

  test('a date or a time is no secret, and a field that takes no typing is clicked', async () => {
    const { click, type, steps } = await record(`<input aria-label="Day" readonly><input aria-label="Until" type="date">
      <input aria-label="At" type="time"><button>Book</button>`);
    await click('[readonly]');
    await click('[type=date]');
    await type('05022026');
    await click('[type=time]');
    await type('0930AM');
    await click('button');
    expect(await steps()).toEqual(['click Day', 'type Until param', 'type At param', 'click Book sends']);
  });

  test('a button that the browser refused for a wrong text is pressed once', async () => {
    const { click, type, steps } = await record(
      `<form onsubmit="return false"><input id="mail" type="email" aria-label="Mail"><button>Invite</button></form>`,
    );
    for (const text of ['bob', '@club.test']) {
      await click('#mail');
      await type(text);
      await click('button');
    }
    expect(await steps()).toEqual(['type Mail param', 'click Invite sends']);
  });

  test('a field is clicked whose list a press on the box around it has opened', async () => {
    const { click, steps } = await record(`<div style="padding: 20px" onmousedown="team.focus(); return false">
      <input id="team" type="select-one" aria-label="Team" onfocus="teams.hidden = false"></div>
      <div id="teams" hidden style="position: absolute; top: 99px"><button>Sales</button></div>`);
    for (const target of ['div', 'button']) await click(target);
    expect(await steps()).toEqual(['click Team', 'click Sales sends']);
  });

  test('a field is clicked where it has opened the calendar or list of the next click, also by Tab', async () => {
    const { view, click, type, steps } =
      await record(`<h1>Book</h1><input id="day" aria-label="Day" onfocus="days.hidden = false"><input id="note" aria-label="Note">
      <div id="days" hidden style="position: absolute; top: 99px">April 2027 <button id="next">Next</button><button id="last">30</button></div>
      <button id="save">Save</button>`);
    for (const target of ['#day', '#next', '#last', '#note']) await click(target);
    await type('Ann');
    for (const target of ['#last', '#note', '#save', 'h1']) await click(target);
    await view.press('Tab');
    await click('#last');
    const picked = ['click Day', 'click Next sends', 'click 30 sends'];
    const typed = ['type Note param', 'click 30 sends', 'click Save sends'];
    expect(await steps()).toEqual([...picked, ...typed, 'click Day', 'click 30 sends']);
  });

  test('a click on what a page draws for a field is one on that field', async () => {
    const { click, steps } =
      await record(`<div><b>Lisbon</b><input role="combobox" aria-label="City" style="width: 1px; opacity: 0">
      </div><div style="position: relative"><b>Name</b> <input aria-label="Name" style="pointer-events: none"></div><p>Plain</p>
      <table style="cursor: pointer"><tr><td><input type="checkbox" style="opacity: 0"><td id="row">Baker</table>
      <div onclick="size.focus(); list.hidden = false"><i>Select</i><input id="size" role="combobox" aria-label="Size" style="width: 1px; opacity: 0"></div>
      <div id="list" hidden style="position: absolute"><button>Small</button></div>`);
    for (const text of ['div b', 'div + div b', 'p', '#row', 'i', '#list button']) await click(text);
    expect(await steps()).toEqual(['click City', 'click Baker sends', 'click Size', 'click Small sends']);
  });

  test('a list that the page draws is known without what is chosen in it, and closes by a click on any option', async () => {
    const { log, click, steps } = await record(`<b id="l">Language</b>
      <div role="combobox" tabindex="0" aria-labelledby="l v" aria-controls="langs" aria-expanded="false"
      onclick="langs.hidden = false; this.ariaExpanded = 'true'"><span id="v">English</span></div>
      <ul id="langs" role="listbox" hidden><li role="option" aria-selected="true">English
      <li role="option" aria-selected="false" id="de">Deutsch</ul>`);
    for (const text of ['div', '#de']) await click(text);
    expect(await steps()).toEqual(['click Language [typed value]', 'click Deutsch']);
    expect(log.steps()[2]!.target!.checked).toBe(null);
  });

  test('a click on what only looks like a button is a step, and one on plain text is none', async () => {
    const { click, steps } = await record(`<style>div, label { cursor: pointer }</style><p>Plain</p><div>Room 7</div>
      <label>Quiet <input type="checkbox"></label>`);
    for (const text of ['p', 'div', 'label']) await click(text);
    expect(await steps()).toEqual(['click Room 7 sends', 'click Quiet']);
  });

  test('a click on what nothing marks as a control is a step if the page then sends what nothing else sends', async () => {
    const { log, click, type, steps } =
      await record(`<input aria-label="Note" onchange="send('/note')"><div>Room 7</div>
      <p onclick="send('/ship')">Ship</p><b onclick="send('/seen')">News</b><button onclick="send('/seen')">Close</button>
      <input id="day" aria-label="Day"><i onclick="day.value = 'May 14'; send('/day')">14</i>
      <script>const send = (path) => { const sent = new XMLHttpRequest(); sent.open('POST', path, false); sent.send(); }</script>`);
    for (const text of ['div', 'p']) {
      await click('input');
      await type('Ana');
      await click(text); // this also leaves the field
    }
    for (const text of ['button', 'b', 'i']) await click(text);
    expect(await steps()).toEqual(['type Note param', 'click Ship sends', 'click Close sends', 'select Day param']);
    expect(log.steps().map(isUnlisted)).toEqual([false, false, true, false, false]);
    expect(log.steps()[2]!.request!.url).toMatch(/ship$/);
  });

  test('a click by which a page marks a row as chosen is a step, and one that only leaves a field or closes a notice is none', async () => {
    const { log, click, type, steps } = await record(`<i onclick="className = 'closing'">Saved</i>
      <table><tr onclick="className = 'chosen'"><td>Baker</td></tr>
      <tr onfocusout="className = 'left'"><td><input aria-label="Note"><p>Plain</p></table>`);
    await click('input');
    await type('Ana');
    for (const text of ['p', 'i', 'td']) await click(text);
    expect(await steps()).toEqual(['type Note param', 'click Baker sends']);
    expect(log.steps().map(isUnlisted)).toEqual([false, false, true]);
  });

  test('what is done in a shadow root is a step, and told from its namesake outside', async () => {
    const { view, log, click, type, steps } = await record(`<style>div { cursor: pointer }</style><div>Low</div>
      <p><button>Save</button></p><section></section><article></article>`);
    await view.run(
      `for (const [host, html] of Object.entries({
        section: '<button>Save</button>',
        article: '<select aria-label="Size"><option>Small<option>Large</select>',
      })) document.querySelector(host).attachShadow({ mode: 'open', delegatesFocus: true }).innerHTML = html;
      document.querySelector('article').focus()`,
    );
    await type('L');
    for (const selector of ['div', 'button', 'section']) await click(selector);
    expect(await steps()).toEqual(['select Size param', 'click Low sends', 'click Save sends', 'click Save sends']);
    const told = log.steps().slice(2);
    expect(told.map((step) => [step.target?.role, step.target?.exactOrdinal, asksTeachPermission(step)])).toEqual([
      ['other', 0, true],
      ['button', 0, true],
      ['button', 1, true],
    ]);
  });

  test('a link to a record sends nothing, also where the list is a form', async () => {
    const { loaded, click, steps } = await record('<form><a href="/other">Room 7</a><button>Delete</button></form>');
    await click('a');
    await loaded('/other');
    expect(await steps()).toEqual(['click Room 7']);
  });

  test('what goes or is covered when it is pressed is one click, also in a busy page', async () => {
    const { view, steps } = await record(`<style>[style] { position: fixed; top: 0; height: 40px }</style><script>
      const hold = () => { for (const end = performance.now() + 300; performance.now() < end;); }</script>
      <div role="option" style="left: 0" onmousedown="this.remove(); hold()">Lisbon</div>
      <button style="left: 200px" onmousedown="this.hidden = true; hold()">Day 14</button>
      <div role="option" style="left: 400px" onclick="this.remove()">Porto</div>
      <div role="option" aria-selected="false" style="left: 500px" onmousedown="ariaSelected = true; style.pointerEvents = 'none'">Faro</div>
      <div role="combobox" aria-label="Size" style="left: 600px" onmousedown="list.hidden = false; ariaExpanded = true">Small</div>
      <div id="list" hidden style="height: auto; inset: 0"></div>`);
    const page = await view.debug();
    const clickAt = (x: number) =>
      (['mousePressed', 'mouseReleased'] as const).map((type) =>
        page.send('Input.dispatchMouseEvent', { type, x, y: 20, button: 'left', clickCount: 1 }),
      );
    await Promise.all([20, 220, 420, 520, 620].flatMap(clickAt));
    expect(await steps()).toEqual(['click Lisbon', 'click Day 14 sends', 'click Porto', 'click Faro', 'click Size']);
  });

  test('a button that moves away from the pointer is pressed by the second click only', async () => {
    const { view, click, type, steps } = await record(`<input aria-label="Name" onblur="hint.remove()">
      <p id="hint" style="height: 80px">Too short</p><button>Save</button>`);
    await click('input');
    await type('Ana');
    const { x, y } = await view.run(`document.querySelector('button').getBoundingClientRect().toJSON()`);
    await clickAsPerson(view, x + 5, y + 5); // an agent's would follow the button
    await click('button');
    expect(await steps()).toEqual(['type Name param', 'click Save sends']);
  });

  test('what is dragged, dropped or done by a shortcut is a step, unless nothing comes of it', async () => {
    const { view, steps } = await record(`<style>[style] { position: fixed; top: 0; width: 40px; height: 40px }</style>
      <div style="left: 0" aria-label="Price">P</div><input type="hidden" id="price"><input id="find" aria-label="Find">
      <div style="left: 200px">Plain text</div><button style="left: 400px" onclick="price.value = 0">Send</button><script>
      onmouseup = ({ clientX }) => { if (clientX < 200) price.value = clientX; };
      onkeydown = (event) => {
        if (event.key === '/') find.focus();
        if (['/', '#'].includes(event.key)) event.preventDefault();
      };</script>`);
    const page = await view.debug();
    const mouse = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number) =>
      page.send('Input.dispatchMouseEvent', { type, x, y: 20, button: 'left', buttons: 1, clickCount: 1 });
    const drag = async (from: number, by = 90) => {
      await mouse('mousePressed', from);
      for (const x of [from + 3, from + by]) await mouse('mouseMoved', x);
      await mouse('mouseReleased', from + by);
    };
    for (const x of [20, 220]) await drag(x);
    for (const key of ['x', '#', '/']) {
      await page.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
      await page.send('Input.dispatchKeyEvent', { type: 'keyUp', key });
    }
    const save = { key: 's', windowsVirtualKeyCode: 83, modifiers: 2 }; // which only the browser would do here
    for (const type of ['rawKeyDown', 'keyUp'] as const) await page.send('Input.dispatchKeyEvent', { type, ...save });
    await drag(410, 12); // a click of a hand that still moves
    expect(await steps()).toEqual(['select Price', 'select', 'click Send sends']);
  });

  test('what a page takes out of its field is not lost, nor what is picked without a key', async () => {
    const { view, log, reports, click, type, steps } = await record(`<input id="to" aria-label="To" oninput="
      if (this.value.endsWith(',')) { document.body.append(this.value); this.value = ''; }">
      <input id="tags" aria-label="Tags" onkeydown="if (event.key === ' ') { event.preventDefault(); this.value = ''; }">
      <input id="day" aria-label="Day" type="date"><textarea id="chat" aria-label="Chat"
      onkeydown="if (event.ctrlKey) this.value = ''"></textarea><button>Send</button>`);
    await click('#to');
    await type('vera@example.com,bob@example.com,');
    await click('#tags');
    await type('news ');
    await click('#day');
    await view.press('Backspace');
    await click('#chat');
    await type('Hello');
    const page = await view.debug();
    for (const type of ['rawKeyDown', 'keyUp'] as const)
      await page.send('Input.dispatchKeyEvent', { type, key: 'Enter', modifiers: 2 });
    await click('button');
    const typed = ['type To param', 'type Tags param', 'type Chat param'];
    expect(await steps()).toEqual([...typed, 'select Chat', 'click Send sends']);
    const taken = log.steps().map(({ takenAt }) => takenAt);
    expect(taken).toEqual([undefined, ',', ' ', undefined, undefined, undefined]);
    expect(JSON.stringify(reports)).not.toMatch(/vera|bob|news/i);
  });

  test('what the person takes from the suggestions of a field is not lost', async () => {
    const { view, click, type, steps } = await record(`<input list="fruit" aria-label="Fruit"><input aria-label="Note">
      <input list="fruit" aria-label="Other"><datalist id="fruit"><option>Apple<option>Plum</datalist>`);
    const { left, bottom } = await view.run(`document.querySelector('input').getBoundingClientRect().toJSON()`);
    await clickAsPerson(view, left + 5, bottom - 5);
    await clickAsPerson(view, left + 5, bottom + 10);
    expect(await view.run(`document.querySelector('input').value`)).toBe('Apple');
    await click('input + input');
    const box = await view.run(`document.querySelectorAll('input')[2].getBoundingClientRect().toJSON()`);
    await clickAsPerson(view, box.left + 5, box.bottom - 5);
    await type('lu');
    for (const key of ['ArrowDown', 'Enter']) {
      const page = await view.debug();
      for (const kind of ['rawKeyDown', 'keyUp'] as const)
        await page.send('Input.dispatchKeyEvent', { type: kind, key });
    }
    expect(await view.run(`document.querySelectorAll('input')[2].value`)).toBe('Plum');
    await click('input + input');
    expect(await steps()).toEqual(['type Fruit param', 'type Other param']);
  });

  test('what is written or pressed in a frame is a step that stays with the person, unless it is an editor for a bot, too', async () => {
    const { site } = browser;
    const foreign = site.origin.replace('localhost', '127.0.0.1');
    site.pages['/box'] = '<body style="margin: 0"><textarea style="width: 90px; height: 50px">';
    site.pages['/outer'] = '<body style="margin: 0"><iframe src="/box" style="border: 0">';
    const editor = `srcdoc="<body contenteditable style='height: 90px'>"`;
    const frames: [frame: string, step?: string][] = [
      [`src="/box"`, 'type'],
      [`src="${foreign}/box"`, 'type'],
      [`src="${foreign}/outer"`, 'type'],
      [editor, 'type param'],
      [`${editor} sandbox="allow-scripts"`, 'type'],
      [`${editor} sandbox="allow-same-origin"`, 'type'],
      ['id="written"', 'type param'],
      ['id="designed"', 'type param'],
      [editor.replace('editable', `editable onkeydown='event.preventDefault()'`), 'type'], // writes by itself
      [`srcdoc="<button>Press</button>"`, 'select'],
      [`srcdoc="<input type=checkbox>"`, 'select'],
      [`srcdoc="Plain text"`],
    ];
    const { view, log, type, steps } =
      await record(`<style>iframe, button { position: fixed; top: 0; border: 0; width: 90px }
      </style>${frames.map(([frame], at) => `<iframe ${frame} style="left: ${100 * at}px"></iframe>`).join('')}
      <button style="top: 300px">Next</button><script>
        const [{ document: text }, { document: design }] = [written, designed].map((frame) => frame.contentWindow ?? frame);
        text.open();
        text.write('<body contenteditable style="height: 90px">');
        text.close();
        design.designMode = 'on';</script>`);
    const last = () => log.steps().at(-1)!;
    for (const [at, [, step]] of frames.entries()) {
      const isHeard = async () => {
        if (last().frame) return true;
        await clickAsPerson(view, 100 * at + 15, 15); // the mouse finds a frame only once that has been drawn
        await type('Hi');
        return !step || last().frame;
      };
      await vi.waitUntil(isHeard, { ...soon, interval: 1000 });
      const { id } = last();
      await clickAsPerson(view, 10, 310);
      await vi.waitUntil(() => last().kind === 'click' && last().id !== id, soon);
    }
    expect(await steps()).toEqual(frames.flatMap(([, step]) => [...(step ? [step] : []), 'click Next sends']));
  });

  test('texts written one after the other in editors that are frames, and then in a field, are all kept', async () => {
    const editor = (id: string) => `<iframe id="${id}" srcdoc="<body contenteditable style='height: 90px'>"></iframe>`;
    const { view, type, steps } = await record(`${editor('summary')}${editor('story')}<textarea id="note"></textarea>`);
    for (const id of ['summary', 'story', 'note']) {
      const { x, y } = await view.run(`${id}.getBoundingClientRect().toJSON()`);
      const isEntered = () =>
        clickAsPerson(view, x + 15, y + 15).then(() => view.run(`document.activeElement === ${id}`)); // once it is drawn
      await vi.waitUntil(isEntered, { ...soon, interval: 500 });
      await type('Hello');
    }
    expect(await steps()).toEqual(['type param', 'type param', 'type param']);
  });

  test('a frame is named, and one that is closed before the task begins is told from one that answers a step', async () => {
    const { site } = browser;
    const foreign = site.origin.replace('localhost', '127.0.0.1');
    site.pages['/notice'] = `<body style="margin: 0"><button style="width: 90px; height: 50px"
      onmousemove="parent.postMessage('reached', '*')">Got it</button>`;
    const adopt = vi.spyOn(Connection.prototype, 'adopt');
    onTestFinished(() => adopt.mockRestore());
    const { view, log } =
      await record(`<style>iframe, button { position: fixed; top: 0; border: 0; width: 90px }</style>
      <iframe title="Cookies" src="${foreign}/notice"></iframe>
      <iframe title="Film" src="/notice" style="left: 100px"></iframe>
      <button style="top: 300px">Buy</button><iframe title="Payment" src="/notice" style="left: 200px"></iframe>
      <script>onmessage = ({ data }) => (document.title = data)</script>`);
    const frames = () =>
      log.steps().flatMap(({ frame }) => (frame ? `${frame.name}${frame.isGone ? ' gone' : ''}` : []));
    /** Until it counts: the mouse finds a frame only once that has been drawn. */
    const press = (x: number, seen: string) =>
      vi.waitUntil(
        async () => {
          if (!frames().includes(seen)) await clickAsPerson(view, x, 15);
          return frames().includes(seen);
        },
        { ...soon, interval: 1000 },
      );
    // One press, and none in the page: that would be the person's first deed. So the frame itself gets it: on a busy machine
    // the browser gives the page one of the first events over a new frame, also after others have reached that.
    const notice: Session = adopt.mock.results[0]!.value;
    let x = 10;
    const isReached = async () => {
      await notice.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: ++x % 80, y: 15 });
      return view.run('document.title === "reached"');
    };
    await vi.waitUntil(isReached, soon);
    /** Not before its name is known, which takes a moment on a busy machine. */
    const close = (title: string) => view.run(`document.querySelector('[title="${title}"]').remove()`);
    await clickAsPerson({ debug: async () => notice }, 15, 15);
    await vi.waitUntil(() => frames().includes('Cookies'), soon);
    await close('Cookies');
    await vi.waitUntil(() => frames().includes('Cookies gone'), soon);
    await press(115, 'Film');
    await clickAsPerson(view, 15, 310);
    await press(215, 'Payment');
    await close('Payment');
    await view.run('new Promise((done) => setTimeout(done, 300))'); // longer than the recorder looks away
    expect(frames()).toEqual(['Cookies gone', 'Film', 'Payment']);
  });

  test('a text that was dragged into a box is not lost', async () => {
    const { view, click, steps } = await record('<input aria-label="City"><button>Save</button>');
    const page = await view.debug();
    const { x, y } = await view.run('document.querySelector("input").getBoundingClientRect().toJSON()');
    const data = { items: [{ mimeType: 'text/plain', data: 'Lisbon' }], dragOperationsMask: 1 };
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await page.send('Input.dispatchDragEvent', { type, x: x + 5, y: y + 5, data });
    await vi.waitUntil(() => view.run('document.querySelector("input").value === "Lisbon"'), soon);
    await click('button');
    expect(await steps()).toEqual(['type City param', 'click Save sends']);
  });

  test('what is chosen by the arrow keys is not lost', async () => {
    const { view, click, type, steps } = await record(`<input type="number" aria-label="Beds">
      <input aria-label="City" aria-activedescendant="lisbon">`);
    const page = await view.debug();
    const pressArrow = () =>
      page.send('Input.dispatchKeyEvent', { type: 'keyDown', key: 'ArrowUp', windowsVirtualKeyCode: 38 });
    await click('input');
    await pressArrow();
    await click('[aria-activedescendant]');
    await type('Lis');
    await pressArrow();
    await view.press('Enter');
    expect(await steps()).toEqual(['type Beds param', 'type City param', 'select City param']);
  });

  test('a sign-in, a code in cells and a token are secrets', async () => {
    const { view, log, click, type, steps } = await record(`<form><input aria-label="User">
      <input aria-label="Word" type="password"></form><p>${'<input maxlength="1">'.repeat(3)}</p><input aria-label="Text">`);
    await click('input');
    for (const value of ['tester', 'hunter', 'a', 'b', 'c', 'ghp_madeup']) {
      await type(value);
      await view.press('Tab');
    }
    expect((await steps()).map((step) => step.split(' ').at(-1))).toEqual(Array(6).fill('redacted'));
    expect(log.params()).toEqual([]);
  });

  test('of what is typed into an ordinary form, only a password and what would replace it are secrets', async () => {
    const { view, click, type, steps } = await record(`<form><input aria-label="Phone"><input aria-label="Mail">
      <textarea>Open 9-17</textarea><input aria-label="Key"><input aria-label="Your first pet?">
      <input aria-label="New word" type="password"></form>`);
    await click('input');
    for (const value of ['5550177', 'joao.lima88@club.example', ' 10-12', 'Tr0ub4dor&3', 'Rex']) {
      await type(value);
      await view.press('Tab');
    }
    expect(await steps()).toEqual([
      'type Phone param',
      'type Mail param',
      'type',
      'type Key redacted',
      'type Your first pet? redacted',
    ]);
  });

  test('short values with names of their own are no code, and a number of the person makes no sign-in of a record', async () => {
    const form = (names: string[], more = '') =>
      `<form>${names.map((name) => `<label>${name} <input ${more}></label>`).join('')}</form>`;
    const narrow = 'style="width: 40px"';
    const HIDDEN = 'style="position: absolute; width: 1px; height: 1px; overflow: hidden"';
    const cells = (names: string[]) =>
      `<p>${names.map((name) => `<label><i ${HIDDEN}>${name}</i><input maxlength="1"></label>`).join('')}</p>`;
    const unseen = (names: string[]) =>
      `<p>${names.map((name) => `<label ${HIDDEN} for="${name}">${name}</label><input id="${name}" maxlength="1">`).join('')}</p>`;
    const { view, click, type, steps } = await record(
      [
        form(['Width', 'Height', 'Depth']),
        form(['Qty', 'Qty', 'Qty'], `${narrow} value="1"`),
        form(['Food', 'Service', 'Price'], 'maxlength="1"'),
        form(['Nome', 'E-mail', 'CPF']),
        form(['Digit 1', 'Digit 2', 'Digit 3']),
        form(['Sent to you', '', ''], narrow),
        cells(['Box 1 of 3', 'Box 2 of 3', 'Box 3 of 3']),
        unseen(['First', 'Second', 'Third']),
      ].join(''),
    );
    await click('input');
    for (let count = 0; count < 24; count++) {
      await type('12');
      await view.press('Tab');
    }
    const kinds = (await steps()).map((step) => step.split(' ').at(-1));
    expect(kinds).toEqual([...Array(11).fill('param'), ...Array(13).fill('redacted')]);
  });

  test('a press on bare text that changes a field is told by that field', async () => {
    const { reports, click, steps } =
      await record(`<form><select aria-label="From"><option>20 May<option>21 May</select>
      <input aria-label="Until" readonly><input type="checkbox" aria-label="Breakfast">
      <input aria-label="Word" type="password"></form>
      <p id="a" onmousedown="document.querySelector('select').selectedIndex = 1; this.hidden = true">21</p>
      <p id="b" onclick="document.querySelector('[readonly]').value = '22 May'">22</p>
      <p id="c" onclick="document.querySelector('[type=checkbox]').checked = true">With breakfast</p>
      <p id="d" onclick="document.querySelector('[type=password]').value = 'made-up'">Make one up</p>`);
    for (const text of ['#a', '#b', '#c', '#d']) await click(text);
    expect(await steps()).toEqual([
      'select From param',
      'select Until param',
      'click Breakfast',
      'select Word redacted',
    ]);
    expect(reports.at(-1)).toMatchObject({ event: { echo: [] } });
  });

  test('a field is clicked also where its calendar opens below the pointer, and takes the click', async () => {
    const { click, steps } =
      await record(`<input id="day" aria-label="Day" readonly onfocus="days.hidden = false" onclick="title = 'clicked'">
      <div id="days" hidden style="position: absolute; top: 0; left: 0; padding: 90px"><button id="last">30</button></div>`);
    for (const target of ['#day', '#last']) await click(target);
    expect(await steps()).toEqual(['click Day', 'click 30 sends']);
  });

  test('a list is clicked also where it opens as the pointer goes down, and keeps the mouse from the page', async () => {
    const { click, steps } = await record(`<button id="size" role="combobox" aria-label="Size" aria-expanded="false"
      onpointerdown="event.preventDefault(); ariaExpanded = true; document.body.inert = true; sizes.showPopover()"></button>
      <script>document.documentElement.append(Object.assign(document.createElement('ul'), { id: 'sizes', popover: 'manual',
        innerHTML: '<li role="option" id="small">Small' }))</script>`);
    for (const target of ['#size', '#small']) await click(target);
    expect(await steps()).toEqual(['click Size', 'click Small']);
  });

  test('what is pressed before a day is picked stays a step: no page tells whether it only opened the calendar', async () => {
    const { click, steps } = await record(`Guests <b id="guests">2</b>
      <button id="more" type="button" onclick="guests.textContent = 3">+</button>
      <select id="day" aria-label="Day"><option>1 May<option>2 May<option>3 May</select><div id="calendar"></div>
      <script>const show = (court) => { calendar.innerHTML = '<b>Court ' + court + ', May</b><p onclick="day.selectedIndex++">next</p>' +
        '<button type="button" onclick="show(2)">Court 2</button>'; }; show(1);</script>`);
    for (const target of ['#more', '#calendar p', '#calendar button', '#calendar p']) await click(target);
    expect(await steps()).toEqual(['click + sends', 'select Day param', 'click Court 2 sends', 'select Day param']);
  });

  test('bare text names the fields of a record, and no code that was sent', async () => {
    const digitsIn = async (html: string, digits = '5550177') => {
      const { view, log, click, type, steps } = await record(`<form>${html}</form>`);
      await click('input');
      await view.run(`document.querySelector('input').select()`);
      await type(digits);
      await click('b');
      return [(await steps())[0]?.split(' ').at(-1), ...log.params().map(({ name }) => name)];
    };
    const ofGuest = 'Telephone: <input>, second: <input><br>Fax: <input><br>Mail: <input> <input><b>Beside</b>';
    expect(await digitsIn(ofGuest)).toEqual(['param', 'telephone']);
    expect(await digitsIn('We have sent you a message: <input><b>Beside</b>')).toEqual(['redacted']);
    const ofYear = 'Born: <select></select>/<input value="19"><b>Beside</b>';
    expect(await digitsIn(ofYear, '1985')).toEqual(['param', 'born']);
    const refusedBefore = '<label>Code <input value="12345"></label><b>Beside</b>';
    expect(await digitsIn(refusedBefore, '123456')).toEqual(['redacted']);
    for (const asked of ['autenticação', 'confirmação'])
      expect(await digitsIn(`<label>Insira o código de ${asked} <input></label><b>Beside</b>`)).toEqual(['redacted']);
  });

  test('a hostile page adds no step and hides none, also after it has written itself anew', async () => {
    const { view, click, steps } = await record('<p>Soon');
    await view.run(
      `document.open(); document.write('<input aria-label="Box"><button>Mine</button><p style="height: 5000px">'); document.close();`,
    );
    await view.run(`addEventListener('click', (event) => event.stopImmediatePropagation(), true);
      const box = document.querySelector('input');
      box.focus();
      box.dispatchEvent(new KeyboardEvent('keydown', { key: 'a', bubbles: true }));
      document.execCommand('insertText', false, 'planted');
      box.blur();
      document.querySelector('button').click();
      scrollTo(0, 3);`);
    expect(await view.run('typeof reportToApp + typeof recorder')).toBe('undefinedundefined');
    await click('button');
    expect(await steps()).toEqual(['click Mine sends']);
  });

  test('a recording that ends at a question of the page leaves the mouse to other windows of its account', async () => {
    const { site, window } = browser;
    site.pages['/desk'] = '<button onclick="document.title += 1">Press</button>';
    const desk = await window.addView({ profile: profileOf('shop') });
    onTestFinished(() => desk.close());
    await desk.place({ x: 0, y: 0, width: 900, height: 600 }, true);
    await desk.load(`${site.origin}/desk`);
    await desk.capture();
    const { view, click, steps } = await record(`<button onclick="confirm('Sure?')">Send</button>`);
    void click('button');
    await vi.waitUntil(() => view.question, soon);
    expect(await steps()).toEqual(['click Send sends']);
    void desk.click(20, 20);
    await vi.waitUntil(() => desk.title === '1', soon);
  });

  test('links stay in the window and on the web; a toggle that saves sends', async () => {
    const { windows, log, click, steps } =
      await record(`<p><input type="checkbox" aria-label="Alerts" onclick="fetch('/set', { method: 'POST' })">
      <p><a id="a" href="about:blank">Blank</a><p><a id="b" href="file:///etc/hostname">File</a><form><a id="c" href="/other" target="_blank">Other</a></form>`);
    await click('input');
    await vi.waitUntil(() => log.steps()[1]?.sends, soon);
    for (const link of ['#a', '#b', '#c']) await click(link);
    await vi.waitUntil(() => log.steps().at(-1)?.navigates, soon);
    expect(windows.map(({ url }) => new URL(url).pathname)).toEqual(['/other']);
    expect(await steps()).toHaveLength(4);
    expect(log.steps().at(-1)).toMatchObject({ target: { name: 'Other' }, navigates: true });
  });

  test('what is sent into a new window arrives there once, with its data, and what is done there is recorded', async () => {
    const { site } = browser;
    site.pages['/order'] = '<title>Ordered</title><button onclick="window.close()">Done</button>';
    const { view, windows, log, steps } = await record(`<form action="/order" method="post" target="_blank">
      <input name="item" value="Chair"></form><a href="#" onclick="document.forms[0].submit()">Order</a>
      <p><button onclick="print()">Invoice</button><p><button onclick="window.open('/order')">Look</button><script>
      const print = () => open('').document.write('<button onclick="window.close()">Print</button>')</script>`);
    const click = async (page: View, selector: string) => {
      const place = `document.querySelector('${selector}')?.getBoundingClientRect().toJSON()`;
      const { x, y } = await vi.waitUntil(() => page.run(place).catch(() => null), soon);
      await page.capture();
      await clickAsPerson(page, x + 5, y + 5);
    };
    for (const [count, opens] of ['a', 'p button', 'p + p button'].entries()) {
      await click(view, opens);
      await vi.waitUntil(() => windows[count], soon);
      await click(windows[count]!, 'button');
      await vi.waitUntil(() => windows[count]!.closed, soon);
    }
    const shown = ['Order', 'Done', 'Invoice', 'Print', 'Look', 'Done'];
    expect(await steps()).toEqual(shown.map((name) => `click ${name} sends`));
    expect(
      log
        .steps()
        .slice(-2)
        .map(({ page }) => new URL(page).pathname),
    ).toEqual(['/task', '/order']);
    const ordered = site.requests.filter(({ path }) => path === '/order');
    expect(ordered.map(({ method, form }) => [method, form.get('item')])).toEqual([
      ['POST', 'Chair'],
      ['GET', null],
    ]);
  });
});
