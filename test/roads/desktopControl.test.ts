/** A bot uses a real program on a real display, and the person stops it. Pictures of the screen lie in dist/road. */
import { spawn } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDesktop } from '../peers/desktop/desktop.ts';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { openWorkspace, prepareProject, startedIn } from '../support/agentsAtWork.ts';
import { lacks } from '../support/systemPackages.ts';
import { startApp, until } from '../support/window.ts';

const pictures = path.join(import.meta.dirname, '../../dist/road');
const NOTE = 'Olá, AÇÃO\nsecond line';
const soon = { timeout: 40_000 };

const use = (tool: string, args = {}, more = {}): Step => ({
  mcp: `computer_${tool}`,
  server: 'evu-desktop',
  args,
  ...more,
});

test.skipIf(lacks('desktop'))(
  'a bot writes a note, and Stop on the strip ends its typing',
  { timeout: 240_000 },
  async () => {
    const desktop = await openDesktop();
    onTestFinished(desktop.close);
    const { folder, project, mark, env } = prepareProject();
    const newNote = use('click', { element: 0, screenToken: '$token' });
    const writesNote: Step[] = [
      use('windows', {}, { expect: { windowCount: 2 } }), // the app and the program, not the strip
      use('activate', { window: desktop.notesId }),
      use('elements', {}, { expect: { screen: { $match: '#3 textfield "Body"' } }, save: { token: 'screenToken' } }),
      use('click', { element: 3, screenToken: '$token' }),
      use('type', { text: NOTE }),
      newNote,
      newNote,
      use('click', { element: 2, screenToken: 'old' }, { expect: { ok: false, code: 'desktop/stale-screen' } }),
      use('screenshot', {}, { expect: { width: 1568, screen: { width: 1600 }, coordinates: { $match: 'x\\*1.02,' } } }),
      use('click', { element: 3, screenToken: '$token' }),
      { await: 'seen' },
      { say: 'The note is written.' },
    ];
    const script = { 'bot:<b>Ada': [writesNote, [use('type', { text: 'abcdefghi '.repeat(400) })]] };
    writeFileSync(env.FAKE_CLI_SCRIPT, JSON.stringify(script));
    const app = await startApp({ folder, args: [], env: { ...env, ...desktop.env, TMPDIR: folder } });
    const look = (name: string) => desktop.run('scrot', '-o', path.join(pictures, `desktop-${name}.png`));
    mkdirSync(pictures, { recursive: true });
    onTestFinished(async ({ task }) => {
      if (task.result?.state === 'fail') console.error(app.log, await look('failed'));
      await app.discard();
    });
    await app.send('Emulation.clearDeviceMetricsOverride');
    await openWorkspace(app, project);
    const { bot } = await app.evaluate(`evu.bots.create({ name: '<b>Ada', tools: { desktop: true } })`);
    const { conversation } = await app.evaluate(`evu.bots.createConversation('${bot.id}')`);
    const send = () => app.evaluate(`evu.bots.send('${conversation.id}', 'Write it')`);
    const STRIP = 'documentPictureInPicture.window';
    const barGoes = () => app.waitFor(`!document.querySelector('.desktop-bar')`);

    await send();
    await app.sees('<b>Ada is controlling this computer');
    await app.sees('10 actions');
    await expect.poll(() => desktop.got, soon).toMatchObject({ text: NOTE, clicks: ['New note', 'New note'] });
    await app.waitFor(`${STRIP}.document.body.innerText.includes('<b>Ada is controlling this computer')`);
    await app.evaluate(`document.querySelector('.desktop-bar [aria-expanded]').click()`); // a real click takes the focus
    await app.waitFor(`document.querySelectorAll('.desktop-trail .text-warn').length === 1`);
    const windows = (await desktop.xdotool('search', '--onlyvisible', '--name', '^Halvek Evu$')).trim().split('\n');
    const shapes = async () =>
      (await Promise.all(windows.map((id) => desktop.run('xwininfo', '-shape', '-id', id)))).join();
    await expect.poll(shapes).toContain(' 380x65+0+25'); // without the address above it
    await look('1-note');
    mark('seen');
    await barGoes();

    // The strip opens anew, and leaves the keyboard to the program.
    await app.evaluate(`${STRIP}?.close()`);
    await expect.poll(() => desktop.xdotool('getactivewindow'), soon).toContain(desktop.notesId);
    const focus = spawn('xprop', ['-root', '-spy', '_NET_ACTIVE_WINDOW'], { env: { ...process.env, ...desktop.env } });
    onTestFinished(() => void focus.kill());
    let inFront = '';
    focus.stdout.on('data', (line) => (inFront += line));
    await until('the window in front', () => inFront);
    await send();
    await until('the first words', () => desktop.got.text.startsWith(`${NOTE}abcdefghi abcdefghi`));
    expect(inFront.match(/0x\w+/g)!.map(Number)).toEqual([Number(desktop.notesId)]);
    const [x, y] = await app.waitFor(`{
    const strip = ${STRIP}, box = strip.document.querySelector('button')?.getBoundingClientRect();
    box && [strip.screenX + box.x + box.width / 2, strip.screenY + strip.outerHeight - strip.innerHeight + box.y + box.height / 2].map(Math.round);
  }`);
    await look('2-typing');
    await desktop.xdotool('mousemove', x, y, 'click', 1);
    await until('the end of the typing', () => app.log.includes('type 4000 chars via=model refused'));
    await app.waitFor(`!${STRIP}`);
    const atWork = () => startedIn(folder).filter(({ command }) => command.includes('xdotool'));
    await expect.poll(atWork).toEqual([]);
    expect(desktop.got.text.length).toBeLessThan(4000);
    await app.waitFor('evu.bots.activeRuns().then(({ runs }) => runs.length === 0)');
    expect(app.log).not.toMatch(/Olá|Notes|Body|abcdef/);
  },
);
