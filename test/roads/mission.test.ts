/**
 * The app as its user meets it: from an empty home to a finished mission and on, by clicks and keys in the real window.
 * With EVU_PICTURES=1, pictures of every step lie in dist/road.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fakeLogin, FAKE_CLIS, installFakeClis } from '../peers/fakeCli/install.ts';
import { family, isRunning } from '../support/isRunning.ts';
import { BRIEF, QUESTION, roadMission } from './missionScenario.ts';
import { prepareFolder, startApp, until, type App } from '../support/window.ts';

const ANSWER = 'A heading, and nothing else.';
const EVIDENCE = '3-agent.png';
const pictures = path.join(import.meta.dirname, '../../dist/road');

/** A home with a project and agent programs, and a person who chooses the project in the folder dialog. */
const prepareHome = () => {
  const folder = prepareFolder();
  const home = path.join(folder, 'home');
  const shop = path.join(home, 'shop');
  const git = (...args: string[]) => execFileSync('git', args, { cwd: shop, encoding: 'utf8' });
  mkdirSync(shop);
  writeFileSync(path.join(shop, 'index.html'), '<h1>Welcome</h1>\n');
  git('init', '-q', '-b', 'main');
  git('config', 'user.name', 'Dev');
  git('config', 'user.email', 'dev@example.com');
  git('add', '.');
  git('commit', '-qm', 'Start');

  installFakeClis(path.join(folder, 'bin'));
  for (const cli of FAKE_CLIS) if (cli !== 'agent' && cli !== 'evu-agent') fakeLogin(home, cli);
  writeFileSync(path.join(folder, 'bin/zenity'), `#!/bin/sh\necho '${shop}'\n`, { mode: 0o755 });

  const script = path.join(folder, 'script.json');
  const marks = `${script}.shared/marks`;
  mkdirSync(marks, { recursive: true });
  return {
    folder,
    shop,
    env: { FAKE_CLI_SCRIPT: script, FAKE_CLI_LOG: path.join(folder, 'cli.log'), LANG: undefined, LC_ALL: undefined },
    /** What the agents do that start from now on. */
    play: (roles: object) =>
      writeFileSync(script, JSON.stringify(roles).replaceAll('$picture', path.join(pictures, EVIDENCE))),
    /** Lets the agents that wait for it go on. */
    mark: (name: string) => writeFileSync(path.join(marks, name), ''),
    reached: (name: string) => until(`the mission to be ${name}`, () => existsSync(path.join(marks, name))),
  };
};

const start = async (home: ReturnType<typeof prepareHome>): Promise<App> => {
  const app = await startApp(home);
  onTestFinished(async ({ task }) => {
    if (!app.ended && task.result?.state === 'fail') await app.picture(path.join(pictures, 'failed.png'));
    await app.discard();
  });
  return app;
};

test('the road from an empty home to a finished mission', async () => {
  const home = prepareHome();
  let app = await start(home);
  /** The agents that call for the person, by their badges. */
  const waiting = (agents: string) =>
    app.waitFor(`[...document.querySelectorAll('.pane[data-status=waiting_for_input] .badge')]
      .map(({ innerText }) => innerText).join(' ') === '${agents}'`);
  const look = (name: string) => app.pictures(path.join(pictures, name));

  // An empty home
  await app.sees('A calm command center');
  await look('1-first');
  await app.click('Skip introduction');
  await look('1-telemetry');
  await app.click('No, send nothing');
  await app.sees('Claude');
  await look('1-programs');
  await app.click('Skip for now');
  await app.sees('Sonnet'); // the list moves the buttons down
  await look('1-model');
  await app.click('Skip — keep the CLI default');
  await app.sees('Open a folder');
  await look('1-folder');
  expect(app.log).not.toMatch(/error|exception|failed/i);

  // A project
  await app.click('Open a folder');
  await app.sees('1 of 10');
  await look('2-tour');
  await app.click('Skip tour');
  await app.sees('How missions work here');
  await look('2-missions');
  await app.click('Got it');
  await app.click('Not now');
  await app.sees('No panes open');
  await look('2-open');

  // A shell
  await app.click('Choose CLI and model for the new pane');
  await app.sees('Claude Code'); // the menu fills while it is open, which moves the shell down
  await app.click('Shell');
  await app.waitFor('/shop[#$]/.test(document.body.innerText)'); // root's prompt or a person's
  await app.click('.term');
  await app.type('echo héllo 🌍; echo $((6 * 7)).\r');
  await app.sees('42.');
  expect(await app.text()).toMatch(/^héllo 🌍/m);

  // An agent
  home.play({ reviewer: [[{ think: 'One line.' }, { await: 'read' }, { say: ANSWER }, { usage: [52_000, 900] }]] });
  await app.click('PANE');
  await app.sees('claude is ready');
  await app.click('.pane:last-child .term');
  await app.paste('Read index.html.\nWhat is on the page?\nChange nothing.');
  await app.press('Enter');
  await app.waitFor(`!!document.querySelector('.pane[data-status=thinking]')`);
  home.mark('read');
  await app.sees(ANSWER);
  await app.waitFor(`!document.querySelector('.pane[data-status=thinking]')`);
  await app.waitFor(`/\\$0\\.[0-9]*[1-9]/.test(document.body.innerText)`); // its cost
  await app.picture(path.join(pictures, EVIDENCE)); // which an agent attaches to its card
  expect(readFileSync(home.env.FAKE_CLI_LOG, 'utf8')).toContain(
    String.raw`Read index.html.\rWhat is on the page?\rChange nothing.`,
  );

  // A mission
  home.play(roadMission);
  await app.click('New mission');
  await app.sees('App Factory');
  await look('4-squads');
  await app.click('.squad-card:nth-child(3) .btn'); // App Factory
  await app.press('Control+A');
  await app.type(BRIEF);
  await look('4-brief');
  await app.click('Start mission');
  await app.click('Board');
  const column = (name: string) =>
    app.waitFor(`[...document.querySelectorAll('[aria-label="${name}"] button')]
      .some(({ textContent }) => textContent.includes('Greeting on the start page'))`);
  await column('Backlog');
  await home.reached('delegated');
  home.mark('begin');
  await column('In development');
  await look('6-board');
  await app.click('Terminals');
  await app.click('3x3');
  await app.sees('9 passed');
  await app.click('Dismiss checklist');
  await look('5-mission');

  // The question of the maestro, and one of an agent
  home.mark('built');
  await waiting('MAESTRO CODEX');
  await app.sees(QUESTION);
  await look('5-question');
  await app.click(`[placeholder="${QUESTION}"]`); // the maestro's field shows it
  await app.type('The first name\r');
  await waiting('CODEX');
  await app.click('[data-status=waiting_for_input] .term');
  await app.type('1\r');
  await waiting('');

  // The card on its way, and the end
  await app.click('Board');
  await column('In test');
  home.mark('tested');
  await column('Done');
  await app.click('[aria-label="Done"] .card:first-child'); // the column lies outside the window
  await app.sees('PASS: first visit');
  await app.waitFor(`document.querySelector('.detail img')?.naturalWidth > 0`);
  await look('6-card');
  await app.click('Terminals');
  await app.sees('Close it now?');
  await look('6-close');
  await app.click('Close mission');
  // The maestro's pane shows the summary before the call that finishes the mission has ended.
  await app.waitFor(`evu.app.snapshot().then(({ missions }) => missions[0].status === 'done')`);
  await app.sees('The start page greets returning customers');
  await look('6-done');
  expect(readFileSync(path.join(home.shop, 'greeting.html'), 'utf8')).toContain('Welcome back');

  // The end of the day, and the next morning
  const processes = family(app.pid);
  await app.click('.window-btn-close').catch(() => {}); // the window may go before it answers
  expect(await app.end).toBe(0);
  await until('the end of all processes', () => !processes.some(isRunning));
  app = await start(home);
  await app.click('Greet returning customers');
  await app.sees('The start page greets returning customers');
  await app.click('Board');
  await column('Done');
  await look('7-again');

  // The same screens in Portuguese
  await app.click('Settings');
  await app.sees('dev@example.com'); // the accounts come later, and stand above the language
  await app.click('Português');
  await app.sees('Idioma');
  await look('8-settings');
  await app.click('shop');
  await app.click('Terminais');
  await app.click('PANE');
  await app.sees('claude is ready');
  await look('8-agent');
  await app.click('Quadro');
  await app.click('[aria-label="Done"] .card:first-child');
  await app.sees('PASS: first visit');
  await look('8-card');
  await app.click('Nova missão');
  await look('8-squads');
});
