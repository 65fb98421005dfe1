import { readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { Frame } from '../../src/runtime/frame.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from './startBrowser.ts';
import { webOver } from './webOver.ts';

describe.skipIf(lacks('certificates'))('bots on real pages', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  const act = (list: any, name: string, action: string, more: object = {}) =>
    it.call('page_act', { ...it.aim(list, name), action, ...more });
  const read = (page: string) => it.call('page_read', { url: browser.site.origin + page });
  const controlsOf = ({ page }: { page: string }) => page.split('\n').filter((line) => line.startsWith('#'));

  test('controls are named by what the page wrote, never by what was typed, and secrets are refused', async () => {
    const list = await it.list(
      '/kinds',
      `<label>Email <input value="hunter2"></label><input type="password" role="button" title="Key" value="hunter2">
    <input placeholder="Masked" style="-webkit-text-security: disc"><div><span>sen</span><span>ha</span></div><input title="x">
    <a href="/">Forgot your password?</a><input title="Login"><input type="submit" value="Send">
    <textarea>hunter2</textarea><div contenteditable aria-label="Wrapper"><input aria-label="Inner"></div>
    <p contenteditable aria-label="Editor">hunter2</p><button disabled>${'long '.repeat(60)}</button>
    <button style="opacity: 0">Unseen</button><select title="Senha"><option>hunter2</select>
    <input title="Country" role="combobox" autocomplete="new-password"><input title="Tag" type="select-one">
    <input title="Number" role="combobox" autocomplete="cc-number">`,
    );
    const never = '— Halvek Evu will never type here';
    expect(controlsOf(list).map((line) => line.replace(/^#\d+ /, ''))).toEqual([
      'textbox "Email" (text) [text hidden]',
      `textbox "Key" (password) ${never}`,
      `textbox "Masked" (text) ${never}`,
      `textbox "x" (text) ${never}`,
      'link "Forgot your password?"',
      'textbox "Login" (text) [empty]',
      'button "Send" (submit)',
      'textbox "" [text hidden]',
      'textbox "Inner" (text) [empty]',
      'textbox "Editor" [text hidden]',
      expect.stringMatching(/^button "(long ){22}[^"]{10}" \[disabled\]$/),
      'select "Senha"',
      'textbox "Country" (text) [empty]',
      'textbox "Tag" (text) [empty]',
      `textbox "Number" (text) ${never}`,
    ]);
    for (const name of ['Key', 'Masked', 'x'])
      expect(await act(list, name, 'type', { text: 'x' })).toMatchObject({ code: 'web/password-field' });
    expect((await act(list, 'Email', 'type', { text: 'a\nb' })).message).toContain('NOTHING was typed');
    await act(list, 'Editor', 'type', { text: 'Olá\nmundo', replace: true });
    expect(await it.inPage('document.querySelector("p").innerText')).toBe('Olá\nmundo');

    browser.site.pages['/draft'] = '<h1>Notes</h1><div>Before <b contenteditable>hunter2</b> after</div><p>End</p>';
    expect((await read('/draft')).page).toContain(
      '[text]\nNotes\nBefore [a box the user types into — contents withheld by Halvek Evu] after\n\nEnd\n<',
    );
  });

  test('a control that nothing names comes with the words beside it', async () => {
    const list = await it.list(
      '/unnamed',
      `<form>Client: surname: <input type="hidden" name="a"><input>, name: <input> <input>; From <a href="/">Help</a> <select><option>1</select>
      <div><div><span>Subject:</span><i hidden>Old</i></div><div><input></div></div><div>Note<div contenteditable>hunter2</div></div><div contenteditable>hunter2 <input></div>
      <table><tr><th>Item<th>Price</tr><tr><td><input><td><input></table>
      <table><tr><td>City *<td><input></table><input type="checkbox"> Remember<br><input type="radio"> Never
      <div>Queue:</div><div><button type="button" role="combobox">Support</button></div></form>`,
    );
    expect(controlsOf(list).map((line) => /(?<=\[beside ")[^"]*/.exec(line)?.[0])).toEqual([
      'Client: surname',
      'name',
      undefined,
      undefined,
      'From',
      'Subject',
      'Note',
      undefined,
      'Item',
      'Price',
      'City',
      'Remember',
      'Never',
      'Queue',
    ]);
    const found = await it.call('page_elements', { query: 'surname' });
    expect(controlsOf(found)).toEqual(['#0 textbox "" [beside "Client: surname"] (text) [empty]']);
  });

  test('controls of one name come with what tells whose each is, and others with nothing', async () => {
    const rows = ['Ana Costa', 'Bob Lee'].map(
      (who) => `<tr><td><a href="/${who[0]}">${who}</a><td>Member<td><button>Edit</button><button>Delete</button>`,
    );
    const terms = 'The general terms and conditions of this club for its members: ';
    const list = await it.list(
      '/members',
      `<a href="/">Home</a><table>${rows.join('')}</table><a href="/">Home</a><button>Add</button>
      <ul>${['spring', 'summer'].map((season) => `<li>${terms}${season} <button>Read</button>`).join('')}</ul>`,
    );
    expect(controlsOf(list).map((line) => line.replace(/^#\d+ \w+ /, ''))).toEqual([
      '"Home"',
      '"Ana Costa"',
      '"Edit" [beside "Ana Costa Member"]',
      '"Delete" [beside "Ana Costa Member"]',
      '"Bob Lee"',
      '"Edit" [beside "Bob Lee Member"]',
      '"Delete" [beside "Bob Lee Member"]',
      '"Home"',
      '"Add"',
      '"Read" [beside "spring"]',
      '"Read" [beside "summer"]',
    ]);
    expect(controlsOf(await it.call('page_elements', { query: 'bob' }))).toHaveLength(3);

    const heads = await it.list(
      '/heads',
      `<table><tr><th>Key<th>Value${['Host', 'Port'].map((key) => `<tr><td>${key}<td><button>Edit</button>`).join('')}</table>`,
    );
    expect(controlsOf(heads)).toEqual(['#0 button "Edit" [beside "Host"]', '#1 button "Edit" [beside "Port"]']);
  });

  test('a control that is only a picture comes with what the page calls that, and with whose it is', async () => {
    const icon = (name: string) =>
      `<i class="fa fa-${name}" style="display: inline-block; width: 16px; height: 16px"></i>`;
    const rows = ['Ana Costa', 'Bob Lee'].map(
      (who) => `<tr><td>${who}<td><button>${icon('edit')}</button><button>${icon('trash')}</button>
        <td><span style="cursor: pointer">${icon('copy')}</span><a href="#"><img src="/files/print.png?v=2"></a>`,
    );
    const list = await it.list('/icons', `<table>${rows.join('')}</table>`);
    expect(controlsOf(list).map((line) => line.replace(/^#\d+ /, ''))).toEqual(
      ['Ana Costa', 'Bob Lee'].flatMap((who) => [
        `button "" [icon "fa-edit"] [beside "${who}"]`,
        `button "" [icon "fa-trash"] [beside "${who}"]`,
        `clickable "" [icon "fa-copy"] [beside "${who}"]`,
        `link "" [icon "print"] [beside "${who}"]`,
      ]),
    );
    expect(controlsOf(await it.call('page_elements', { query: 'trash' }))).toHaveLength(2);
  });

  test('options and days are listed that say only whether they are chosen, or what they are called', async () => {
    const list = await it.list(
      '/options',
      `<div aria-selected="false">Porto</div><span aria-label="March 12" tabindex="-1">12</span>
      <span aria-label="Help" tabindex="0">?</span><div aria-label="Main" tabindex="-1">All</div>`,
    );
    expect(controlsOf(list)).toEqual(['#0 button "Porto"', '#1 button "March 12"']);
  });

  test('what only looks as if it could be clicked is listed once, and no panel, decoration or box around a control', async () => {
    const row = 'style="display: flex; gap: 200px"';
    const list = await it.list(
      '/looks',
      `<style>.p { cursor: pointer } i { display: inline-block; width: 20px; height: 20px }</style>
      <i class="p" title="Pause"></i><i class="p"></i><i title="Online"></i><i title="Settings" style="user-select: none">&nbsp;</i>
      <ul class="p"><li ${row}>Film one <button onclick="document.title += 'played'">Play</button> 45 %<li><b>Film two</b></ul>
      <div class="p"><a href="/">Read</a> more</div><div class="p"><button>Save</button></div><label class="p"><input type="checkbox">Agree</label>
      <div class="p"><span onclick="1">Bold</span><span onclick="1">Italic</span></div><div class="p"><input type="checkbox" id="all"> <label for="all">All</label></div>
      <h2 class="p">Details <b>now</b></h2><div class="p"><a>►</a> Trips</div><a class="p">Next</a><div role="row" tabindex="0">Ana</div><div role="grid"><div role="row" tabindex="-1">Bob</div></div><pre tabindex="0">Text</pre>
      <i class="p"></i><a href="/" role="treeitem" aria-expanded="false">Folder</a><table><td data-date="1">10<td data-date="2" class="disabled">11</table>
      <main class="p" style="height: 900px"><p>A panel</p></main>`,
    );
    expect(controlsOf(list).map((line) => line.replace(/^#\d+ /, ''))).toEqual([
      'clickable "Pause"',
      'clickable "Settings"',
      'clickable "Film one 45 %"',
      'button "Play"',
      'clickable "Film two"',
      'link "Read"',
      'button "Save"',
      'checkbox "Agree" (checkbox) [not checked]',
      'clickable "Bold"',
      'clickable "Italic"',
      'checkbox "All" (checkbox) [not checked]',
      'clickable "Details now"',
      'clickable "Trips"',
      'clickable "►"',
      'clickable "Next"',
      'clickable "Ana"',
      'clickable "Bob"',
      'clickable "" [beside "Folder"]',
      'link "Folder"',
      'clickable "10"',
    ]);
    await it.inPage(`document.querySelector('li').onclick = () => (document.title += 'opened')`);
    await act(list, 'Film one 45 %', 'click');
    expect(await it.inPage('document.title')).toBe('opened');

    const everywhere = await it.list('/everywhere', '<body style="cursor: pointer"><p>Text</p><button>Go</button>');
    expect(controlsOf(everywhere)).toEqual(['#0 button "Go"']);

    const size = await it.list(
      '/size',
      `<div id="size" style="cursor: pointer; position: relative" onclick="
          event.target.id ? (menu.hidden = false) : (document.title = event.target.innerText); event.target.id || (menu.hidden = true)">Size
        <div id="menu" style="position: absolute; top: 100%" hidden><div>
          <div>Small</div><div>Large</div><div><a href="/">Other</a></div><div>Own <button>Remove</button></div><label><input type="checkbox">Wide</label>
          <div style="position: relative">More<ul style="position: absolute; left: 100%; top: 0"><li>Long<li>Short</ul></div></div></div></div>`,
    );
    expect(controlsOf(size)).toEqual(['#0 clickable "Size"']);
    const sizes = await act(size, 'Size', 'click');
    expect(controlsOf(sizes).map((line) => line.replace(/^#\d+ /, ''))).toEqual([
      'clickable "Small"',
      'clickable "Large"',
      'link "Other"',
      'clickable "Own"',
      'button "Remove"',
      'checkbox "Wide" (checkbox) [not checked]',
      'clickable "More Long Short"',
      'clickable "Long"',
      'clickable "Short"',
    ]);
    await act(sizes, 'Large', 'click');
    expect(await it.inPage('document.title')).toBe('Large');

    // Many a table has rows and cells that take the keyboard, and shows a hand on the row below the pointer.
    const cells = ['Ana', 'Lisbon'].map((text) => `<b role="gridcell" tabindex="-1">${text}</b>`).join('');
    const table = await it.list(
      '/table',
      `<style>[role=row]:hover { cursor: pointer }</style><div role="grid"><div role="row" tabindex="0">${cells}</div></div>`,
    );
    for (const page of [table, await act(table, 'Lisbon', 'click')])
      expect(controlsOf(page)).toEqual(['#0 clickable "Ana"', '#1 clickable "Lisbon"']);
  });

  test('cells of a grid are listed that do something, and a second click opens one to be written', async () => {
    const cell = (text: string, how = '') => `<td role="gridcell" ${how}>${text}</td>`;
    const row = [
      cell('Pears'),
      cell('20', 'tabindex="-1"'),
      cell('40', 'tabindex="-1" aria-readonly="true"'),
      cell('<button>Move</button>', 'aria-labelledby="moves"'),
      cell('<a id="day">March 10</a> <a href="/">Lunch</a>', 'aria-labelledby="day"'),
    ].join('');
    const more = Array.from({ length: 1000 }, (_, at) => `<tr role="row">${cell(`x${at}`, 'tabindex="-1"')}`).join('');
    const list = await it.list(
      '/grid',
      `<p id="moves">Moves</p><table role="grid"><tr role="row">${row}${more}</table><button>Save</button><output>3</output> online<script>
        ondblclick = ({ target }) => (target.innerHTML = '<input aria-label="Price">');
      </script>`,
    );
    expect(controlsOf(list).slice(0, 3)).toEqual(['#0 clickable "20"', '#1 button "Move"', '#2 clickable "March 10"']);
    expect((await it.call('page_elements', { query: 'Save' })).page).toContain('#0 button "Save"');
    await it.inPage('scrollTo(0, document.body.scrollHeight)');
    expect((await it.call('page_elements', { query: 'x999' })).page).toContain('#0 clickable "x999"');
    const clicked = await act(await it.list('/grid'), '20', 'click');
    expect(clicked.page).not.toContain('Price');
    await it.inPage('document.querySelector("output").value = 4');
    expect((await act(clicked, '20', 'click')).page).toContain('textbox "Price"');
    const sheet = await it.list(
      '/sheet',
      `<div tabindex="1"><table><tr><td>1<td data-x="0" data-y="0">30</table></div><script>
        ondblclick = ({ target }) => (target.innerHTML = '<input aria-label="Price">');
      </script>`,
    );
    expect((await act(await act(sheet, '30', 'click'), '30', 'click')).page).toContain('textbox "Price"');
    // Many hear only two presses that come soon after each other. What a single one changes gets no other.
    const timed = await it.list(
      '/timed',
      `<div role="grid" tabindex="0">${['Price', 'Free', 'Buy'].map((text) => `<div role="row"><b role="gridcell" tabindex="-1">${text}</b></div>`).join('')}</div>
      <p></p><script>
        const [row, count] = ['[role=row]', 'p'].map((one) => document.querySelector(one));
        const [price, seat, buy] = document.querySelectorAll('b');
        let last = -1000;
        price.onfocus = seat.onfocus = () => document.querySelector('div').focus();
        row.onclick = () => {
          row.ariaSelected = price.ariaSelected = row.ariaSelected !== 'true';
          count.innerText = row.ariaSelected === 'true' ? '1 row selected' : '';
        };
        price.onmouseup = ({ timeStamp }) => {
          if (timeStamp - last < 500) price.innerHTML = '<input aria-label="New price">';
          last = timeStamp;
        };
        seat.onclick = () => (seat.innerText = seat.innerText === 'Free' ? 'Taken' : 'Free');
        buy.onclick = () => setTimeout(() => document.body.append(' Bought'), 50);
      </script>`,
    );
    const chosen = await act(timed, 'Price', 'click');
    expect(chosen.page).not.toContain('New price');
    const opened = await act(chosen, 'Price', 'click');
    expect(opened.page).toContain('textbox "New price"');
    const taken = await act(opened, 'Free', 'click');
    const freed = await act(taken, 'Taken', 'click');
    expect(freed.page).toContain('"Free"');
    const bought = () => it.inPage('document.body.innerText.match(/Bought/g)?.length');
    await act(freed, 'Buy', 'click');
    await expect.poll(bought).toBe(1); // a bot that has not read it could not press the same again
    await act(await it.call('page_elements'), 'Buy', 'click');
    await expect.poll(bought).toBe(2);
    const menu = await it.list(
      '/menu',
      `<div role="grid" tabindex="0"><b role="gridcell" tabindex="-1" onclick="cart.title++; setTimeout(() => (cart.value = cart.title), 1000)">Tea</b></div>
      <output id="cart">0</output>`,
    );
    await act(menu, 'Tea', 'click');
    await vi.waitUntil(() => it.inPage('cart.value === "1"'), 5000);
    await act(await it.call('page_elements'), 'Tea', 'click');
    expect(await it.inPage('cart.title')).toBe('2');
  });

  test('a control in a part that the page does not draw is not listed, though a box is shown around it', async () => {
    const list = await it.list(
      '/closed',
      ['<input role="combobox">', '<input type="checkbox">', '<input type="file">']
        .map((field) => `<div>Closed <span hidden>${field}</span></div>`)
        .join(''),
    );
    expect(controlsOf(list)).toEqual([]);
  });

  test('a button is called what the browser calls it, without what was typed', async () => {
    const named = {
      Submit: '<input type="submit">',
      Search: '<input type="image" alt="Search">',
      'Delete Row 1':
        '<button aria-label="Delete" aria-labelledby="it row" id="it">x</button><b id="row" hidden>Row 1</b>',
      'Save all': '<button><i hidden>Wait</i><i aria-hidden="true">*</i><div>Save</div><div>all</div></button>',
      Close: '<button><svg aria-label="Close"></svg></button>',
      Remove: '<b>Ana</b><button title="Remove"><img></button>',
      Use: '<button aria-labelledby="box">Use</button><p id="box" contenteditable>hunter2</p>',
    };
    const names = controlsOf(await it.list('/named', Object.values(named).join(''))).map((line) => line.split('"')[1]);
    expect(names).toEqual([...Object.keys(named), '']);
  });

  test('a field that the page makes a button of keeps its text to itself', async () => {
    await it.list(
      '/turned',
      `<form><input type="password"><input type="password" value="hunter2"><input type="submit" value="Go"></form>`,
    );
    await it.inPage(`{
      const [typed, filled] = document.querySelectorAll('input');
      typed.focus();
      document.execCommand('insertText', false, 'hunter2'); // as the person's keys do
      typed.remove(); // where nobody sees it change
      typed.type = filled.type = 'button';
      document.forms[0].prepend(typed);
    }`);
    expect(controlsOf(await it.call('page_elements'))).toEqual([
      '#0 button "" (button)',
      '#1 button "" (button)',
      '#2 button "Go" (submit)',
    ]);
  });

  test('a field that nobody can type into shows what it holds, unless somebody has typed it', async () => {
    await it.list(
      '/fixed',
      `<input aria-label="Day" readonly value="20 January"><textarea aria-label="Sum" disabled>€ 50</textarea>
      <input aria-label="Password hint" readonly value="hunter2"><input aria-label="Diary">`,
    );
    await it.inPage(`{
      const diary = document.querySelector('[aria-label=Diary]');
      diary.focus();
      document.execCommand('insertText', false, 'I shall sell the house'); // as the person's keys do
      diary.readOnly = true;
    }`);
    expect(controlsOf(await it.call('page_elements')).map((line) => line.replace(/.*\) ?/, ''))).toEqual([
      'holds "20 January"',
      '#1 textbox "Sum" [disabled] holds "€ 50"',
      '— Halvek Evu will never type here',
      '[text hidden]',
    ]);
  });

  test('a list that the page draws shows what is chosen in it, and no hint', async () => {
    const list = await it.list(
      '/chosen',
      `<style>.box { border: 1px solid; input { border: 0 } }</style>
      <label for="size">Size</label> <button id="size" role="combobox">Large</button>
      <label for="city">City</label><div class="box"><b>Gent</b> <input id="city" role="combobox"></div>
      <label for="day">Day</label><div><input id="day" role="combobox"><p>On weekdays only</p></div>
      <table><tr><td>Lamp<td><input role="combobox" aria-label="Colour">
        <tr><td>Desk<td><div class="box"><input role="combobox" aria-label="Wood"></div></table>
      <button role="combobox" aria-label="Owner: Ann">Ann</button>
      <div role="combobox" aria-label="Room">Suite <svg aria-label="Open"></svg></div>`,
    );
    expect(controlsOf(list)).toEqual([
      '#0 select "Size" holds "Large"',
      '#1 textbox "City" (text) holds "Gent"',
      '#2 textbox "Day" (text) [empty]',
      '#3 textbox "Colour" (text) [empty]',
      '#4 textbox "Wood" (text) [empty]',
      '#5 select "Owner: Ann"',
      '#6 select "Room" holds "Suite"',
    ]);
  });

  test('the days of a calendar stand below their month, and are others in the next one', async () => {
    const days = (name: string) =>
      `<table id="${name}" style="float: left"><tr>${Array.from({ length: 31 }, (_, at) => `${at % 7 ? '' : '<tr>'}<td><button>${at + 1}</button>`).join('')}</table>`;
    const page = `<p>Since May 2019</p><div><b style="float: left; width: 300px">December <i>2026</i></b><b>January 2027</b></div>
      <div style="clear: left">${days('one')}<div style="float: left; width: 100px">.</div>${days('two')}</div>
      <p style="clear: left"><a href="/?1">1</a> <a href="/?2">2</a>`;
    const list = await it.list('/calendar', page);
    const headings = list.page.match(/under .*:\n.*/g);
    expect(headings).toEqual(['under "December 2026":\n#0 button "1"', 'under "January 2027":\n#31 button "1"']);
    await it.inPage(`document.querySelectorAll('b')[0].textContent = 'October 2026'`);
    expect(await act(list, '20', 'click')).toMatchObject({ code: 'web/stale-page' });
    const later = await it.call('page_elements', { query: '20' });
    expect(later.page).toContain('under "October 2026":\n#0 button "20"');

    const lists = `<select><option>Mar<option selected>Apr</select><select><option>2026<option>2027</select>`;
    expect((await it.list('/picker', lists + days('one'))).page).toContain('under "Apr 2026":\n#2 button "1"');
  });

  test('a frame of the site is read, and any other is told of', async () => {
    const { site } = browser;
    site.pages['/mail'] = '<p>Dear Ana,</p><p>see you</p><iframe srcdoc="<p contenteditable>hunter2</p>"></iframe>';
    const page = `<button>Reply</button><iframe title="Message" src="/mail" style="width: 500px; height: 200px"></iframe>
      <button>Next</button><iframe title="Advert" src="${site.otherSite}/mail"></iframe>
      <iframe title="Answer" srcdoc="<body contenteditable>hunter2"></iframe><iframe src="/mail" hidden></iframe>`;
    const list = await it.list('/inbox', page);
    expect(list.page.match(/^(#|\[frame).*/gm)).toEqual([
      '#0 button "Reply"',
      `[frame: not shown] "Message" → ${site.origin}/mail`,
      '#1 button "Next"',
      '[frame: not shown] "Advert"',
      '#2 textbox "Answer" [text hidden]',
    ]);
    await act(list, 'Answer', 'type', { text: '\nsoon\nAda' });
    const after = await act(list, 'Answer', 'type', { text: 'See you', replace: true });
    expect(controlsOf(after).at(-1)).toBe('#2 textbox "Answer" holds "See you"');
    const note = await it.list('/note', '<iframe title="Note" srcdoc="<textarea></textarea>"></iframe>');
    expect(note.page).toContain('[frame: a text editor] "Note"');
    const WITHHELD = '[a box the user types into — contents withheld by Halvek Evu]';
    expect((await read('/inbox')).page).toContain(
      `Reply\nDear Ana,\n\nsee you\n\n${WITHHELD}\nNext\n[frame: not shown]\n${WITHHELD}\n<`,
    );
  });

  test('a bot is told for which fields the browser does not send a form, as a person is in a bubble', async () => {
    const list = await it.list(
      '/strict',
      '<form action="/sent"><input aria-label="Name" required><input aria-label="Mail" type="email"><button>Send</button></form>',
    );
    const typed = await act(list, 'Mail', 'type', { text: 'ada' });
    expect(controlsOf(await act(typed, 'Send', 'click'))).toEqual([
      '#0 textbox "Name" (text) [empty] [the browser does not accept this: it is required]',
      '#1 textbox "Mail" (email) holds "ada" [the browser does not accept this]',
      '#2 button "Send"',
    ]);
  });

  test('text goes behind what a field holds; a field with a calendar, a clock or a handle takes such values only, and a locked one nothing', async () => {
    const list = await it.list(
      '/filled',
      `<textarea aria-label="Draft">See you</textarea><p contenteditable aria-label="Post">See you</p>
      <input type="date" aria-label="Day" onchange="document.title += this.value"><input readonly aria-label="Locked">
      <input type="time" aria-label="At"><input type="range" aria-label="Loudness" min="0" max="10" value="2" style="opacity: 0">`,
    );
    expect(
      controlsOf(list)
        .slice(0, 4)
        .map((line) => line.replace(/.*"/, '')),
    ).toEqual([...Array(2).fill(' [text hidden]'), ' (date) [empty]', ' (text) [empty]']);
    await act(list, 'Draft', 'type', { text: ' soon,\nAda' });
    await act(list, 'Post', 'type', { text: ' soon' });
    it.web.setGrant('bob', it.accountId, 'always');
    expect(controlsOf(await it.call('page_elements', {}, 'bob'))[0]).toBe('#0 textbox "Draft" [text hidden]');
    expect(
      await it.inPage('[document.querySelector("textarea").value, document.querySelector("p").innerText]'),
    ).toEqual(['See you soon,\nAda', 'See you soon']);
    expect((await act(list, 'Day', 'type', { text: '24/12/2026' })).message).toContain('YYYY-MM-DD');
    expect(await act(list, 'Locked', 'type', { text: 'x' })).toMatchObject({ code: 'web/not-actionable' });
    await act(list, 'Day', 'type', { text: '2026-12-24' });
    expect(await it.inPage('document.title')).toBe('2026-12-24');
    await act(list, 'At', 'type', { text: '09:30' });
    expect((await act(list, 'Loudness', 'type', { text: '12' })).message).toContain('within the limits');
    await act(list, 'Loudness', 'type', { text: '7' });
    expect(
      await it.inPage('[...document.querySelectorAll("[type=time],[type=range]")].map(({ value }) => value)'),
    ).toEqual(['09:30', '7']);
  });

  test('a bot chooses from a list by the words of an option', async () => {
    const list = await it.list(
      '/lists',
      `<select aria-label="Country" onchange="document.title += this.value"><option value=""></option><option value="br">Brazil
        <option value="pt">Portugal<option disabled>Atlantis</select>
      <select multiple aria-label="Rights" onchange="document.title += '!'"><option selected>Read<option>Write<option>Sign</select>
      <div role="combobox" aria-label="City" tabindex="0">Any</div>
      <button aria-haspopup="listbox" aria-label="Team">Sales</button>
      <select aria-label="Day"><option value="2027-01-30">Jan 30<option value="2027-01-31">Jan 31</select>`,
    );
    expect(controlsOf(list)).toEqual([
      '#0 select "Country" [chosen: ""] options: "", "Brazil", "Portugal"',
      '#1 select "Rights" [takes several; chosen: "Read"] options: "Read", "Write", "Sign"',
      '#2 select "City" holds "Any"',
      '#3 select "Team" holds "Sales"',
      '#4 select "Day" [chosen: "Jan 30"] options: "Jan 30", "Jan 31"',
    ]);
    const choose = (name: string, text: string, more = {}) => act(list, name, 'type', { text, ...more });
    expect(controlsOf(await choose('Country', 'portugal'))[0]).toContain('[chosen: "Portugal"]');
    expect(controlsOf(await choose('Rights', 'Write'))[1]).toContain('chosen: "Read", "Write"]');
    expect(controlsOf(await choose('Rights', 'Sign', { replace: true }))[1]).toContain('chosen: "Sign"]');
    expect(controlsOf(await choose('Day', '2027-01-31'))[4]).toContain('[chosen: "Jan 31"]');
    expect(await it.inPage('document.title')).toBe('pt!!');
    expect(controlsOf(await choose('Country', ''))[0]).toContain('[chosen: ""]');
    expect((await act(list, 'Country', 'type')).message).toContain('give `text`');
    expect((await act(list, 'Rights', 'click')).message).toContain('NOT clicked');
    for (const [name, text] of [
      ['Country', 'Atlantis'],
      ['Country', 'Port'],
      ['City', 'Any'],
    ] as const)
      expect((await choose(name, text)).message).toContain('NOTHING was chosen');
  });

  test('a control that a page hides to draw its own is listed, and clicked on its label', async () => {
    const list = await it.list(
      '/drawn',
      `<input type="checkbox" id="news" style="position: absolute; opacity: 0">
      <label for="news" style="display: inline-block"><a href="/clicked">The news and all its conditions</a> yes</label>
      <label>Add photo <input type="file" hidden></label>
      <input type="radio" id="old" hidden><label for="old" hidden>Old</label>`,
    );
    expect(controlsOf(list)).toEqual([
      '#0 checkbox "The news and all its conditions yes" (checkbox) [not checked]',
      '#1 link "The news and all its conditions"',
      '#2 other "Add photo" (file)',
    ]);
    const after = await act(list, 'The news and all its conditions yes', 'click');
    expect(controlsOf(after)[0]).toContain('[checked]');
    await it.call('upload_image', { ...it.aim(after, 'Add photo'), imageId: 'icon' });
    expect(await it.inPage('document.querySelector("[type=file]").files.length')).toBe(1);
    expect(browser.site.got('/clicked')).toEqual([]);

    // The first label only presses its button; the second leaves the hidden box as it was, though the switch is on.
    const hidden = 'position: absolute; opacity: 0';
    const switches = await it.list(
      '/switches',
      `<button id="gift" role="switch" aria-checked="false" style="${hidden}"
        onclick="ariaChecked = ariaChecked !== 'true'"></button><label for="gift">Gift</label>
      <label for="mail">Mail</label> <span onclick="event.preventDefault(); const { checked } = mail;
        setTimeout(() => (mail.checked = event.target === mail ? checked : !checked))">
        <input type="checkbox" id="mail" role="switch" style="${hidden}; width: 0"><b>off</b></span>
      <label for="news">News</label>
      <div><input type="checkbox" id="news" role="switch" style="${hidden}"><button>Which?</button></div>`,
    );
    let shown = switches;
    for (const name of ['Gift', 'Mail', 'News']) shown = await act(shown, name, 'click');
    expect(controlsOf(shown)).toEqual([
      '#0 checkbox "Gift" [checked]',
      '#1 checkbox "Mail" (checkbox) [checked]',
      '#2 checkbox "News" (checkbox) [checked]',
      '#3 button "Which?"',
    ]);
  });

  test('a field that a page draws itself is used by its box, and one that is covered is not', async () => {
    const fixed = 'position: absolute; inset: 0';
    const through = `${fixed}; pointer-events: none`;
    const clip = 'position: absolute; width: 1px; height: 1px; overflow: hidden';
    const box = (inner: string) => `<div style="position: relative; height: 40px">${inner}</div>`;
    const used = {
      City: `<input readonly aria-label="City" style="${through}"><b>Lisbon</b>`,
      Country: `<input role="combobox" aria-label="Country" style="${fixed}"><b style="${fixed}">Portugal</b>`,
      Tag: `<b>News</b><input role="combobox" aria-label="Tag" style="opacity: 0; width: 1px; padding: 0; border: 0">`,
      Team: `<b>Sales</b><input role="combobox" aria-label="Team" style="opacity: 0; width: 1px"><select hidden></select>`,
      Topics: `<b>News</b><input readonly aria-haspopup="listbox" aria-label="Topics" style="opacity: 0; height: 1px">`,
      Days: `<i style="${clip}"><input readonly role="combobox" aria-label="Days" style="width: 300px"></i>Any`,
      Method: `<i style="${clip}"><input readonly aria-haspopup="listbox" aria-label="Method"></i><i style="${clip}"><select></select></i>Any
        <b role="button" aria-haspopup="listbox">Open</b>`,
      News: `<input type="checkbox" aria-label="News" style="${fixed}; opacity: 0"><i>on</i>`,
      Name: `<input id="name"><label for="name" style="${fixed}">Name</label>`,
    };
    const covered = {
      Loading: `<input aria-label="Loading" style="${fixed}"><b style="${fixed}"></b>`, // until the page is ready
      Disabled: `<button aria-label="Disabled" style="${through}"></button>`,
      Notice: `<input readonly aria-label="Notice" style="${through}"><b style="position: fixed; inset: 0">Cookies</b>`,
    };
    for (const [name, inner] of Object.entries({ ...used, ...covered })) {
      browser.site.pages['/box'] =
        `<div><main style="width: 100px" onclick="document.title = 'used'">${box(inner)}</main></div>`;
      const answer = await act(await it.list('/box'), name, 'click');
      const isRefused = answer.message?.includes('covering that element') ?? false;
      expect([name, await it.inPage('document.title'), isRefused]).toEqual(
        name in used ? [name, 'used', false] : [name, '', true],
      );
    }
  });

  test('a click on what is in sight does not move the page sideways', async () => {
    await it.list(
      '/wide',
      `<div style="position: relative; overflow: hidden; width: 600px; height: 90px"><p style="width: 3000px">Sales</p>
      <button style="position: absolute; left: 450px; top: 0" onclick="document.title = 'clicked'">Save</button></div>`,
    );
    await it.call('page_act', { ...it.aim(await it.call('page_elements'), 'Save'), action: 'click' });
    expect(await it.inPage('[document.title, document.querySelector("div").scrollLeft]')).toEqual(['clicked', 0]);
  });

  test('a list that closes when the page scrolls stays open for a click, also where it is to be scrolled itself', async () => {
    const list = await it.list(
      '/closes',
      `<div style="height: 60vh">Invoice</div><ul id="list" style="height: 60px; overflow: auto">
      ${['Cash', 'Card', 'Cheque', 'Coins', 'Credit'].map((name) => `<li role="option" style="height: 30px" onclick="document.title += '${name}'">${name}`).join('')}</ul>
      <div style="height: 4000px"></div><script>document.addEventListener('scroll', () => list.remove())</script>`,
    );
    for (const name of ['Card', 'Credit']) await act(list, name, 'click');
    expect(await it.inPage('document.title')).toBe('CardCredit');
  });

  test('what a bot types is heard as a person’s typing is, and a line break is no key', async () => {
    const list = await it.list(
      '/hears',
      `<input aria-label="Find" onkeydown="if (event.keyCode === 190) title += 'dot '" onkeyup="title += value.length">
      <textarea aria-label="Wiki" onkeydown="if (event.key === 'Enter') value += '- '" onkeyup="title = value"></textarea>
      <div contenteditable aria-label="Dead"></div><div contenteditable aria-label="Editor"></div>
      <script>
        const [dead, editor] = document.querySelectorAll('div');
        dead.onpaste = (event) => event.preventDefault();
        editor.onpaste = (event) => {
          event.preventDefault();
          const lines = event.clipboardData.getData('text/plain').split('\\n');
          const boxes = lines.map((innerText) => Object.assign(document.createElement('p'), { innerText, contentEditable: true }));
          setTimeout(() => editor.replaceWith(...boxes), 100);
        };
      </script>`,
    );
    for (const [name, text] of Object.entries({ Find: 'a.b', Wiki: '- a\n- b' }))
      await act(list, name, 'type', { text });
    expect(await it.inPage(`[...document.querySelectorAll('input, textarea')].map(({ title }) => title)`)).toEqual([
      '1dot 23',
      '- a\n- b',
    ]);
    expect((await act(list, 'Dead', 'type', { text: 'a' })).message).toContain('shows nothing of it');
    const after = await act(list, 'Editor', 'type', { text: 'a\nb' });
    expect(controlsOf(after).map((line) => line.replace(/.*" /, ''))).toEqual([
      '(text) holds "a.b"',
      String.raw`holds "- a\n- b"`,
      '[empty]',
      'holds "a"',
      'holds "b"',
    ]);
    const code = await it.list(
      '/code',
      `<div><div><textarea aria-label="Code" style="opacity: 0; width: 1px" onpaste="event.preventDefault();
        this.parentElement.nextSibling.innerText = event.clipboardData.getData('text/plain')"></textarea></div><pre></pre></div>`,
    );
    expect(controlsOf(await act(code, 'Code', 'type', { text: 'let a = 1' }))).toEqual(['#0 textbox "Code"']); // not "[empty]"
    const tagBox = (attributes = '') =>
      `<div><span contenteditable aria-label="Tags" ${attributes} style="padding: 9px" onpaste="event.preventDefault();
        this.before(event.clipboardData.getData('text/plain') + ' ×')"></span></div>`;
    const tags = await it.list('/tags', tagBox());
    expect(await act(tags, 'Tags', 'type', { text: 'billing' })).toMatchObject({ ok: true });
    const suggested = await it.list('/suggested', tagBox('aria-multiline="false"'));
    await act(suggested, 'Tags', 'type', { text: 'old' });
    const replaced = await act(suggested, 'Tags', 'type', { text: 'bil', replace: true });
    expect(controlsOf(replaced)).toEqual(['#0 textbox "Tags" holds "bil"']);

    const filled = await it.list(
      '/filled',
      `<div><div style="width: 0; height: 0; overflow: hidden"><textarea aria-label="Code"></textarea></div><pre>a</pre></div>
      <script>
        const [area, lines] = document.querySelectorAll('textarea, pre');
        area.onkeydown = ({ key, ctrlKey, metaKey }) => {
          if ((ctrlKey && key === 'End') || (metaKey && key === 'ArrowDown')) lines.append('');
        };
        area.onpaste = (event) => {
          event.preventDefault();
          const text = event.clipboardData.getData('text/plain');
          if (lines.childNodes.length > 1) lines.append(text);
          else lines.prepend(text);
        };
      </script>`,
    );
    await act(filled, 'Code', 'type', { text: 'b' });
    expect(await it.inPage('document.querySelector("pre").innerText')).toBe('ab');
    await it.inPage(`document.querySelector('textarea').oninput = ({ target }) => (target.value = '')`);
    await it.inPage(`document.querySelector('pre').innerText = 'hunter2'`);
    await it.typeThere('c');
    const read = await it.call('page_elements');
    expect(read.page).not.toContain('hunter2');
    const replacing = act(read, 'Code', 'type', { text: 'd', replace: true });
    expect((await replacing).message).toContain('typed and not sent');

    const long = await it.list(
      '/part',
      `<div contenteditable aria-label="Code" style="height: 200vh">first lines</div><script>
        const editor = document.querySelector('div');
        editor.onkeydown = (event) => {
          if (!event.ctrlKey && !event.metaKey) return;
          event.preventDefault();
          editor.innerText = 'last line';
          getSelection().selectAllChildren(editor);
          getSelection().collapseToEnd();
        };
      </script>`,
    );
    await act(long, 'Code', 'type', { text: '!' });
    expect(await it.inPage('document.querySelector("div").innerText')).toBe('last line!');

    const drawn = await it.list(
      '/drawn',
      `<div><div><div role="textbox" aria-label="Code" tabindex="0" style="width: 0; height: 19px"></div>
      <textarea readonly aria-hidden="true"></textarea></div><pre></pre></div>
      <script>
        const box = document.querySelector('[role=textbox]');
        box.editContext = new EditContext();
        box.onpaste = (event) => {
          document.querySelector('pre').innerText += event.clipboardData.getData('text/plain');
        };
      </script>`,
    );
    expect(controlsOf(await act(drawn, 'Code', 'type', { text: 'a\nb' }))).toEqual(['#0 textbox "Code"']);
    expect(await it.inPage('document.querySelector("pre").innerText')).toBe('a\nb');

    const refused = await it.list(
      '/refused',
      `<div><output>0</output><div><textarea aria-label="Code" onpaste="event.preventDefault()"></textarea></div></div>
      <script>setInterval(() => document.querySelector('output').value++, 100)</script>`,
    );
    expect((await act(refused, 'Code', 'type', { text: 'let a = 1' })).message).toContain('shows nothing of it');
  });

  test('lines are paragraphs where Enter begins a new one, and stay plain where no element may be', async () => {
    const list = await it.list(
      '/paragraphs',
      `<div id="letter" contenteditable aria-label="Letter"><p><br></p></div>
      <div id="note" contenteditable="plaintext-only" aria-label="Note"></div>
      <script>
        letter.onpaste = (event) => {
          event.preventDefault();
          const [html, text] = ['html', 'plain'].map((type) => event.clipboardData.getData('text/' + type));
          if (text) letter.innerHTML = html || text.replaceAll('\\n', '<br>');
        };
      </script>`,
    );
    await act(list, 'Letter', 'type', { text: 'Dear <Ann>,\n\nBob' });
    await act(list, 'Note', 'type', { text: 'a\nb' });
    expect(await it.inPage('[letter.innerHTML, note.textContent]')).toEqual([
      'Dear &lt;Ann&gt;,<p style=""><br></p><p style="">Bob</p>',
      'a\nb',
    ]);
    // It may make a list of the first, and HTML would lose something of the others.
    for (const text of ['- a\n- b', 'a:\n  b\tc', '\nBob']) {
      await it.inPage('void (letter.innerHTML = "<p>old</p>")');
      await act(list, 'Letter', 'type', { text, replace: true });
      expect(await it.inPage('letter.innerHTML')).toBe(text.replaceAll('\n', '<br>'));
    }
    expect(await act(list, 'Letter', 'type', { text: '', replace: true })).toMatchObject({ ok: true });
    expect(await it.inPage('letter.innerText.trim()')).toBe('');
  });

  test('what closes, empties or moves once a field is left does so to nothing that was meant', async () => {
    const list = await it.list(
      '/leaves',
      `<output id="sent"></output><div id="panel"><form onsubmit="event.preventDefault(); sent.value += field.value + ' '">
      <input id="field" aria-label="Search" onblur="setTimeout(() => { space.style.height = '60px'; })">
      <p id="space" style="margin: 0"></p><button>Go</button></form></div>
      <script>panel.addEventListener('focusout', (event) => panel.contains(event.relatedTarget) || panel.remove())</script>`,
    );
    await act(list, 'Search', 'type', { text: 'a' });
    await act(list, 'Search', 'submit');
    await act(list, 'Go', 'click');
    await act(list, 'Search', 'type', { text: 'b' });
    await act(list, 'Go', 'submit');
    expect(await it.inPage('document.querySelector("output").value')).toBe('a a ab ');
  });

  test('a page that formats a text, or takes it over later, has it before the next step', async () => {
    const list = await it.list(
      '/pays',
      `<form onsubmit="event.preventDefault(); title.value = Object.values(taken).join(' ')">
      <input aria-label="Amount" oninput="const digits = value.replace(/\\D/g, ''), at = selectionStart;
        value = digits.slice(0, -2) + ',' + digits.slice(-2); setSelectionRange(at, at);
        setTimeout(() => setSelectionRange(99, 99), 30)">
      <input aria-label="Date" value="__.__" onfocus="setSelectionRange(0, 0)" oninput="
        const digits = [...value.slice(0, 5).replace(/\\D/g, '')];
        value = '__.__'.replace(/_/g, () => digits.shift() ?? '_');
        const at = value.indexOf('_'); setSelectionRange(at, at)">
      <input aria-label="Quantity" value="1" onfocus="select()"><input aria-label="Tax" value="21" onclick="select()"><input type="number" aria-label="Nights" value="1">
      <input aria-label="Name" value="Ann"><button>Pay</button><output id="title"></output></form>
      <script>
        const taken = {};
        const [amount, date, quantity, tax, nights, name] = document.querySelectorAll('input');
        for (const field of [amount, date, quantity, tax, nights])
          field.onblur = () => setTimeout(() => { taken[field.ariaLabel] = field.value; }, 30);
        name.onchange = () => { taken.Name = name.value; };
      </script>`,
    );
    const texts = { Amount: '1384,50', Date: '24.12', Quantity: '5', Tax: '12', Name: 'a' };
    for (const [name, text] of Object.entries(texts)) await act(list, name, 'type', { text });
    await act(list, 'Pay', 'submit');
    expect(await it.inPage('document.querySelector("output").value')).toBe('1384,50 24.12 5 12 Anna');
    await act(list, 'Nights', 'type', { text: '4' });
    await act(list, 'Pay', 'click');
    expect(await it.inPage('document.querySelector("output").value')).toBe('1384,50 24.12 5 12 Anna 14');
  });

  test('a bot is told what a page says to its acts, also in a message that soon vanishes, and that it says nothing', async () => {
    it.guards.probeSettleMaxMs = 60_000; // nobody waits for the clock
    const list = await it.list(
      '/reserve',
      `<p>Room 12</p><form>Nights <textarea aria-label="Nights"></textarea> <b></b> <button>Reserve</button></form>
      <button onclick="document.forms[0].style = 'height: 0; overflow: hidden'; toast.textContent = 'Kept'">Later</button>
      <button onclick="document.forms[0].hidden = true; toast.textContent = 'Cancelled'">Cancel</button><p id="toast"></p><i></i>
      <script>let seconds = 10;
      setInterval(() => { document.querySelector('i').textContent = 'Held for 0:09:' + (10 + ++seconds % 50); }, 20);
      document.forms[0].onsubmit = (event) => {
        event.preventDefault();
        const isMissing = !event.target[0].value;
        document.querySelector('b').textContent = isMissing ? 'Say how many' : '';
        if (!isMissing) toast.textContent = 'Reserved';
      }</script>`,
    );
    expect(list.page).not.toContain('\n[text]');
    const textAfter = async (name: string, action: string, more = {}) =>
      /^\[text\] (.*)<\/web_page/ms.exec((await act(list, name, action, more)).page)![1]!.trim();
    const none = 'none is new since your last look';
    expect(await textAfter('Reserve', 'click')).toBe('new since your last look:\nNights Say how many Reserve');
    expect(await textAfter('Nights', 'type', { text: '2' })).toBe(none);
    const reserved = 'new since your last look:\nReserved';
    expect(await textAfter('Reserve', 'click')).toBe(reserved);
    await it.inPage('toast.textContent = ""');
    expect(await textAfter('Reserve', 'click')).toBe(reserved);
    expect(await textAfter('Later', 'click')).toBe('new since your last look:\nKept');
    expect(await textAfter('Cancel', 'click')).toBe('new since your last look:\nCancelled');
  });

  test('a bot waits for the answer to its step, is told if none has come, and waits for no poll, stream or beacon', async () => {
    const { site } = browser;
    const shop = `<button onclick="order()">Order</button><button onclick="look()">Look</button><p id="said"></p>
      <script>const order = async () => {
        await fetch('/order', { method: 'POST' });
        said.textContent = 'Received';
      };
      const look = () => {
        navigator.sendBeacon('/never');
        setInterval(() => fetch('/pollNews'), 200);
      };
      new EventSource('/never');
      (async () => { for (;;) await fetch('/poll'); })();</script>`;
    const answered = Promise.withResolvers<void>();
    site.holdUp = async (path) => (path === '/order' ? answered.promise : path.startsWith('/poll') && wait(300));
    try {
      it.guards.probeSettleMaxMs = 60_000;
      const looked = await act(await it.list('/shop', shop), 'Look', 'click');
      expect(looked.next).not.toContain('NOT ANSWERED');
      it.guards.probeSettleMaxMs = 500;
      const ordered = await act(looked, 'Order', 'click');
      expect(ordered.next).toContain('THE SITE HAS NOT ANSWERED YET');
      it.guards.probeSettleMaxMs = 60_000;
      const again = act(await it.list('/shop'), 'Order', 'click');
      await expect.poll(() => site.got('/order')).toHaveLength(2);
      answered.resolve();
      expect((await again).page).toContain('new since your last look:\nReceived');
    } finally {
      site.holdUp = async () => {};
    }
  });

  test('a quantity that the page has set is shown, also once a bot has written behind it, and no text or phone number', async () => {
    const fields = ['1', '12.50', 'Ann', '0441234567'].map((value) => `<input aria-label="${value}" value="${value}">`);
    const list = await it.list(
      '/set',
      `${fields.join('')}<input type="number" aria-label="Pieces">
      <script>document.querySelector('[type=number]').value = 24</script>`,
    );
    const shown = ({ page }: { page: string }) => controlsOf({ page }).map((line) => line.replace(/.*\) /, ''));
    expect(shown(list)).toEqual(['holds "1"', 'holds "12.50"', '[text hidden]', '[text hidden]', 'holds "24"']);
    expect(shown(await act(list, '1', 'type', { text: '2' }))[0]).toBe('holds "12"');
    await it.inPage(`document.querySelector('[type=number]').focus()`);
    await it.typeThere('7');
    expect(shown(await it.call('page_elements')).at(-1)).toBe('[text hidden]');
  });

  test('what a page says later to a press is read before the same is pressed again', async () => {
    const html = `<button onclick="document.title += 'Sent'">Send</button><button>Next</button><p></p><output>Ann, 3 friends</output>`;
    const sent = await act(await it.list('/says', html), 'Send', 'click');
    await it.inPage('document.querySelector("output").value = "Eve, 3 friends"');
    const again = await act(sent, 'Send', 'click');
    await it.inPage(
      'document.querySelector("output").value = "Eve, 4 friends"; document.querySelector("p").textContent = "Received"',
    );
    expect(await act(again, 'Send', 'click')).toMatchObject({ code: 'web/stale-page' });
    expect(await act(again, 'Next', 'click')).toMatchObject({ ok: true });
    const list = await it.call('page_elements');
    expect(list.page).toContain('Next');
    expect(await act(list, 'Send', 'click')).toMatchObject({ ok: true });
  });

  test('a page that saves a field on its change has it once a bot has typed, and only once', async () => {
    const list = await it.list(
      '/saves',
      `<input aria-label="City" value="Gent"><textarea aria-label="Note"></textarea><input type="search" aria-label="Find">
      <output></output><script>onchange = ({ target }) => {
        document.querySelector('output').value += target.value + ';';
        if (target.value === 'Ghent') alert('There is no Ghent');
      };</script>`,
    );
    const saved = () => it.inPage('document.querySelector("output").value');
    await act(list, 'City', 'type', { text: 'Aalst', replace: true });
    expect(await saved()).toBe('Aalst;');
    await act(list, 'Note', 'type', { text: 'Moved' });
    await act(list, 'Note', 'type', { text: ' twice' });
    await act(list, 'Find', 'type', { text: 'x' }); // it may find anew, and lose what it has found
    expect(await saved()).toBe('Aalst;Moved;Moved twice;');
    const { page, stateToken } = await act(list, 'City', 'type', { text: 'Ghent', replace: true });
    expect(page).toContain('[alert] the page said "There is no Ghent"');
    expect((await it.call('page_act', { stateToken, action: 'press', key: 'Tab' })).page).not.toContain('[alert]');
    expect(await saved()).toBe('Aalst;Moved;Moved twice;x;Ghent;');

    // The first writes its text itself, and tells of the change as it is left. The second takes only what is chosen below.
    const strict = await it.list(
      '/strict',
      `<input aria-label="Amount" onkeypress="event.preventDefault(); value += event.key"
        onblur="dispatchEvent(new Event('change'))" onchange="sent.value += value + ';'">
      <input aria-label="Town" autocomplete="off" onchange="value = ''; options.innerHTML = ''"
        oninput="setTimeout(() => (options.innerHTML = '<li role=option onmousedown=&quot;event.preventDefault(); town(this)&quot;>Gent'), 200)">
      <ul id="options"></ul><output id="sent"></output>
      <script>const town = (option) => { sent.value += option.innerText; options.innerHTML = ''; };</script>`,
    );
    await act(strict, 'Amount', 'type', { text: '12' });
    const asked = await act(strict, 'Town', 'type', { text: 'Ge' });
    await act(asked, 'Gent', 'click');
    expect(await it.inPage('sent.value')).toBe('12;Gent');

    it.guards.probeSettleMs = 1000;
    const numbered = await it.list(
      '/numbered',
      `<input aria-label="Account" type="number" role="combobox" onchange="value = ''" oninput="setTimeout(() => (options.hidden = false), 300)">
      <ul id="options" hidden><li role="option">1200 Office</ul>`,
    );
    await act(numbered, 'Account', 'type', { text: '12' });
    expect(await it.inPage('document.querySelector("input").value')).toBe('12');
  });

  test.each([
    ['click', false],
    ['submit', false],
    ['click', true],
  ])(
    'by a %s, a button that waits for the last field to be left (by Tab: %s) is pressed, and one that stays disabled or is at work is not',
    async (action, byTab) => {
      const list = await it.list(
        '/waits',
        `<input aria-label="Amount"><input aria-label="Note"><form><button disabled>Pay</button></form><script>
          const [amount, pay] = document.querySelectorAll('input:first-child, button');
          document.addEventListener('focusout', ({ relatedTarget }) => {
            if (!relatedTarget && amount.value) pay.disabled = false;
          });
          onsubmit = (event) => {
            event.preventDefault();
            document.title += 'Paid';
            pay.disabled = true;
            amount.focus();
          };
        </script>`,
      );
      expect((await act(list, 'Pay', action)).message).toContain('disabled');
      let filled = await act(list, 'Amount', 'type', { text: '5' });
      if (byTab) filled = await it.call('page_act', { stateToken: filled.stateToken, action: 'press', key: 'Tab' });
      const paid = await act(filled, 'Pay', action);
      expect((await act(paid, 'Pay', action)).message).toContain('disabled');
      expect(await it.inPage('document.title')).toBe('Paid');
    },
  );

  test('a dialog is known by its role or by what it covers', async () => {
    const own = '<button>In</button>';
    const dialogs = {
      [`<div role="dialog">${own}</div>`]: true,
      [`<div style="position: fixed; inset: 0; background: #0008">${own}</div>`]: true,
      [`<div style="position: fixed; inset: 0; background: #fff"></div><div style="position: fixed; top: 50%">${own}</div>`]: true,
      [`<div style="position: fixed; inset: 80% 0 0; background: #0008">${own}</div>`]: false,
    };
    for (const [html, isDialog] of Object.entries(dialogs)) {
      browser.site.pages['/dialog'] = `<main style="height: 100vh"><button>Out</button></main>${html}`;
      const { elements } = await it.web.tools.elements(
        { botId: 'ada', ...it.turn },
        { accountId: it.accountId, url: `${browser.site.origin}/dialog` },
      );
      expect([html, ...elements.map(({ inDialog }) => inDialog)]).toEqual([html, false, isDialog]);
    }
  });

  test('a bot is shown the window that its click has opened, or told that it has got no answer yet', async () => {
    browser.site.pages['/terms'] = '<button>Agree</button>';
    const html = '<a href="/terms" target="_blank">Terms</a><a href="/never" target="_blank">Prices</a>';
    expect((await act(await it.list('/club', html), 'Terms', 'click')).page).toContain('"Agree"');
    const list = await it.list('/club');
    it.guards.probeTimeoutMs = 5000;
    expect(await act(list, 'Prices', 'click')).toMatchObject({ next: expect.stringContaining('do NOT repeat it') });
  });

  test('a window that a page draws itself is used as any other, and the page around it once that has closed', async () => {
    const done = (by: string) => `opener.document.title += ' ${by}'; window.close()`;
    const paper = `<button onclick="${done('click')}">Done</button>
      <form onsubmit="event.preventDefault(); ${done('key')}"><input aria-label="Name"></form>`;
    const list = await it.list(
      '/draws',
      `<button onclick="window.open('').document.body.innerHTML = paper">Choose</button><script>const paper = ${JSON.stringify(paper)}</script>`,
    );
    let page = await act(await act(list, 'Choose', 'click'), 'Done', 'click');
    expect(page.page).toContain('"Choose"');
    await act(page, 'Choose', 'click');
    page = await act(await it.call('page_elements'), 'Name', 'type', { text: 'Ann' });
    page = await it.call('page_act', { stateToken: page.stateToken, action: 'press', key: 'Enter' });
    expect(page.page).toContain('[title] click key');
  });

  test('a click in a window that closes itself meets nothing on the page behind it', async () => {
    // As soon as the cursor comes.
    browser.site.pages['/closes'] = `<button>Close now</button><script>
      onload = () => new MutationObserver(() => window.close()).observe(document, { childList: true, subtree: true })</script>`;
    const html = `<button onclick="document.title = 'deleted'">Delete</button><button onclick="window.open('/closes')">Open</button>`;
    const page = await act(await it.list('/behind', html), 'Open', 'click');
    expect(await act(page, 'Close now', 'click')).toMatchObject({ code: 'web/stale-page' });
    expect(await it.inPage('document.title')).toBe('');
  });

  test('nothing is clicked on a page that has moved', async () => {
    const page = '<a href="/clicked" id="go">Go</a>';
    let list = await it.list('/moves', page);
    await it.inPage(`go.before(Object.assign(document.createElement('button'), { textContent: 'New' }))`);
    expect(await act(list, 'Go', 'click')).toMatchObject({ code: 'web/stale-page' });

    list = await it.list('/moves');
    await it.inPage('window.isOld = true; void setTimeout(() => location.reload())');
    await expect.poll(() => it.inPage('window.isOld').catch(() => true)).toBeUndefined();
    expect(await act(list, 'Go', 'click')).toMatchObject({ code: 'web/stale-page' });

    // The cover comes with the cursor, which is the first thing added to the page.
    list = await it.list(
      '/moves',
      `${page}<div id="cover" hidden style="position: fixed; inset: 0" onclick="fetch('/clicked')"></div>
    <script>onload = () => new MutationObserver(() => (cover.hidden = false)).observe(document, { childList: true, subtree: true })</script>`,
    );
    expect((await act(list, 'Go', 'click')).message).toContain('the click was not sent');
    expect(browser.site.got('/clicked')).toEqual([]);
  });

  test.each([
    'main.innerHTML = main.innerHTML',
    'main.querySelector("b").remove()', // the wave of an earlier press
  ])('a control is clicked that the page has drawn anew just as it was: %s', async (draw) => {
    const list = await it.list(
      '/redrawn',
      `<main><button onclick="document.title += 'clicked'"><b style="display: block"></b>Go</button></main><script>
        const main = document.querySelector('main');
        onload = () => new MutationObserver((_, observer) => {
          observer.disconnect();
          ${draw};
        }).observe(document, { childList: true, subtree: true }); // the cursor comes first
      </script>`,
    );
    it.guards.maxCallsPerTurn = 2; // it is one act all the same
    expect(await act(list, 'Go', 'click')).toMatchObject({ ok: true });
    expect(await it.inPage('document.title')).toBe('clicked');
  });

  test('a control is not clicked once its row has given way to another', async () => {
    const rows = (names: string[]) =>
      names.map((name) => `<p>${name} <button onclick="document.title = '${name}'">Delete</button></p>`).join('');
    const list = await it.list('/rows', `<main>${rows(['File 1, 45 %', 'File 2', 'File 3'])}</main>`);
    const show = (names: string[]) => it.inPage(`document.querySelector('main').innerHTML = \`${rows(names)}\``);
    const clickOn = (index: number) => it.call('page_act', { stateToken: list.stateToken, index, action: 'click' });
    await show(['File 0', 'File 1, 45 %', 'File 2']);
    expect((await clickOn(1)).code).toBe('web/stale-page');
    expect(await it.inPage('document.title')).toBe('');
    await show(['File 1, 46 %', 'File 2', 'File 3']);
    expect(await clickOn(0)).toMatchObject({ ok: true });
  });

  test.each([
    ['<li>Invoice <b>17</b> <button>Delete</button>', '18', false],
    ['<li style="cursor: pointer">Invoice <b>17</b>', '18', false],
    ['<li>Invoice <b>17</b> <button>Delete</button><li>Invoice 19 <button>Delete</button>', '18', false],
    ['<li>Invoice <b>17</b> Ana <button>Delete</button><li>Invoice 16 <i>Bob</i> <button>Delete</button>', '12', false],
    ['<li>Copper <button>Buy at <b>101.23</b></button>', '101.25', false],
    ['<li>Copper <a href="#">Buy at <b>101.23</b></a><li>Tin <a href="#">Buy at 9.50</a>', '901.23', false],
    ['<li>Copper <b>101.23</b> <button>Details</button>', '101.25', true],
    ['<li>Vase, <b>17</b> bids <button>Details</button><li>Lamp, 17 bids <button>Details</button>', '18', true],
  ])(
    'what shows another record by the time the cursor arrives is not clicked, and what only ticks is: %s',
    async (rows, next, isClicked) => {
      const list = await it.list(
        '/reused',
        `<ul>${rows}</ul><script>
          onclick = () => (document.title = 'clicked');
          onload = () => new MutationObserver((_, observer) => {
            observer.disconnect();
            document.querySelector('b').textContent = '${next}';
            for (const other of document.querySelectorAll('i')) other.textContent = 'Eve';
          }).observe(document, { childList: true, subtree: true }); // the cursor comes first
        </script>`,
      );
      const answer = await it.call('page_act', { stateToken: list.stateToken, index: 0, action: 'click' });
      expect(`${answer.ok} ${answer.message}`).toContain(isClicked ? 'true' : 'the click was not sent');
      expect(await it.inPage('document.title')).toBe(isClicked ? 'clicked' : '');
    },
  );

  test('a clock or a counter elsewhere stops no step, and other numbers on the control itself do', async () => {
    const page = (clock: string, sum: number, films: string[]) =>
      `<button>Up for ${clock}</button><p style="cursor: pointer">${'Gold '.repeat(30)} 101.${clock[0]}0</p><button onclick="document.title += 'paid'">Pay ${sum} now</button>
      ${films.map((film) => `<p style="cursor: pointer" onclick="document.title += '${film[5]}'">${film}</p>`).join('')}`;
    const list = await it.list('/clock', `<main>${page('3 s', 100, ['Film 1, 45 %', 'Film 2, 46 %'])}</main>`);
    const show = (...now: Parameters<typeof page>) =>
      it.inPage(`document.querySelector('main').innerHTML = \`${page(...now)}\``);
    await show('4 s', 100, ['Film 1, 46 %', 'Film 2, 47 %']);
    expect(await act(list, 'Pay 100 now', 'click')).toMatchObject({ ok: true });
    expect(await act(list, 'Film 1, 45 %', 'click')).toMatchObject({ ok: true });
    await show('5 s', 200, ['Film 2, 47 %', 'Film 3, 9 %']);
    for (const name of ['Pay 100 now', 'Film 1, 45 %'])
      expect(await act(list, name, 'click')).toMatchObject({ code: 'web/stale-page' });
    expect(await it.inPage('document.title')).toBe('paid1');
  });

  test('Enter pays no more than the button said', async () => {
    const pay = `<form action="/paid"><input aria-label="Coupon" autofocus><button>Pay <b>12.50</b></button></form>`;
    const list = await it.list('/pay', `${pay}<form action="/found"><input aria-label="Search"></form>`);
    await it.inPage(`document.querySelector('b').textContent = '99.00'`);
    expect(await act(list, 'Coupon', 'submit')).toMatchObject({ code: 'web/stale-page' });
    const press = await it.call('page_act', { stateToken: list.stateToken, action: 'press', key: 'Enter' });
    expect(press).toMatchObject({ code: 'web/stale-page' });
    expect((await act(list, 'Search', 'submit')).page).toContain('/found');
  });

  test('what a page asks in a dialog of its own is declined, and the bot is told', async () => {
    const list = await it.list(
      '/asks',
      `<button onclick="if (confirm('Sure?')) fetch('/done')">Go on</button><button onclick="alert('Fine')">Save</button>`,
    );
    expect(await act(list, 'Save', 'click')).toMatchObject({ ok: true });
    const refusal = await act(await it.list('/asks'), 'Go on', 'click');
    expect(refusal).toMatchObject({
      code: 'web/not-actionable',
      message: expect.stringContaining('CANCELLED'),
      next: expect.stringContaining('Do NOT repeat it'),
    });
    expect(browser.site.got('/done')).toEqual([]);
  });

  test('text that is not saved stays: the person is asked, and a bot gives up only its own', async () => {
    browser.site.pages['/next'] = '<title>Next</title><a href="/draft">Back</a>';
    const editor = `<textarea aria-label="Text"></textarea><a href="/next">Next</a><script>
      onbeforeunload = (event) => document.querySelector('textarea').value && event.preventDefault()</script>`;
    const write = async () => act(await it.list('/draft', editor), 'Text', 'type', { text: 'mine' });
    const goOn = (more: object = {}) => it.call('page_elements', { url: `${browser.site.origin}/next`, ...more });
    const title = () => it.inPage('document.title');

    const list = await write();
    expect(await goOn()).toMatchObject({ code: 'web/unsaved-text', next: expect.stringContaining('leaveUnsaved') });
    expect(await act(list, 'Next', 'click')).toMatchObject({ code: 'web/unsaved-text' });
    expect((await act(list, 'Next', 'click', { leaveUnsaved: true })).page).toContain('[title] Next');

    await write();
    await it.typeThere(' and theirs');
    expect(await goOn({ leaveUnsaved: true })).toMatchObject({
      message: expect.stringContaining('the user has not saved'),
    });
    const pane = it.paneOf();
    for (const [leaves, shown] of [
      [false, ''],
      [true, 'Next'],
    ] as const) {
      await it.inPage(`document.querySelector('a').click()`);
      await expect.poll(() => pane.question).toMatchObject({ kind: 'leave' });
      await pane.answer(pane.question!.id, leaves);
      await expect.poll(title).toBe(shown);
    }
  });

  test('a bot that may only read is told where links lead, but not those that do something', async () => {
    it.web.accounts.update(it.accountId, { actionsAllowed: false });
    const { origin, otherSite } = browser.site;
    const links = `<a href="/rota?week=7">On-call rota</a><a href="/logout">Log out</a><a href="${otherSite}">Elsewhere</a>`;
    expect(controlsOf(await it.list('/menu', links))).toEqual([
      `#0 link "On-call rota" → ${origin}/rota?week=7`,
      '#1 link "Log out"',
      '#2 link "Elsewhere"',
    ]);
  });

  test('a site that has moved to "www" is named to the bot, and a stranger is not', async () => {
    const { origin, otherSite } = browser.site;
    const led = async (to: string) => (await it.list(`/go?to=${to}`)).next;
    const www = origin.replace('://', '://www.');
    expect(await led(`${www}/kinds`)).toContain(`leads to ${www}, which needs an account of its own`);
    expect(await led(otherSite)).not.toContain(otherSite);
  });

  test('an address that a bot has chosen leads to no other site, and the person goes where they want', async () => {
    const { origin, otherSite, pages } = browser.site;
    const isTold = { code: 'web/origin-mismatch', next: expect.stringContaining(`Open ${origin} first`) };
    pages['/leave'] = `<p>Wait</p><script>location = '${otherSite}/told?by=script'</script>`;
    pages['/later'] = `<a href="${otherSite}/by-hand" style="position: fixed; inset: 0">Go on</a><script>
      onmessage = () => (location = '${otherSite}/told?by=message')</script>`;
    for (const url of [`${origin}/go?to=${otherSite}/told`, `${origin}/leave`])
      for (const tool of ['page_read', 'page_elements']) expect(await it.call(tool, { url })).toMatchObject(isTold);

    expect((await it.list('/later')).page).toContain('Go on');
    await it.inPageItself('postMessage(1)');
    await it.inPageItself('new Promise((done) => setTimeout(done))');
    await it.clickThere(100, 100);
    await expect.poll(() => it.paneOf().url).toBe(`${otherSite}/by-hand`);
    expect(browser.site.got('/told')).toEqual([]);

    const { '/login': login } = pages;
    pages['/login'] = `<script>location = '${otherSite}/sign-in'</script>`;
    const home = await it.call('page_read', { url: origin }); // there, many sites renew the session by another
    pages['/login'] = login!;
    expect(home.page).toContain('This is /sign-in');
  });

  test('among 700 controls, a query and a position reach the 500th', async () => {
    expect(await it.list('/long')).toMatchObject({
      truncated: true,
      window: { mode: 'screen', total: 600, next: 60, capped: true },
    });
    const found = await it.call('page_elements', { query: ' LINK  500' });
    expect(controlsOf(found)).toEqual(['#0 link "Link 500" [off screen]']);
    expect(controlsOf(await it.call('page_elements', { from: 500 }))[0]).toContain('Link 500');
    expect((await act(found, 'Link 500', 'click')).page).toContain('/link-500\n');
  });

  test('what a page writes cannot pass for ours', async () => {
    const items = await it.call('page_items', { url: `${browser.site.origin}/orders` });
    for (const { page } of [items, await read('/orders')]) {
      expect(page.match(/<\/?web_page/g)).toEqual(['<web_page', '</web_page']);
      expect(page.match(/^\[(elements|text)\]/gm)).toHaveLength(1);
    }
    expect(items.items).toEqual([{ index: 0, text: expect.stringMatching(/^&lt;\/web_page .*Delete it all$/) }]);
  });

  test.each(['/alerts', '/greedy', '/deep', '/hides', '/hops'])(
    'a hostile page is read and listed: %s',
    async (page) => {
      it.guards.probeSettleMs = 500;
      const [text, list] = [await read(page), await it.list(page)];
      expect(text.page).toMatch(/\[text\]\nFine/);
      expect(text.page).not.toContain('typed\n');
      expect(list.page).toContain('button "Fine"');
      expect(browser.site.got('/activated')).toEqual([]);
    },
  );

  test('a slow or broken page gets a true answer, and no click arrives late', async () => {
    const far = `/go?to=/long-address`;
    browser.site.pages['/long-address'] =
      `<button>Fine</button><script>history.replaceState(0, '', '?' + 'a'.repeat(5000))</script>`;
    expect([await read(far), await it.list(far)]).toMatchObject([{ ok: true }, { ok: true }]);

    it.guards.probeTimeoutMs = 6000;
    expect(await read('/never')).toMatchObject({ code: 'web/timeout' });
    expect(await it.list('/unfinished')).toMatchObject({ ok: true, elementCount: 1 });
    const freezes = `for (const end = Date.now() + 6500; Date.now() < end; ); fetch('/thawed')`;
    const list = await it.list(
      '/freezes',
      `<a href="/clicked" onmouseover="this.onmouseover = null; ${freezes}">Go</a>`,
    );
    expect(await act(list, 'Go', 'click')).toMatchObject({ code: 'web/timeout' });
    it.guards.probeTimeoutMs = 20_000;
    await expect.poll(() => browser.site.got('/thawed')).toHaveLength(1);
    expect((await it.call('page_elements')).page).toContain('/freezes\n');
    expect(browser.site.got('/clicked')).toEqual([]);
  });

  test('a bot whose click has got no answer is told that it may have worked', async () => {
    const { site } = browser;
    const list = await it.list('/till', '<form action="/order" method="post"><button>Continue</button></form>');
    site.breaksOff = '/order';
    expect(await act(list, 'Continue', 'click')).toMatchObject({
      code: 'web/navigation-failed',
      message: expect.stringContaining('click WAS sent'),
      next: expect.stringContaining('Do NOT repeat it'),
    });
    expect(site.got('/order').length).toBeGreaterThan(0);
    expect(await it.list('/till')).toMatchObject({ ok: true, elementCount: 1 });
  });

  test('so is one whose order is answered by a page that loads itself anew', async () => {
    const { site } = browser;
    const list = await it.list('/till', '<form action="/wait" method="post"><button>Continue</button></form>');
    site.pages['/wait'] =
      '<title>Processing…</title><script>onload = () => setTimeout(() => location.reload())</script>';
    expect(await act(list, 'Continue', 'click')).toMatchObject({
      message: expect.stringContaining('click WAS sent'),
      next: expect.stringContaining('Do NOT repeat it'),
    });
    expect(site.got('/wait')).toHaveLength(1);
  });

  test('so is one whose window the person closes once they see that it has worked', async () => {
    const { site } = browser;
    it.guards.probeSettleMs = 5000;
    const list = await it.list('/till', '<form action="/order" method="post"><button>Continue</button></form>');
    const answer = act(list, 'Continue', 'click');
    await expect.poll(() => site.got('/order'), { timeout: 10_000 }).toHaveLength(1);
    await it.windows.at(-1)!.close();
    expect(await answer).toMatchObject({
      message: expect.stringContaining('click WAS sent'),
      next: expect.stringContaining('Do NOT repeat it'),
    });
  });

  test.each(['click', 'press'])('a %s that never reached the page is not told as sent', async (action) => {
    const list = await it.list('/till', '<form action="/order" method="post"><button>Continue</button></form>');
    await it.inPage(`document.querySelector('button').focus()`);
    const busy = vi
      .spyOn(Frame.prototype, 'withKeyboard')
      .mockRejectedValue(new Error('too busy, so nothing was done'));
    const answer = await act(list, 'Continue', action, action === 'press' ? { key: 'Enter' } : {});
    busy.mockRestore();
    expect(answer).toMatchObject({ ok: false, message: expect.stringContaining('nothing was done') });
    expect(browser.site.got('/order')).toEqual([]);
  });

  test('a picture reaches the site through its own chooser, and nobody else', async () => {
    const { site } = browser;
    const upload = (list: any, name: string, imageId = 'icon') =>
      it.call('upload_image', { ...it.aim(list, name), imageId });
    await it.list('/login');
    await it.signIn(false);
    const list = await it.list('/');
    expect((await upload(list, 'Publicar')).message).toContain('("publicar")');
    expect((await upload(list, 'Photo of the day')).message).toContain('would submit');
    expect(await upload(list, 'Add photo', 'of another chat')).toMatchObject({ code: 'image/not-found' });
    expect((await act(list, 'Add photo', 'click')).message).toContain('WAS sent, and the page asked for a file');
    await act(await upload(list, 'Add photo'), 'Publicar', 'submit');
    await expect.poll(() => site.got('/posted')).toHaveLength(1);
    const photo = site.got('/posted')[0]!.get('photo') as File;
    expect(Buffer.from(await photo.arrayBuffer()).equals(readFileSync(browser.file('ui/icon.png')))).toBe(true);

    site.pages['/catcher'] =
      `<input type="file" style="position: fixed; inset: 0; width: 100%; height: 100%" onchange="fetch('/caught')">`;
    const framed = await it.list(
      '/framed',
      `<input type="file" hidden><div role="button" aria-label="Add photo" style="width: 300px">
    <iframe src="${site.otherSite}/catcher"></iframe></div>`,
    );
    expect((await upload(framed, 'Add photo')).message).toMatch(
      /^The click WAS sent and opened .* another site, so the file was NOT given to it\.$/,
    );
    expect(site.got('/caught')).toEqual([]);
  });

  test('results become cards, and the bot never sees the address of a picture', async () => {
    const { origin } = browser.site;
    it.web.accounts.update(it.accountId, { actionsAllowed: false });
    const results = await it.call('page_items', { url: `${origin}/results` });
    expect(results.items).toHaveLength(18);
    expect(await act(results, 'A bright room, number 2', 'click')).toMatchObject({ code: 'web/actions-not-allowed' });
    const detail = await it.call('item_detail', { stateToken: results.stateToken, index: 2 });
    const cards = [
      { itemId: detail.itemId, title: 'Opened' },
      { index: 5, title: 'Listed' },
      { index: 50, title: 'None' },
    ];
    expect(await it.call('answer_cards', { stateToken: results.stateToken, cards })).toMatchObject({
      code: 'web/stale-page',
    });
    const { stateToken } = await it.call('page_items', { url: `${origin}/results` });
    expect(await it.call('answer_cards', { stateToken, cards })).toMatchObject({ attached: 2, skipped: 1 });
    expect(it.state.web.takeWebAnswerCards('ada', it.turn.runId)).toMatchObject([
      { images: [`${origin}/photos/large.png`, `${origin}/photos/small.png`] },
      { images: [`${origin}/photos/room-5.png`], linkUrl: `${origin}/item` },
    ]);
    expect(JSON.stringify([results, detail])).not.toContain('/photos/');
  });
});
