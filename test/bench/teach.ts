import { EventEmitter, once } from 'node:events';
import { TEACH_WORLD, teachRecordScript } from '../../src/main/teach/recorder/script.ts';
import { webPagePrelude } from '../../src/main/web/browser/scripts.ts';
import { watch } from '../../src/runtime/watch.ts';
import { startBrowser } from '../web/startBrowser.ts';
import { compare, type Comparison, timed } from './compare.ts';

const numbers = (count: number) => [...Array(count).keys()];
const READ_NAMES = `(() => {
  const page = ${webPagePrelude()};
  return [...page.candidateElements()].map(page.nameOf).length;
})()`;

/** Against the same page in a plain view, and against reading the names of its controls once. */
export const teach = async (): Promise<Record<string, Comparison>> => {
  const { site, window, close } = await startBrowser();
  for (const n of numbers(200)) site.pages[`/${n}.js`] = `window.n${n} = ${n}`;
  site.pages['/scripts'] = numbers(200)
    .map((n) => `<script src="/${n}.js"></script>`)
    .join('');
  site.pages['/buttons'] = `<input aria-label="Who">${numbers(2000)
    .map((n) => `<button>Button ${n}</button>`)
    .join(' ')}`;
  const reports = new EventEmitter();
  const [plain, recorded] = [await window.addView({ profile: 'plain' }), await window.addView({ profile: 'taught' })];
  try {
    await watch(recorded, {
      world: TEACH_WORLD,
      script: teachRecordScript('key'),
      onReport: (text) => reports.emit(JSON.parse(text).t),
      onRequest: () => {},
    });
    const load = await compare(
      () => timed(() => recorded.load(`${site.origin}/scripts`)),
      () => timed(() => plain.load(`${site.origin}/scripts`)),
      20, // the time of a load varies by a third
      30,
    );

    await recorded.load(`${site.origin}/buttons`);
    await recorded.place({ x: 0, y: 0, width: 1000, height: 700 }, true);
    await recorded.capture(); // drawn: only then does the mouse find anything
    const middleOf = (selector: string) =>
      recorded.run(`(({ x, y }) => [x + 5, y + 5])(document.querySelector('${selector}').getBoundingClientRect())`);
    const [box, button] = [await middleOf('input'), await middleOf('button')];
    const page = await recorded.debug();
    await recorded.click(...(box as [number, number]));
    for (const key of 'Maria') await page.send('Input.dispatchKeyEvent', { type: 'keyDown', key, text: key });
    // As the person's. A click of ours first moves the pointer, and a move waits for the next picture of the page.
    const [x, y] = button as [number, number];
    const press = (type: 'mouseMoved' | 'mousePressed' | 'mouseReleased') =>
      page.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
    await press('mouseMoved');
    const click = await compare(
      () => timed(() => Promise.all([once(reports, 'click'), press('mousePressed'), press('mouseReleased')])),
      () => timed(() => recorded.run(READ_NAMES, TEACH_WORLD)),
      40,
      60,
    );
    return { load, click };
  } finally {
    await close();
  }
};
