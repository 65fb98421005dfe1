import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { pressedScript, WEB_ELEMENTS_WORLD } from '../../src/main/web/browser/scripts.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from './startBrowser.ts';
import { webOver } from './webOver.ts';

/** Each keeps its controls in a shadow root, as most libraries of web components do. */
const COMPONENTS = `<script>
  const define = (name, draw) => customElements.define(name, class extends HTMLElement {
    connectedCallback() {
      this.shadowRoot ?? (this.attachShadow({ mode: 'open', delegatesFocus: true }).innerHTML = draw(this));
    }
  });
  define('my-button', () => '<button><slot></slot></button>');
  define('my-field', (field) =>
    '<label for="in">' + (field.getAttribute('label') ?? '') + '</label><input id="in" type="text">');
  define('my-editor', () => '<div contenteditable aria-label="Editor"></div>');
  define('my-popup', () => '<slot name="anchor"></slot><slot></slot>');
  define('my-list', () => '<my-popup><div slot="anchor"><input readonly role="combobox" aria-label="Size" ' +
    'style="pointer-events: none"></div><my-button>Small</my-button></my-popup>');
  define('my-secret', () => '<input type="text"><button aria-label="Show"></button>');
  define('my-row', (row) => '<li>Transfer ' + row.title + ' <button>Send back</button></li>');
  define('my-question', () => '<p>Delete Cleo?</p><button>Confirm</button>');
  define('my-payment', () => '<input aria-label="Amount"><button>Transfer</button>');
  define('my-dialog', () => '<div role="dialog"><slot></slot></div>');
  define('my-app', () => '<p>Delete your account any time</p><div role="dialog">Save it?<my-button>OK</my-button></div>');
  define('my-upload', () => '<button onclick="nextElementSibling.click()">Add a photo</button>' +
    '<input type="file" hidden onchange="document.title = files[0].name">');
  define('my-form', () => '<form method="post" action="/read"><input aria-label="Note"><button>Send</button></form>');
  define('my-card', () => '<h2><slot name="title"></slot></h2><my-editor></my-editor><slot></slot>');
  onclick = (event) => (document.title = 'clicked ' + event.target.localName);
</script>`;

describe.skipIf(lacks('certificates'))('bots on pages of web components', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  const act = (list: any, name: string, action: string, more: object = {}) =>
    it.call('page_act', { ...it.aim(list, name), action, ...more });
  const controlsOf = ({ page }: { page: string }) =>
    page.split('\n').flatMap((line) => /^#\d+ (.*)/.exec(line)?.[1] ?? []);
  const valueOf = (selector: string) =>
    it.inPage(`document.querySelector('${selector}').shadowRoot.querySelector('input').value`);

  test('their controls are listed and used as any others', async () => {
    const list = await it.list(
      '/components',
      `${COMPONENTS}<form><my-field label="Name"></my-field><label for="town">Town</label><my-field id="town"></my-field>
      <my-field label="Password"></my-field><label for="pin">PIN</label><my-field id="pin"></my-field>
      <my-editor></my-editor><my-list></my-list><my-button>Save</my-button></form>`,
    );
    const never = '— Halvek Evu will never type here';
    expect(controlsOf(list)).toEqual([
      'textbox "Name" (text) [empty]',
      'textbox "Town" (text) [empty]',
      `textbox "Password" (text) ${never}`,
      `textbox "PIN" (text) ${never}`,
      'textbox "Editor" [empty]',
      'textbox "Size" (text) [empty]',
      'button "Small"',
      'button "Save"',
    ]);
    expect(await act(list, 'PIN', 'type', { text: 'x' })).toMatchObject({ code: 'web/password-field' });
    const typed = await act(list, 'Name', 'type', { text: 'Ann' });
    expect(controlsOf(typed)[0]).toContain('Ann');
    const replaced = await act(typed, 'Name', 'type', { text: 'Bob', replace: true });
    const more = await act(replaced, 'Name', 'type', { text: 'by' });
    expect(await valueOf('my-field')).toBe('Bobby');
    const noted = await act(more, 'Editor', 'type', { text: 'One' });
    const again = await act(noted, 'Editor', 'type', { text: 'Two', replace: true });
    expect(await it.inPage('document.querySelector("my-editor").shadowRoot.textContent')).toBe('Two');
    const opened = await act(again, 'Size', 'click');
    expect(await it.inPage('document.title')).toBe('clicked my-list');
    await act(opened, 'Save', 'click');
    expect(await it.inPage('document.title')).toBe('clicked my-button');
  });

  test('what holds a bot off elsewhere holds it off there', async () => {
    const list = await it.list(
      '/guarded',
      `${COMPONENTS}<my-field label="Name"></my-field><ul><li>Invoice <b>17</b> <my-button>Delete</my-button></ul><script>
        onload = () => new MutationObserver((_, observer) => {
          observer.disconnect();
          document.querySelector('b').textContent = '18';
        }).observe(document, { childList: true, subtree: true }); // the cursor comes first
      </script>`,
    );
    const answer = await act(list, 'Delete', 'click');
    expect(`${answer.message} ${await it.inPage('document.title')}`).toContain('the click was not sent');
    expect(await it.inPage('document.title')).toBe('');

    const { x, y } = await it.inPage(
      'document.querySelector("my-field").shadowRoot.querySelector("input").getBoundingClientRect().toJSON()',
    );
    await it.clickThere(x + 9, y + 9);
    await it.typeThere('hunter2');
    const now = await it.call('page_elements');
    expect(now.page).not.toContain('hunter2');
    expect((await act(now, 'Name', 'type', { text: 'Ann', replace: true })).code).toBe('web/not-empty');
  });

  test('a row of theirs is another one once its price is, and a secret stays one beside a button', async () => {
    const list = await it.list(
      '/rows',
      `${COMPONENTS}<label for="pin">PIN</label><my-secret id="pin"></my-secret>
      <p>Forgot your PIN?</p><my-payment></my-payment><ul><my-row title="12.50"></my-row><my-row title="30.00"></my-row></ul><script>
        onload = () => new MutationObserver((_, observer) => {
          observer.disconnect();
          const [first, last] = [...document.querySelectorAll('my-row')].map((row) => row.shadowRoot.querySelector('li').firstChild);
          [first.data, last.data] = [last.data, first.data];
        }).observe(document, { childList: true, subtree: true }); // the cursor comes first
      </script>`,
    );
    expect((await act(list, 'Send back', 'click')).message).toContain('the click was not sent');
    expect(controlsOf(list)[0]).toContain('never type here');
    expect(controlsOf(list)).toContain('textbox "Amount" (text) [empty]');
  });

  test('a press answers the question around it, and nothing that an app says elsewhere', async () => {
    const list = await it.list(
      '/questions',
      `${COMPONENTS}<my-app></my-app><my-dialog>Delete Ann?<my-button>Yes</my-button></my-dialog>
      <div><p>Delete Bob?</p><div><div><div><my-button>Go on</my-button></div></div></div></div>
      <form><my-secret></my-secret><input aria-label="Sum"><button>Pay now</button></form>
      <form><my-payment></my-payment></form><my-question></my-question>`,
    );
    const pressed = (name: string) =>
      it
        .paneOf()
        .page()
        .run(pressedScript(it.aim(list, name).index, null), WEB_ELEMENTS_WORLD) as Promise<any>;
    expect((await pressed('OK')).question).toEqual(['OK', 'Save it?']);
    expect((await pressed('Yes')).question).toEqual(['Yes', 'Delete Ann?']);
    expect((await pressed('Go on')).question).toEqual(['Go on', 'Delete Bob?']);
    expect((await pressed('Confirm')).question).toEqual(['Confirm', 'Delete Cleo?']);
    expect((await pressed('Sum')).enter).toBe('Pay now');
    expect((await pressed('Amount')).enter).toBe('Transfer');
  });

  const personTypes = async (component: string) => {
    const { x, y } = await it.inPage(
      `document.querySelector('${component}').shadowRoot.querySelector('input, div').getBoundingClientRect().toJSON()`,
    );
    await it.clickThere(x + 9, y + 9);
    await it.typeThere('my notes');
    return it.call('page_elements');
  };

  test('the person writes on in an editor where they were, whatever a bot does beside it', async () => {
    await it.list('/editor', `${COMPONENTS}<my-editor></my-editor><input aria-label="Find">`);
    await act(await personTypes('my-editor'), 'Find', 'type', { text: 'library' });
    await it.typeThere(' go on');
    expect(await it.inPage('document.querySelector("my-editor").shadowRoot.textContent')).toBe('my notes go on');
  });

  test('a picture can be added in a form, and the person’s text goes with the one that sends it', async () => {
    browser.site.pages['/read'] = '<p>Read</p>';
    const list = await it.list(
      '/form',
      `${COMPONENTS}<form method="post" action="/read"><my-upload></my-upload><my-field label="Note"></my-field><button>Apply</button></form>`,
    );
    await it.call('upload_image', { ...it.aim(list, 'Add a photo'), imageId: 'icon' });
    expect(await it.inPage('document.title')).toBe('icon.png');
    expect(await act(await personTypes('my-field'), 'Apply', 'click')).toMatchObject({ code: 'web/unsaved-text' });
    expect(await valueOf('my-field')).toBe('my notes');

    // A script of the page adds it by itself.
    await it.inPage(`document.forms[0].onsubmit = async (event) => {
      const data = new FormData(event.target);
      event.preventDefault();
      data.append('note', document.querySelector('my-field').shadowRoot.querySelector('input').value);
      await fetch('/read', { method: 'POST', body: data });
      location.href = '/read';
    }`);
    await act(await it.call('page_elements'), 'Apply', 'click');
    expect(await it.inPage('location.pathname')).toBe('/read');

    // Another one sends the rest.
    const form = `<form method="post" action="/read"><my-field name="customer"></my-field><button>Apply</button></form>`;
    await it.list('/form-sent', COMPONENTS + form);
    await it.inPage(`document.forms[0].onsubmit = (event) => {
      event.preventDefault();
      fetch('/read', { method: 'POST', body: new FormData(event.target) }).then(() => (document.title = 'saved'));
    }`);
    await act(await personTypes('my-field'), 'Apply', 'click');
    await vi.waitFor(async () => expect(await it.inPage('document.title')).toBe('saved'));
    expect(await it.call('page_elements', { url: `${browser.site.origin}/read` })).toMatchObject({
      code: 'web/unsaved-text',
    });
    // A list adds the number of what was chosen by its name.
    await it.inPage(`document.forms[0].onsubmit = null;
      document.forms[0].onformdata = ({ formData }) => formData.set('customer', '17')`);
    await act(await it.call('page_elements'), 'Apply', 'click');
    expect(await it.inPage('location.pathname')).toBe('/read');

    await it.list('/form-within', `${COMPONENTS}<my-form></my-form>`);
    await act(await personTypes('my-form'), 'Send', 'click');
    expect(await it.inPage('location.pathname')).toBe('/read');
  });

  test('their text is read as it is drawn, without what was typed', async () => {
    browser.site.pages['/read'] =
      `${COMPONENTS}<my-card>Ends on <b>Friday</b><i slot="title">Offer</i></my-card><script>
        onload = () => document.querySelector('my-card').shadowRoot.querySelector('my-editor')
          .shadowRoot.querySelector('div').append('hunter2');
      </script>`;
    const { page } = await it.call('page_read', { url: `${browser.site.origin}/read` });
    expect(page).toContain(
      '[text]\nOffer\n[a box the user types into — contents withheld by Halvek Evu]\nEnds on Friday\n<',
    );
  });

  test('lines and cells beside them stay apart', async () => {
    browser.site.pages['/read'] =
      `${COMPONENTS}<p>Room 12<br>50 guests <my-button>Book</my-button></p><table><tr><td>2 <my-button>+</my-button><td>12.50</table>`;
    const { page } = await it.call('page_read', { url: `${browser.site.origin}/read` });
    expect(page).toContain('[text]\nRoom 12\n50 guests Book\n\n2 +\t12.50\n<');
  });

  test('what is drawn into a plain element is read', async () => {
    browser.site.pages['/read'] = `<p>Shop</p><div>Loading…</div><script>
        document.querySelector('div').attachShadow({ mode: 'open' }).innerHTML = 'Ask us';
      </script>`;
    const { page } = await it.call('page_read', { url: `${browser.site.origin}/read` });
    expect(page).toContain('[text]\nShop\n\nAsk us\n<');
  });
});
