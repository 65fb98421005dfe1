import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from './startBrowser.ts';
import { webOver } from './webOver.ts';

describe.skipIf(lacks('certificates'))('a person and a bot in one page', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  const act = async (name: string, action: string, more: object = {}) =>
    it.call('page_act', { ...it.aim(await it.call('page_elements'), name), action, ...more });
  const type = (name: string, text: string, more: object = {}) => act(name, 'type', { text, ...more });
  const values = () => it.inPage('[...document.querySelectorAll("input, textarea")].map(({ value }) => value)');
  const shown = async () => {
    const { page } = await it.call('page_elements');
    const fields = page.split('\n').filter((line: string) => /^#\d+ textbox/.test(line));
    return fields.map((line: string) => line.replace(/^.*?"( \(\w+\))? /, ''));
  };
  /** As with the mouse, which leaves the focus there. */
  const personTypes = async (field: string, text: string) => {
    await it.inPage(`document.querySelector('${field}').focus()`);
    await it.typeThere(text);
  };

  test('a bot is shown its own text, until somebody else has changed it', async () => {
    await it.list(
      '/own',
      `<input aria-label="Phone" onblur="value = value.replace(/(..)(....)(.+)/, '($1) $2-$3')">
      <input aria-label="Message"><textarea aria-label="Note"></textarea>
      <button onclick="document.querySelectorAll('input')[1].value = 'Draft to Eve'">Next chat</button>`,
    );
    await type('Phone', '1198765432');
    await type('Message', 'Hello');
    await type('Note', 'Said hello.');
    expect(await shown()).toEqual(['holds "(11) 9876-5432"', 'holds "Hello"', 'holds "Said hello."']);
    await act('Next chat', 'click');
    await personTypes('textarea', ' In secret');
    expect(await shown()).toEqual(['holds "(11) 9876-5432"', '[text hidden]', '[text hidden]']);

    await it.inPage('document.querySelector("textarea").value = ""');
    await it.list(
      '/kept',
      `<textarea aria-label="Draft">Dear Eve</textarea>
      <input aria-label="Leaves" value="555 0100" onfocus="setTimeout(() => document.querySelector('textarea').focus())">
      <input aria-label="Locked" value="a secret" onbeforeinput="event.preventDefault()">
      <input aria-label="Masked" value="555 0199" onkeydown="setSelectionRange(9, 9)">
      <input aria-label="Amount" value="20" onfocus="setTimeout(() => setSelectionRange(2, 2))">
      <input type="date" aria-label="Born" value="1980-01-02">`,
    );
    await type('Draft', ', bye');
    await type('Leaves', '1', { replace: true });
    await type('Locked', '1', { replace: true });
    await type('Masked', '1', { replace: true });
    await type('Born', 'unknown');
    await type('Amount', '5', { replace: true });
    const hidden = Array(4).fill('[text hidden]');
    expect(await shown()).toEqual([...hidden, 'holds "5"', '[text hidden]']);
    await type('Draft', 'Hi', { replace: true });
    await type('Draft', ' Eve');
    await type('Born', '2001-02-03');
    expect(await shown()).toEqual(['holds "Hi Eve"', ...hidden.slice(1), 'holds "5"', 'holds "2001-02-03"']);

    await it.list(
      '/opens',
      `<input aria-label="City"><button onclick="previousSibling.value += ' Paulo'">Complete</button>
      <input aria-label="Find a chat" oninput="this.after(box.content)"><template id="box"><p contenteditable>A draft</p></template>`,
    );
    await type('City', 'São');
    await act('Complete', 'click');
    await type('Find a chat', 'Eve');
    expect(await shown()).toEqual(['holds "São Paulo"', 'holds "Eve"', '[text hidden]']);
  });

  test('each key of a bot goes to the field that it is for, or typing stops', async () => {
    await it.list(
      '/moves',
      `<input aria-label="Street" oninput="value.length === 3 && document.querySelector('button').focus()">
      <input aria-label="Day" maxlength="2" oninput="value.length === 2 && nextElementSibling.focus()"><input aria-label="Month">
      <p><input aria-label="Drawn anew" oninput="const { value } = this; const box = this.parentElement;
        box.innerHTML = box.innerHTML; Object.assign(box.firstChild, { value }).focus(); box.firstChild.setSelectionRange(99, 99)"></p>
      <button onclick="document.title += 'paid'">Pay now</button>`,
    );
    expect((await type('Street', '12 High Street, flat 4')).message).toContain('STOPPED after 3 of 22');
    expect((await type('Day', '2412')).message).toContain('STOPPED after 2 of 4');
    expect(await type('Month', '12')).toMatchObject({ ok: true });
    expect(await type('Drawn anew', 'a letter')).toMatchObject({ ok: true });
    expect(await values()).toEqual(['12 ', '24', '12', 'a letter']);
    expect(await it.inPage('document.title')).toBe('');
    expect((await shown()).at(-1)).toBe('holds "a letter"');
  });

  test('the person’s next key goes on where they were, whatever a bot does there', async () => {
    await it.list(
      '/beside',
      `<input aria-label="Find"><textarea onkeydown="if (event.key === 'Enter') {
      event.preventDefault(); document.title = value; value = '' }"></textarea><button>Pay now</button>`,
    );
    await personTypes('textarea', 'my w');
    const before = performance.now();
    await type('Find', 'library');
    expect(performance.now() - before).toBeGreaterThan(2500); // it has waited for a pause
    await it.typeThere('ord');
    expect((await act('Find', 'press', { key: 'Backspace' })).message).toContain('the key was NOT pressed');
    await act('Pay now', 'click');
    await it.typeThere('s');
    expect(await values()).toEqual(['library', 'my words']);
    await act('Pay now', 'click');
    await it.typeThere('\r');
    expect(await it.inPage('document.title')).toBe('my words');

    await it.list(
      '/editor',
      `<input aria-label="Subject"><iframe srcdoc="<body contenteditable style='height: 90vh'>" style="position: fixed; left: 0; top: 400px"></iframe>`,
    );
    await it.clickThere(100, 450);
    await it.typeThere('my w');
    await type('Subject', 'Hello');
    await it.typeThere('ords');
    expect(await it.inPage('[frames[0].document.body.innerText, document.querySelector("input").value]')).toEqual([
      'my words',
      'Hello',
    ]);
  });

  test('what the person types in a frame of another site stays there, and what a bot types does not go there', async () => {
    const { pages, otherSite } = browser.site;
    pages['/box'] = `<textarea style="position: fixed; inset: 0" onkeydown="event.key === 'Enter' && (value += '<')"
      onfocus="parent.postMessage('here', '*')" oninput="parent.postMessage(value, '*')"></textarea>`;
    await it.list(
      '/chat',
      `<input aria-label="Subject"><iframe src="${otherSite}/box" style="position: fixed; left: 0; top: 200px"></iframe>
      <script>heard = ''; written = ''; onmessage = ({ data }) => (written = data); onkeydown = ({ key }) => (heard += key)</script>`,
    );
    const written = () => it.inPageItself('written');
    await it.clickThere(50, 240); // does not always lead into such a frame here
    await it.typeThere(''); // from here on, the window's keyboard is in the page
    await it.paneOf().input.click(50, 240);
    await expect.poll(written).toBe('here');
    await it.typeThere('my w');
    await expect.poll(written).toBe('my w');
    for (const [bots, persons, all] of [
      ['Hel', '0rd', 'my w0rd'],
      ['lo', '.\r', 'my w0rd.<\n'], // the sign has the number of the key Delete
    ]) {
      await type('Subject', bots!);
      await it.typeThere(persons!);
      await expect.poll(written).toBe(all);
    }
    expect(await it.inPage('document.querySelector("input").value')).toBe('Hello');
    expect(await it.inPageItself('heard')).toBe('Hello');
  });

  test('what the person forbids while a bot waits for them, it does not do afterwards', async () => {
    const stop = new AbortController();
    it.turn.signal = stop.signal;
    await it.list('/forbids', `<textarea></textarea><button onclick="document.title += 'paid'">Pay now</button>`);
    const aim = it.aim(await it.call('page_elements'), 'Pay now');
    const clicks = async (meanwhile: () => unknown) => {
      await personTypes('textarea', 'my words');
      const click = it.call('page_act', { ...aim, action: 'click' });
      await meanwhile();
      return click;
    };
    const { accounts } = it.web;
    const { accountId } = it;
    const forbid = async () => {
      await it.typeThere(' and more');
      // The account is free for others meanwhile.
      let isChecked = false;
      const check = accounts.check(accountId).finally(() => (isChecked = true));
      await expect.poll(() => it.typeThere('s').then(() => isChecked), { timeout: 20_000, interval: 300 }).toBe(true);
      await check;
      accounts.update(accountId, { actionsAllowed: false });
    };
    expect(await clicks(forbid)).toMatchObject({ code: 'web/actions-not-allowed' });
    accounts.update(accountId, { actionsAllowed: true });
    expect(await clicks(() => it.web.setGrant('ada', accountId, 'deny'))).toMatchObject({ code: 'web/grant-denied' });
    it.web.setGrant('ada', accountId, 'always');
    expect(await clicks(() => stop.abort())).toMatchObject({ ok: false });
    expect(await it.inPage('document.title')).toBe('');
  });

  test('a form that a script of the page refuses, or hides for the next step, is not sent until it is', async () => {
    const { origin } = browser.site;
    browser.site.pages['/other'] = '<title>Other</title>';
    await it.list(
      '/script',
      `<form onsubmit="event.preventDefault(); const [, day] = this.elements;
        if (day.value === 'Monday') this.firstElementChild.hidden = true; else if (day.value) fetch('/other').then(() => new FormData(this))">
      <p><input aria-label="Subject"></p><input aria-label="Day"><button>Create</button></form>`,
    );
    await personTypes('input', 'Relatório de março');
    const leave = () => it.call('page_elements', { url: `${origin}/other` });
    for (const day of ['', 'Monday']) {
      if (day) await type('Day', day);
      await act('Create', 'click');
      expect(await leave()).toMatchObject({ code: 'web/unsaved-text' });
    }
    await type('Day', 'Tuesday');
    await act('Create', 'click');
    expect(await leave()).toMatchObject({ page: expect.stringContaining('[title] Other') });

    // The text stands in a frame of the form, and stays there, as the focus does. The first request reaches no site.
    await it.list(
      '/wiki',
      `<form onsubmit="event.preventDefault(); frames[0].focus();
        fetch(this.elements[0].value ? '/other' : 'https://localhost:2', { method: 'POST', body: new FormData(this) })"><input aria-label="Title"><button>Save</button>
        <iframe srcdoc="<body style='height: 90vh; -webkit-user-modify: read-write'>" style="position: fixed; left: 0; top: 400px"></iframe></form>`,
    );
    await it.inPage('document.querySelector("input").focus()');
    await it.typeThere('');
    await it.clickThere(100, 450);
    await it.typeThere('a description');
    await act('Save', 'click');
    expect(await leave()).toMatchObject({ code: 'web/unsaved-text' });
    await type('Title', 'March');
    await act('Save', 'click');
    expect(await leave()).toMatchObject({ page: expect.stringContaining('[title] Other') });
  });

  test('a text is saved once a request has carried it, without a form too', async () => {
    const { origin, pages } = browser.site;
    Object.assign(pages, {
      '/other': '<title>Other</title>',
      '/refuses': '{"error": {"message": "A date is missing"}}',
    });
    const send = (path: string, body: string) => `fetch('${path}', { method: 'POST', body: ${body} })`;
    const whole = `JSON.stringify({ id: 7, html: note.innerHTML })`;
    const cases = {
      saves: [send('/other', whole), true],
      'hides it first': [
        `note.hidden = true; ${send('/other', 'new URLSearchParams({ text: note.textContent })')}`,
        true,
      ],
      'sends something else': [send('/other', `JSON.stringify({ pressed: 'Relatório' })`), false],
      'shows how it will look': [send('/preview', whole), false],
      'is refused': [send('/refuses', whole), false],
      'is not signed in any more': [send('/go?to=/login', whole), false],
    } as const;
    for (const [name, [script, isSaved]] of Object.entries(cases)) {
      await it.list(
        '/note',
        `<button onclick="${script.replaceAll('"', '&quot;')}">Save</button><p id="note" contenteditable><b>Old</b></p>`,
      );
      await it.inPage('note.focus()');
      await it.typeThere('Relatório de "março" <eve@site.test>');
      await act('Save', 'click');
      const leave = async () => {
        const { page, code } = await it.call('page_elements', { url: `${origin}/other` });
        return page?.includes('[title] Other') ? 'left' : code;
      };
      await expect.poll(leave, { message: name }).toBe(isSaved ? 'left' : 'web/unsaved-text');
      await it.inPage('document.body.replaceChildren()');
    }
  });

  test('a filter keeps no page, and a field of a form does, though it is called nearly the same', async () => {
    browser.site.pages['/other'] = '<title>Other</title>';
    const filter = '<label>Search <input></label>';
    for (const [html, isKept] of [
      [filter, false],
      [`<form method="post">${filter}</form>`, true],
    ] as const) {
      await it.list('/filter', html);
      await it.inPage('document.querySelector("input").focus()');
      await it.typeThere('shoes');
      const { code } = await it.call('page_elements', { url: `${browser.site.origin}/other` });
      expect(code).toBe(isKept ? 'web/unsaved-text' : undefined);
    }
    await it.inPage('document.body.replaceChildren()');
  });

  test('what the page asks the person is theirs to answer, whatever a bot does meanwhile', async () => {
    await it.list(
      '/confirms',
      `<button style="position: fixed; inset: 0" onclick="document.title += confirm('Delete it?') ? 'deleted' : 'kept'">Delete</button>`,
    );
    const pane = it.paneOf();
    const question = () => pane.question;
    const personPresses = async () => {
      it.clickThere(50, 50).catch(() => {});
      await expect.poll(question).not.toBeNull();
    };
    const answer = (accept: boolean) => pane.answer(question()!.id, accept);

    await personPresses();
    await pane.asAgent(async () => {});
    const looking = it.call('page_elements');
    await answer(true);
    expect((await looking).page).toContain('[title] deleted');
    await pane.asAgent(personPresses);
    await answer(true);
    await expect.poll(() => it.inPage('document.title')).toBe('deleteddeleted');
    expect(await act('Delete', 'click')).toMatchObject({ message: expect.stringContaining('CANCELLED') });
  });

  test('a bot presses no key in a frame, whose controls it does not see', async () => {
    const { origin, otherSite, pages, requests } = browser.site;
    pages['/pays'] = `<button onclick="fetch('/paid')">Pay now</button>
      <script>onmessage = () => document.querySelector('button').focus()</script>`;
    for (const site of [origin, otherSite]) {
      await it.list(
        '/order',
        `<button onclick="frames[0].focus(); frames[0].postMessage(0, '*')">Continue</button><iframe src="${site}/pays"></iframe>`,
      );
      await act('Continue', 'click');
      await expect.poll(() => it.inPage('document.activeElement.localName')).toBe('iframe');
      const { stateToken } = await it.call('page_elements');
      const pressed = await it.call('page_act', { stateToken, action: 'press', key: 'Enter' });
      expect(pressed.message).toContain('NOT pressed');
    }
    expect(requests.map(({ path }) => path)).not.toContain('/paid');
  });

  test('what the person has typed and not sent is not lost to a bot', async () => {
    const { origin } = browser.site;
    browser.site.pages['/other'] = '<title>Other</title>';
    await it.list(
      '/ticket',
      `<form method="post" action="/other" oninput="window.changed = new FormData(this)"><input aria-label="Subject"><button>Create</button>
        <iframe title="Text" srcdoc="<body contenteditable style='height: 90vh'>" style="position: fixed; left: 0; top: 400px"></iframe></form>
      <input aria-label="Find"><a href="/other">Other</a>`,
    );
    await personTypes('[aria-label=Find]', 'old ones');
    expect(await it.call('page_elements', { url: `${origin}/other` })).toMatchObject({
      page: expect.stringContaining('[title] Other'),
    });
    await it.list('/ticket');
    await personTypes('input', 'Half a');
    const refusal = { code: 'web/unsaved-text', message: expect.stringContaining('the user has not saved') };
    expect(await it.call('page_elements', { url: `${origin}/other`, leaveUnsaved: true })).toMatchObject(refusal);
    expect(await act('Other', 'click')).toMatchObject(refusal);
    expect((await type('Subject', 'Mine', { replace: true })).message).toContain('NOT replaced');
    expect(await values()).toEqual(['Half a', '']);

    await it.inPage(`document.querySelector('input').value = ''`); // from here on, only an editor in a frame holds text
    await it.clickThere(100, 450);
    await it.typeThere('a description');
    expect(await it.inPage('frames[0].document.body.innerText')).toBe('a description');
    expect((await type('Text', 'Mine', { replace: true })).message).toContain('NOT replaced');
    expect((await act('Create', 'press', { key: 'Backspace' })).message).toContain('the key was NOT pressed');
    expect(await act('Other', 'click')).toMatchObject(refusal);
    expect(await act('Create', 'click')).toMatchObject({ page: expect.stringContaining('[title] Other') });
  });

  test('a bot writes to nobody whose chat the person or another bot has opened since it looked', async () => {
    it.web.setGrant('bob', it.accountId, 'always');
    const chat = (name: string) => `<button onclick="document.title = '${name}'">${name}</button>`;
    const message = `<input aria-label="Message" oninput="document.title += ': ' + value">`;
    const openAna = () => it.list('/chats', `<title>Ana</title>${chat('Bruno')}${chat('Ana')}${message}`);
    const opensBruno = {
      person: () => it.clickThere(20, 20),
      keyboard: async () => {
        await it.inPage('document.querySelector("button").focus()');
        await it.typeThere('\r');
      },
      bob: async () => {
        const seen = await it.call('page_elements', {}, 'bob');
        await it.call('page_act', { ...it.aim(seen, 'Bruno'), action: 'click' }, 'bob');
      },
    };
    for (const open of Object.values(opensBruno)) {
      const seen = await openAna();
      await open();
      await expect.poll(() => it.inPage('document.title')).toBe('Bruno');
      const write = { ...it.aim(seen, 'Message'), action: 'type', text: 'Hi' };
      expect.soft(await it.call('page_act', write)).toMatchObject({ code: 'web/stale-page' });
      expect.soft(await it.inPage('document.title')).toBe('Bruno');
    }
  });
});
