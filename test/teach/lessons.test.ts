/** A person shows a task once, and it is repeated with other values. */
import type { TeachStep } from '@halvek/shared/domain/teach/step';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { TeachExecutor } from '../../src/main/teach/replay/queue.ts';
import { skillFile } from '../../src/main/teach/testSkills.ts';
import { lacks } from '../support/systemPackages.ts';
import { type Browser, startBrowser } from '../web/startBrowser.ts';
import { webOver } from '../web/webOver.ts';
import { recordIn } from './record.ts';

describe.skipIf(lacks('certificates'))('taught and repeated in a real browser', () => {
  let browser: Browser;
  let it: ReturnType<typeof webOver>;
  beforeAll(async () => void (browser = await startBrowser()));
  afterAll(() => browser.close());
  beforeEach(() => void (it = webOver(browser)));
  afterEach(() => it.stop());

  type Lesson = Awaited<ReturnType<typeof recordIn>>;
  /** What the page's title is after a run with these values, or why it has ended early. */
  const teach = async (html: string, show: (lesson: Lesson) => Promise<unknown>) => {
    const lesson = await recordIn(browser, html);
    await show(lesson);
    await lesson.steps();
    const steps = lesson.log.steps().map((step: TeachStep) => ({ ...step, confirmAllowed: true }));
    const file = skillFile(steps, { accountId: it.accountId, params: lesson.log.params() });
    return async (...values: string[]) => {
      const params = Object.fromEntries(file.params.map(({ name }, at) => [name, values[at]!]));
      const run = { file, params, ctx: { botId: 'ada', ...it.turn }, signal: new AbortController().signal };
      const { reason } = await new TeachExecutor(it.web.tools).run(run);
      return reason ?? (await it.inPage('document.title'));
    };
  };

  const ORDERS = [
    ['1002', 'Fox Bakery', '84.50'],
    ['1007', 'Green Garden', '1250'],
    ['1041', 'Hansen & Co', '311.00'],
  ];
  const FILTER = `<script>
    const [search, all] = [document.querySelector('input'), [...document.querySelectorAll('.order')]];
    search.oninput = () => { for (const one of all) one.hidden = !one.textContent.includes(search.value); };
    </script>`;
  const ship = (order: string) => `<button onclick="document.title += 'shipped ${order}'">Ship</button>`;
  test.each([
    [
      'row',
      `<table>${ORDERS.map((order) => `<tr class="order"><td>${order.join('<td>')}<td>${ship(order[0]!)}`).join('')}</table>`,
    ],
    [
      'card',
      ORDERS.map(
        ([no, who, total]) =>
          `<div class="order"><div><span>${no}</span> <span>${total}</span></div><p>${who}</p>${ship(no!)}</div>`,
      ).join(''),
    ],
  ])('a control in a %s acts on the order that was asked for', async (_, orders) => {
    const run = await teach(`<input aria-label="Search">${orders}${FILTER}`, async ({ click, type }) => {
      await click('input');
      await type('1002');
      await click('.order button');
    });
    expect(await run('1007')).toBe('shipped 1007');
    for (const other of ['1250', '104', '1999']) expect(await run(other)).toBe('target-not-found');
  });

  test.each([
    ['opened by its row', 'td:nth-child(3)', 'opened 1007'],
    ['ticked', '[type=checkbox]', 'ticked 1007'],
    ['given a number', '[aria-label=Count]', '12 of 1007'],
  ])('an order is %s only where it is the one that was asked for', async (_, act, done) => {
    const rows = ORDERS.map(
      ([no, who, total]) => `<tr class="order" onclick="document.title += 'opened ${no} '" style="cursor: pointer">
        <td><input type="checkbox" aria-label="Select" onclick="event.stopPropagation(); document.title += 'ticked ${no} '">
        <td>${no}<td>${who}<td>${total}`,
    );
    const count = (no = '') => `<td><input aria-label="Count" onchange="document.title += value + ' of ${no} '">`;
    const isCounted = act.includes('Count');
    const lines = rows.map((row, at) => (isCounted ? row.replace(/onclick.*/, '>') + count(ORDERS[at]![0]) : row));
    const page = `<input aria-label="Search"><table>${lines.join('')}</table>${FILTER}`;
    const run = await teach(page, async ({ click, type }) => {
      await click('input');
      await type('1002');
      await click(`.order ${act}`);
      if (isCounted) await type('50');
    });
    expect(await run('1007', '12')).toBe(done);
    for (const other of ['1250', '104']) expect(await run(other, '12')).toBe('target-not-found');
  });

  test('a person is opened by the link that bears their name in the same place', async () => {
    const people = ['Ann Miller', 'Eva Fox', 'Bob Foxley'];
    const page = `<input aria-label="Search"><a href="#invited">Invite Fox</a>
      <ul>${people.map((who) => `<li class="order"><a href="#${who}">${who}</a> <a href="mailto:x">Mail</a></li>`).join('')}</ul>${FILTER}<script>onhashchange = () => { document.title = 'opened ' + location.hash; }</script>`;
    const run = await teach(page, async ({ click, type }) => {
      await click('input');
      await type('Miller');
      await click('.order a');
    });
    expect(await run('Fox')).toBe('opened #Eva%20Fox');
    expect(await run('Fo')).toBe('target-not-found');
    expect(await run('Zed')).toBe('target-not-found');
  });

  test.each([
    ['button', (what: string) => what],
    ['a href="#"', (what: string) => `${what} <small>€ 35</small>`],
    ['a href="#"', (what: string) => `<b>${what}</b> € 35`],
    ['div style="cursor: pointer"', (what: string) => `${what} <i>in stock</i>`],
  ])('a result that is a <%s> is opened by its whole name, wherever it stands', async (tag, say) => {
    const things = ['Oak chair', 'Pine chair', 'Desk lamp, brass', 'Desk lamp'];
    const open = (what: string) =>
      `<${tag} class="order" onclick="document.title = 'opened ${what}'">${say(what)}</${tag.split(' ')[0]}>`;
    const page = `<input aria-label="Search"><div>${things.map(open).join('')}</div>${FILTER}`;
    const run = await teach(page, async ({ click, type }) => {
      await click('input');
      await type('Pine chair');
      await click('.order:not([hidden])');
    });
    expect(await run('Desk lamp')).toBe('opened Desk lamp');
    expect(await run('Desk')).toBe('target-not-found');
  });

  test.each([
    ['type="number" step="0.01"', '', '3,80', '3.80'],
    ['type="number" step="0.0001"', '', '1.085', '1.085', '1.0925'],
    ['', 'value = (Number(value.replace(/\\D/g, "")) / 100).toFixed(2)', '1200', 'refused'],
    ['', 'value = (Number(value.replace(/\\D/g, "")) / 100).toFixed(2)', '84,5', '84.50'],
    ['onblur="value = new Date(value).toLocaleDateString(`sv`)"', '', '01.02.2027', '2027-02-01'],
    ['onblur="value = new Date(value).toLocaleDateString(`en-US`)"', '', '01.02.2027', 'refused'],
  ])('in a field %s that does %j, %s becomes %s', async (field, does, value, sent, taught = '12.50') => {
    const page = `<input aria-label="Amount" ${field} oninput='${does}'><button onclick="document.title = document.querySelector('input').value">Save</button>`;
    const run = await teach(page, async ({ click, type }) => {
      await click('input');
      await type(taught);
      await click('button');
    });
    expect(await run(value)).toBe(sent);
  });
});
