import { expect, onTestFinished, test } from 'vitest';
import { openBare } from '../bench/bareBrowser.ts';
import { lacks } from '../support/systemPackages.ts';
import { startBrowser } from './startBrowser.ts';

const WORKS = 'postMessage("works")';
const framed = `<script>new Worker('/worker.js').onmessage = ({ data }) => parent.postMessage(data, '*')</script>`;

/** Tries features, and writes down what a page sees of each. */
const page = (otherSite: string) => `<title>Features</title><main id="root"><p>Features</p></main><script>
  const heard = (sender) => new Promise((done) => {
    sender.addEventListener('message', ({ data }) => done(data));
    sender.start?.();
  });
  const failure = (promise) => promise.then(() => 'none', ({ name }) => name);
  const framed = (src) => {
    const frame = document.body.appendChild(document.createElement('iframe'));
    frame.src = src;
    return new Promise((done) => {
      addEventListener('message', ({ source, data }) => source === frame.contentWindow && done(data));
    });
  };
  const features = {
    'worker': () => heard(new Worker('/worker.js')),
    'module worker': () => heard(new Worker('/worker.js', { type: 'module' })),
    'worker made of text': () => heard(new Worker(URL.createObjectURL(new Blob(['${WORKS}'])))),
    'worker of a worker': () => heard(new Worker('/outer.js')),
    'worker in a frame': () => framed('/framed'),
    'worker in a frame of another site': () => framed('${otherSite}/framed'),
    'shared worker': () => heard(new SharedWorker('/shared.js').port),
    async 'service worker'() {
      await navigator.serviceWorker.register('/service.js');
      const { active } = await navigator.serviceWorker.ready;
      active.postMessage('');
      return heard(navigator.serviceWorker);
    },
    'drawing in a worker'() {
      const canvas = document.createElement('canvas').transferControlToOffscreen();
      const worker = new Worker('/drawing.js');
      worker.postMessage(canvas, [canvas]);
      return heard(worker);
    },
    async 'worklet for sound'() {
      const context = new AudioContext();
      await context.audioWorklet.addModule('/sound.js');
      return heard(new AudioWorkletNode(context, 'sound').port);
    },
    'worklet for drawing': () => failure(CSS.paintWorklet.addModule('data:text/javascript,')),
    'database': () => new Promise((done) => {
      indexedDB.open('cart').onsuccess = ({ target }) => done(target.result.name);
    }),
    async 'files of its own'() {
      const folder = await navigator.storage.getDirectory();
      return (await folder.getFileHandle('cart', { create: true })).name;
    },
    'sound without a click': () => new AudioContext().state,
    'film without a click'() {
      const film = document.createElement('video');
      film.srcObject = new MediaStream([new AudioContext().createMediaStreamDestination().stream.getTracks()[0]]);
      return failure(film.play());
    },
    'full screen without a click': () => failure(document.body.requestFullscreen()),
  };
  const late = () => new Promise((done) => setTimeout(done, 20_000, 'nothing came'));
  window.seen = Promise.all(Object.entries(features).map(async ([name, look]) => {
    return [name, await Promise.race([look(), late()])];
  })).then(Object.fromEntries);
</script>`;

test.skipIf(lacks('certificates'))('a page does in a view what it does in the browser alone', async () => {
  const browser = await startBrowser();
  onTestFinished(() => browser.close());
  const { origin, otherSite, pages } = browser.site;
  Object.assign(pages, {
    '/features': page(otherSite),
    '/framed': framed,
    '/worker.js': WORKS,
    '/outer.js': `new Worker('/worker.js').onmessage = ({ data }) => postMessage(data)`,
    '/shared.js': `onconnect = ({ ports: [port] }) => port.postMessage('works')`,
    '/service.js': `onmessage = ({ source }) => source.postMessage('works')`,
    '/sound.js': `registerProcessor('sound', class extends AudioWorkletProcessor {
      constructor() { super(); this.port.${WORKS}; }
      process() {}
    })`,
    '/drawing.js': `onmessage = ({ data }) => postMessage(String(data.getContext('2d')))`,
  });
  const bare = await openBare(`${origin}/features`);
  onTestFinished(() => bare.discard());
  const expected = await bare.evaluate('seen');
  expect(Object.values(expected)).not.toContain('nothing came');
  const view = await browser.window.addView({ profile: 'one' });
  await view.place({ x: 0, y: 0, width: 900, height: 600 }, true);
  await view.load(`${origin}/features`);
  expect(await view.run('seen')).toEqual(expected);
});
