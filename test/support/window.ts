/**
 * Starts the app as its user does, and drives its real window by clicks and keys.
 *
 *   const app = await startApp();
 *   await app.click('Open folder');
 *   await app.type('echo hello\r');
 *   await app.sees('hello');
 *   await app.picture('dist/pictures/shell.png');
 *   await app.stop();
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { rm } from 'node:fs/promises';
import { availableParallelism, loadavg, tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Send } from '../../src/runtime/connection.ts';
import { findBrowser } from '../../src/runtime/findBrowser.ts';
import { family, isRunning } from './isRunning.ts';
import { withoutMenu } from './menu.ts';

export interface AppOptions {
  /** Holds `data` (the user-data folder), `home` and `bin` (first on the PATH). Given again, it is a second start. */
  folder?: string;
  env?: NodeJS.ProcessEnv;
  args?: string[];
  /** Starts it by `npm start`, which first sees to what it needs. */
  byNpm?: boolean;
  /** Starts it as another user, from a checkout that this user can read. */
  as?: { id: number; checkout: string; node: string };
  size?: { width: number; height: number };
}

const root = path.join(import.meta.dirname, '../..');

/** Longer than the app waits for its browser, so that its log says why a window did not come. */
const PATIENCE_MS = 70_000;

/** How many times as long everything takes here as on a free machine: the programs that want to run share its cores. */
export const slowness = (): number => Math.max(1, loadavg()[0]! / availableParallelism());

/** The patience is what a free machine would need; a busy one gets more. */
export const until = async <T>(what: string, look: () => T | Promise<T>, patience = PATIENCE_MS): Promise<T> => {
  const start = Date.now();
  for (;;) {
    const found = await look();
    if (found) return found;
    if (Date.now() - start > patience * slowness()) throw new Error(`Waited in vain for ${what}`);
    await wait(50);
  }
};

/** The folders of a first start, with a browser that lets the test in, and no menu. */
export const prepareFolder = (folder = mkdtempSync(path.join(tmpdir(), 'evu-app-'))): string => {
  for (const name of ['data', 'home', 'bin']) mkdirSync(path.join(folder, name), { recursive: true });
  const browser = path.join(folder, 'browser.sh');
  writeFileSync(browser, `#!/bin/sh\nexec '${findBrowser()}' --remote-debugging-port=0 "$@"\n`, { mode: 0o755 });
  withoutMenu(path.join(folder, 'bin'));
  return folder;
};

/**
 * A browser's folder after its first start, of which setting itself up is a third. Tests begin with a copy, but for those
 * by `npm start`, which begin as a person does.
 */
export const browserProfile = path.join(root, 'dist/browserProfile');

export const portFile = (folder: string) => path.join(folder, 'data/browser/DevToolsActivePort');

export const startApp = async (options: AppOptions = {}): Promise<App> => {
  const app = launchApp(options);
  const { width, height } = options.size ?? { width: 1440, height: 900 };
  try {
    await app.connect();
    await app.resize(width, height);
  } catch (error) {
    await app.stop('SIGKILL');
    throw new Error(`${(error as Error).message}. The app's log:\n${app.log}`, { cause: error });
  }
  return app;
};

const AGENT_CLIS = ['claude', 'codex', 'gemini', 'grok', 'cursor-agent', 'agent', 'evu-agent'];

/** Our Node, npm, and the system's programs. Where agent CLIs lie among those, the others are linked one by one. */
const plainPath = (folder: string): string[] => {
  const tools = path.join(folder, 'tools');
  const isPlain = !AGENT_CLIS.some((name) => existsSync(`/usr/bin/${name}`));
  if (mkdirSync(tools, { recursive: true })) {
    const programs = new Map<string, string | undefined>();
    if (!isPlain) {
      for (const name of readdirSync('/usr/bin')) {
        const file = `/usr/bin/${name}`;
        // Not Debian’s X11, which leads back to the folder
        if (statSync(file, { throwIfNoEntry: false })?.isFile()) programs.set(name, file);
      }
    }
    for (const name of ['npm', 'npx']) {
      programs.set(
        name,
        process.env
          .PATH!.split(':')
          .map((place) => path.join(place, name))
          .find(existsSync),
      );
    }
    programs.set('node', process.execPath);
    for (const [name, file] of programs)
      if (file && !AGENT_CLIS.includes(name)) symlinkSync(file, path.join(tools, name));
  }
  return isPlain ? [tools, '/usr/bin', '/bin'] : [tools];
};

/** Does not wait for the window. */
export const launchApp = (options: AppOptions): App => {
  const folder = prepareFolder(options.folder);
  const data = path.join(folder, 'data');
  const isAsInTests = !options.byNpm && !options.as;
  if (isAsInTests && existsSync(browserProfile) && !existsSync(`${data}/browser`)) {
    cpSync(browserProfile, `${data}/browser`, { recursive: true });
  }
  rmSync(portFile(folder), { force: true }); // the last run's
  const [command, ...start] = options.byNpm
    ? ['npm', 'start', '--']
    : [options.as?.node ?? process.execPath, '--max-semi-space-size=4', 'src/main/shell/start.js']; // as `npm start` does
  const program = spawn(command!, [...start, `--user-data-dir=${data}`, ...(options.args ?? ['--headless'])], {
    cwd: options.as?.checkout ?? root,
    uid: options.as?.id,
    gid: options.as?.id,
    // Nothing of the test's own: a contributor's keys, agent CLIs, display and sound server stay out of reach.
    env: {
      TMPDIR: tmpdir(),
      HOME: path.join(folder, 'home'),
      XDG_CONFIG_HOME: path.join(folder, 'home/.config'),
      XDG_DATA_HOME: path.join(folder, 'home/.local/share'),
      PATH: [path.join(folder, 'bin'), ...plainPath(folder)].join(':'),
      SHELL: '/bin/bash',
      LANG: 'C.UTF-8',
      EVU_BROWSER: path.join(folder, 'browser.sh'),
      ...options.env,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  const kill = () => program.kill('SIGKILL');
  process.once('exit', kill); // a script that failed leaves nothing running
  program.once('exit', () => process.off('exit', kill));
  return new App(folder, program);
};

const keys: Record<string, { code: number; text?: string }> = {
  Backspace: { code: 8 },
  Tab: { code: 9 },
  Enter: { code: 13, text: '\r' },
  Escape: { code: 27 },
  ArrowLeft: { code: 37 },
  ArrowUp: { code: 38 },
  ArrowRight: { code: 39 },
  ArrowDown: { code: 40 },
};

/** The frame of a web account's own window is a page of the UI too. */
const isAccounts = (url: string) => url.endsWith('/?account');

const modifiers = { Alt: 1, Control: 2, Meta: 4, Shift: 8 };

/** Runs in the page: the middle of the visible element that a person would call by this name, once it stands still. */
const locate = (name: string) => `(async (name) => {
  const visible = (element) => {
    const { width, height } = element.getBoundingClientRect();
    return width > 0 && height > 0 && element.checkVisibility({ opacityProperty: true, visibilityProperty: true });
  };
  const names = (element) => [
    element.getAttribute('aria-label'), element.title, element.placeholder, element.innerText, element.labels?.[0]?.innerText,
  ].map((text) => text?.trim().replace(/\\s+/g, ' ').toLowerCase()); // styles may put text in capitals
  const controls = [...document.querySelectorAll('button, a, input, textarea, select, label, summary, :is([role], [tabindex]):not(.term)')].filter(visible);
  const last = (list) => list.at(-1); // what was opened last lies on top
  let found = last(controls.filter((element) => names(element).includes(name.toLowerCase())))
    ?? last(controls.filter((element) => names(element).some((text) => text?.includes(name.toLowerCase()))));
  if (!found) try { found = last([...document.querySelectorAll(name)].filter(visible)); } catch {}
  if (!found || found.disabled) return null;
  found.scrollIntoView({ block: 'nearest' });
  const middle = () => {
    const { x, y, width, height } = found.getBoundingClientRect();
    return { x: x + width / 2, y: y + height / 2 };
  };
  const before = middle();
  await new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)));
  const at = middle();
  if (at.x !== before.x || at.y !== before.y || !found.isConnected) return null;
  window.toClick = found;
  return at;
})(${JSON.stringify(name)})`;

/** On a busy machine, what was found can have moved by now, or a dialog that is on its way out still lies over it. */
const isThere = ({ x, y }: { x: number; y: number }) => `((there) => there !== null &&
  (toClick.contains(there) || [...(toClick.labels ?? [])].some((label) => label.contains(there)))
)(document.elementFromPoint(${x}, ${y}))`;

export class App {
  readonly folder: string;
  readonly pid: number;
  /** Everything that the main process has printed. */
  log = '';
  ended = false;
  /** The exit code, or the signal's name. */
  readonly end: Promise<number | string>;
  readonly #process: ReturnType<typeof spawn>;
  readonly #address: string;
  #socket: WebSocket | undefined;
  readonly #replies = new Map<number, PromiseWithResolvers<any>>();
  #lastId = 0;

  constructor(folder: string, program: ReturnType<typeof spawn>, address = 'isolated-app:') {
    this.#address = address;
    this.folder = folder;
    this.pid = program.pid!;
    this.#process = program;
    for (const stream of [program.stdout!, program.stderr!]) stream.on('data', (text) => (this.log += text));
    this.end = once(program, 'exit').then(([code, signal]) => {
      this.ended = true;
      return code ?? signal;
    });
  }

  /** Finds the window. After a crash of the browser, it is another one. */
  async connect(): Promise<void> {
    await this.#attach(['page', 'app']);
    await this.#firstScreen();
  }

  /** The page of a view in the window, to look at and act in like the window itself. */
  async pageAt(address: string): Promise<App> {
    const page = new App(this.folder, this.#process, address);
    await page.#attach(['webview', 'other']);
    await page.waitFor('document.body !== null');
    return page;
  }

  async #attach(types: string[]): Promise<void> {
    const page = await until('the window', async () => {
      if (this.ended) throw new Error('The app has ended');
      // At first the file may be missing, or still name the port of a browser that was killed.
      const [port] = existsSync(portFile(this.folder)) ? readFileSync(portFile(this.folder), 'utf8').split('\n') : [];
      const list = port && (await fetch(`http://127.0.0.1:${port}/json`).catch(() => null));
      const targets = list ? ((await list.json()) as any[]) : [];
      return targets.find(
        ({ type, url }) =>
          types.includes(type) && url.startsWith(this.#address) && isAccounts(url) === isAccounts(this.#address),
      );
    });
    this.#socket = new WebSocket(page.webSocketDebuggerUrl);
    this.#socket.onmessage = ({ data }) => {
      const { id, result, error } = JSON.parse(data);
      const reply = this.#replies.get(id);
      this.#replies.delete(id);
      if (error) reply?.reject(new Error(error.message));
      else reply?.resolve(result);
    };
    this.#socket.onclose = () => {
      for (const { reject } of this.#replies.values()) reject(new Error('The window has gone'));
    };
    await new Promise((resolve, reject) => Object.assign(this.#socket!, { onopen: resolve, onerror: reject }));
  }

  async reload(): Promise<void> {
    await this.evaluate('window.isOld = true'); // it goes on answering until it is replaced
    await this.send('Page.reload');
    await this.#firstScreen();
  }

  /**
   * Not "Loading…": what a test sets while the page waits for the state, the page does not know of. It would write its
   * introductions back as unseen, and they would lie over what the test clicks on.
   */
  async #firstScreen(): Promise<void> {
    // A page that is just being loaded may refuse, or forget to answer.
    const drawn = () =>
      this.evaluate('!window.isOld && !!document.querySelector("#root > :not([role=status])")').catch(() => false);
    await until('the first screen', () => Promise.race([drawn(), wait(1000, false)]));
  }

  readonly send: Send = (method, ...[params]) => {
    if (this.#socket!.readyState !== WebSocket.OPEN) return Promise.reject(new Error('The window has gone'));
    const reply = Promise.withResolvers<any>();
    this.#replies.set(++this.#lastId, reply);
    this.#socket!.send(JSON.stringify({ id: this.#lastId, method, params }));
    return reply.promise;
  };

  /** The value of an expression in the page; promises are awaited. For looking, not for acting. */
  async evaluate(expression: string): Promise<any> {
    const options = { expression, awaitPromise: true, returnByValue: true };
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', options);
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    return result.value;
  }

  waitFor(expression: string, patience?: number): Promise<any> {
    return until(expression, () => this.evaluate(expression), patience);
  }

  /** All that can be read on the screen, terminals included. */
  text(): Promise<string> {
    return this.evaluate('(document.body?.innerText ?? "").replaceAll("\\u00a0", " ")');
  }

  async sees(text: string, patience?: number): Promise<void> {
    await this.#find(`"${text}" on the screen`, async () => (await this.text()).includes(text), patience);
  }

  /** A failure tells what is on the screen instead. */
  async #find<T>(what: string, look: () => Promise<T>, patience?: number): Promise<T> {
    try {
      return await until(what, look, patience);
    } catch (error) {
      throw new Error(`${(error as Error).message}, which shows:\n${await this.text()}`, { cause: error });
    }
  }

  /** Clicks what has this label, text, tooltip or placeholder; failing that, this CSS selector. */
  async click(name: string, { double = false, patience }: { double?: boolean; patience?: number } = {}): Promise<void> {
    const aim = async () => {
      const at = await this.evaluate(locate(name));
      if (!at) return null;
      await this.send('Input.dispatchMouseEvent', { type: 'mouseMoved', ...at });
      return (await this.evaluate(isThere(at))) ? at : null;
    };
    const at = await this.#find(`"${name}" to click on`, aim, patience);
    for (const clickCount of double ? [1, 2] : [1]) {
      for (const type of ['mousePressed', 'mouseReleased']) {
        await this.send('Input.dispatchMouseEvent', { type, ...at, button: 'left', clickCount });
      }
    }
  }

  /** Types as on a keyboard; a carriage return or line feed is the Enter key. */
  async type(text: string): Promise<void> {
    for (const character of text) {
      if (/[\r\n]/.test(character)) await this.press('Enter');
      else if (character > '~') await this.send('Input.insertText', { text: character });
      else {
        const code = /[a-z\d ]/i.test(character) ? character.toUpperCase().charCodeAt(0) : 0; // 46 is Delete, not "."
        const key = { key: character, text: character, windowsVirtualKeyCode: code };
        await this.send('Input.dispatchKeyEvent', { type: 'keyDown', ...key });
        await this.send('Input.dispatchKeyEvent', { type: 'keyUp', ...key, text: undefined });
      }
    }
  }

  /** What was copied elsewhere, put in where the cursor is. */
  async paste(text: string): Promise<void> {
    await this.evaluate(`{
      const clipboardData = new DataTransfer();
      clipboardData.setData('text/plain', ${JSON.stringify(text)});
      document.activeElement.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }));
    }`);
  }

  /** One key, as "Escape" or "Control+Shift+J". */
  async press(combination: string): Promise<void> {
    const held = combination.split('+');
    const key = held.pop()!;
    const { code, text } = keys[key] ?? { code: key.toUpperCase().charCodeAt(0) };
    const bits = held.reduce((sum, name) => sum + modifiers[name as keyof typeof modifiers], 0);
    const event = {
      key,
      code: keys[key] ? key : `Key${key.toUpperCase()}`,
      windowsVirtualKeyCode: code,
      modifiers: bits,
    };
    await this.send('Input.dispatchKeyEvent', { type: text ? 'keyDown' : 'rawKeyDown', ...event, text });
    await this.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  }

  /** Ends the page or the whole browser as a fault of theirs would, and finds the window that comes in its place. */
  async crash(what: 'Page.crash' | 'Browser.crash'): Promise<void> {
    if (what === 'Browser.crash') rmSync(portFile(this.folder));
    const logged = this.log.length;
    this.send(what).catch(() => {}); // it cannot answer
    await until('the crash', () => this.log.includes('has crashed', logged));
    this.#socket!.close();
    await this.connect();
  }

  async resize(width: number, height: number): Promise<void> {
    await this.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 1, mobile: false });
  }

  async picture(file: string): Promise<void> {
    const { data } = await this.send('Page.captureScreenshot');
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, Buffer.from(data, 'base64'));
  }

  /** The same moment in the smallest window and in a usual one. */
  async pictures(name: string): Promise<void> {
    if (!process.env.EVU_PICTURES) return this.resize(1440, 900);
    for (const [width, height] of [
      [1040, 680],
      [1440, 900],
    ] as const) {
      await this.resize(width, height);
      await wait(300); // terminals are drawn anew
      await this.picture(`${name}-${width}.png`);
    }
  }

  /** Ends as by the person, who closes the window. */
  async quit(): Promise<void> {
    this.send('Browser.close').catch(() => {}); // it goes before it answers
    await this.end;
  }

  /** Ends the app by a signal; how it ended is the answer. */
  async stop(signal: NodeJS.Signals = 'SIGTERM'): Promise<number | string> {
    this.#process.kill(signal);
    return this.end;
  }

  /** Ends whatever still runs, and removes the folder. */
  async discard(): Promise<void> {
    const processes = family(this.pid);
    await this.stop('SIGKILL');
    await until('the end of the browser', () => !processes.some(isRunning)); // it writes until then
    await rm(this.folder, { recursive: true, force: true, maxRetries: 5 });
  }
}
