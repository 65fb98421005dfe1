/** What only shows when the app is started by `npm start`, and used with real keys. */
import { readFileSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { openShell, openWorkbench } from '../bench/workbench.ts';
import { openDisplay } from '../support/display.ts';
import { newShell, open, run } from '../support/shells.ts';
import { lacks } from '../support/systemPackages.ts';

test("panes get the person's environment, not that of npm, and the page reaches no other site", async () => {
  const app = await open({ byNpm: true, env: { npm_config_fund: 'false', npm_config_cache: '/dev/null/mine' } });
  onTestFinished(() => app.quit()); // npm passes no SIGKILL on
  await run(app, await newShell(app), 'env > env; echo $((6*7))!', /(42)!/);
  const lines = readFileSync(`${app.folder}/env`, 'utf8').split('\n');
  expect(lines.filter((line) => /^(npm_|INIT_CWD=|NODE=|COLOR=|EDITOR=)/.test(line)).sort()).toEqual([
    'npm_config_cache=/dev/null/mine',
    'npm_config_fund=false',
  ]);
  expect(lines.find((line) => line.startsWith('PATH='))).not.toContain('node_modules');
  expect(lines).toContain('COLORTERM=truecolor');

  const refused = `new Promise((resolve) => {
    addEventListener('securitypolicyviolation', (event) => resolve(event.effectiveDirective));
    fetch('https://example.invalid/').catch(() => {});
  })`;
  expect(await app.evaluate(refused)).toBe('connect-src');
});

test.skipIf(lacks('realKeys'))("real keys copy from a terminal and paste, and none is the browser's", async () => {
  const display = await openDisplay();
  onTestFinished(display.close);
  const { xdotool } = display;
  const app = await openWorkbench(1, { args: [], env: display.env });
  onTestFinished(() => app.discard());
  await app.send('Emulation.clearDeviceMetricsOverride');
  const clipboard = () => app.evaluate('navigator.clipboard.readText()');
  const pointAt = async (text: string) => {
    const [x, y] = await app.waitFor(`{
      const row = [...document.querySelectorAll('.xterm-rows > div')].find((row) => row.innerText.trim() === '${text}');
      const box = row?.getBoundingClientRect();
      box && [screenX + box.x + 10, screenY + outerHeight - innerHeight + box.y + box.height / 2].map(Math.round);
    }`);
    await xdotool('mousemove', x, y);
  };

  await app.click('.term');
  await app.type('echo first; echo second\r');
  for (const [word, key] of [
    ['first', 'ctrl+shift+c'],
    ['second', 'ctrl+Insert'],
  ] as const) {
    await pointAt(word);
    const copy = async () => {
      await xdotool('click', '--repeat', 2, '--delay', 20, 1, 'key', key); // a busy machine takes it for two clicks
      return clipboard();
    };
    await expect.poll(copy, { interval: 600 }).toBe(word);
  }
  await xdotool('key', 'ctrl+shift+v');
  await expect.poll(() => app.text()).toMatch(/[#$] second/);

  await app.evaluate(`{
    document.activeElement.blur();
    window.left = [];
    for (const type of ['keydown', 'contextmenu', 'wheel']) {
      const note = (event) => event.defaultPrevented || /^(Control|Shift)$/.test(event.key) || left.push(event.key ?? type);
      addEventListener(type, (event) => setTimeout(note, 0, event), true);
    }
  }`);
  await xdotool('key', 'ctrl+shift+Delete', 'shift+Escape', 'alt+f', 'ctrl+shift+c', 'F10');
  await xdotool('mousemove', 120, 600, 'click', 3, 'keydown', 'ctrl', 'click', 4, 'keyup', 'ctrl', 'key', 'q');
  await expect.poll(() => app.evaluate('left')).toEqual(['q']);

  await app.click('.pane textarea:not(.xterm-helper-textarea), .pane input');
  await display.run('setxkbmap', 'ru');
  await xdotool('key', 'ctrl+Cyrillic_em'); // the key of V
  await expect.poll(() => app.evaluate('document.activeElement.value')).toBe('second');
});

test('a terminal that is first shown after much output is in the modes that its program has set', async () => {
  const app = await openWorkbench(1);
  onTestFinished(() => app.discard());
  await app.click('.term');
  await app.type(String.raw`printf '\e[?2004h\e[?1000h\e[?1h'; seq 40000; echo $((6 * 7)).; cat -v` + '\r');
  await app.sees('42.');
  await app.reload();
  await app.sees('42.');
  await app.click('.enable-mouse-events'); // once: the echoes of more clicks would break the line in the middle of a word
  await app.sees('^[[M');
  await app.paste('one');
  await app.press('ArrowUp');
  await expect.poll(() => app.text()).toContain('^[[200~one^[[201~^[OA');
});

test('a terminal that is smaller when the person comes back goes on with its output', async () => {
  const app = await openWorkbench(1);
  onTestFinished(() => app.discard());
  const [{ id }] = (await app.evaluate('evu.app.snapshot()')).panes;
  const last = (text: string) => Number(text.match(/\d+(?=\.\s)/g)?.at(-1) ?? 0);
  const printed = async () => last((await app.evaluate(`evu.pane.scrollback('${id}')`)).data);
  const shown = async () => last(await app.evaluate(`document.querySelector('.term').innerText`));
  await app.evaluate(`evu.pane.write('${id}', 'while sleep .02; do echo $((++n)).; done\\r')`);
  await expect.poll(shown).toBeGreaterThan(99); // more than one screen
  await app.click('Settings');
  for (const _ of [1, 2, 3]) await openShell(app);
  await app.click('.workspace-name');
  await app.waitFor(`document.querySelector('.term') !== null`);
  const now = await printed();
  await expect.poll(shown).toBeGreaterThan(now + 50);
});

test('the keyboard stays where one writes while buttons change how panes are shown', async () => {
  const app = await openWorkbench(2);
  onTestFinished(() => app.discard());
  const [terminal, field] = ['.term', '.quick > textarea'].map((place) => `.pane-cell:last-child ${place}`);
  for (const place of [terminal, field]) {
    await app.click(place!);
    for (const button of ['Maximize', 'History', 'Restore', 'Copy pane id', '1x1', '3x3']) {
      await app.click(button);
      await app.type(`${button[0]}`);
    }
  }
  expect(await app.evaluate(`document.querySelector('${field}').value`)).toBe('MHRC13');
  await expect.poll(() => app.evaluate(`document.querySelector('${terminal}').innerText`)).toMatch(/[#$]\sMHRC13\s/);
});

test('a press beside the text of a terminal is one on its text', async () => {
  const app = await openWorkbench(1);
  onTestFinished(() => app.discard());
  const point = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', x: number, y: number) =>
    app.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', buttons: 1, clickCount: 1 });
  await app.waitFor(`document.querySelector('.xterm-rows > div') !== null`);
  const [{ left }, row, line] = await app.evaluate(
    `['.pane', '.xterm-rows > div', '.quick'].map((place) => document.querySelector(place).getBoundingClientRect().toJSON())`,
  );
  await app.click('.term');
  await point('mousePressed', left + 4, row.y + 5);
  await point('mouseMoved', row.x + 40, row.y + 5);
  await point('mouseReleased', row.x + 40, row.y + 5);
  await app.waitFor(`document.querySelector('.xterm-selection').childElementCount > 0`);
  for (const gap of [2, 6, 10, 14]) {
    await point('mousePressed', row.x + 40, line.y - gap);
    await point('mouseReleased', row.x + 40, line.y - gap);
    await app.type('x');
  }
  await expect.poll(() => app.text()).toContain('xxxx');
});

test('a file that is dropped on a terminal goes with the next command', async () => {
  const app = await openWorkbench(1);
  onTestFinished(() => app.discard());
  const file = `${app.folder}/home/my list.txt`;
  writeFileSync(file, 'a\nb\n');
  const { x, y } = await app.waitFor(`document.querySelector('.xterm-rows')?.getBoundingClientRect().toJSON()`);
  const data = { items: [], files: [file], dragOperationsMask: 1 };
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await app.send('Input.dispatchDragEvent', { type, x: x + 50, y: y + 50, data });
  }
  await app.sees('my list.txt');
  await app.type('wc -l\r');
  await expect.poll(() => app.text()).toMatch(/^\s*2 .*my list\.txt/m);
});

test('letters with accents, words in Korean and emoji stay in order with the keys around them', async () => {
  const app = await openWorkbench(1);
  onTestFinished(() => app.discard());
  await app.click('.term');
  const press = () => app.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', windowsVirtualKeyCode: 229 });
  const compose = (text: string) => app.send('Input.imeSetComposition', { text, selectionStart: 1, selectionEnd: 1 });
  const insert = (text: string) => app.send('Input.insertText', { text });
  const type = (text: string) =>
    app.send('Input.dispatchKeyEvent', { type: 'keyDown', key: text, text, windowsVirtualKeyCode: text.charCodeAt(0) });
  const accent = () => [press(), compose('~'), press(), insert('ã')];
  const typed = [
    [...accent(), type('O'), type('1'), ...accent(), type('2')],
    [press(), compose('한'), press(), compose(''), insert('한'), compose('글'), insert('글'), type('3')],
    [press(), insert('你好'), type('4'), insert('😀'), type('5')], // some input methods show no composition
  ];
  await Promise.all(typed.flat()); // as fast as the window takes it
  await expect.poll(() => app.text()).toMatch(/[#$] ãO1ã2한글3你好4😀5\s/);
});
