import { randomUUID } from 'node:crypto';
import {
  appendFileSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { fakeLogin, installFakeClis } from '../../../test/peers/fakeCli/install.ts';
import { isRunning } from '../../../test/support/isRunning.ts';
import { paneRecord } from '../../../test/support/paneRecord.ts';
import { findCodexRollout } from '../cli/sessionFiles.ts';
import { stripAnsi } from './detect.ts';
import { PaneRouter } from './router.ts';
import { PtyPaneService, type TerminalHooks } from './terminal.ts';
import { oneEngine } from './testing.ts';

const root = mkdtempSync(join(tmpdir(), 'evu-terminal-'));
const [home, work, scriptFile, logFile] = ['home', 'work', 'script.json', 'log'].map((name) => join(root, name)) as [
  string,
  string,
  string,
  string,
];
const path = installFakeClis(join(root, 'bin'));
beforeAll(() => {
  mkdirSync(home);
  mkdirSync(work);
  fakeLogin(home, 'claude');
  fakeLogin(home, 'codex');
});
afterAll(() => rmSync(root, { recursive: true, force: true }));

const harness = { installed: true, binPath: join(root, 'bin/evu-agent'), version: '0.1.0', versionOk: true };
const credentials = { agentKey: 'key-1', deviceId: 'device', gatewayUrl: 'http://gateway' };

const timings = {
  READY_QUIET_MS: 150,
  AGENT_IDLE_QUIET_MS: 250,
  UNSTARTED_IDLE_QUIET_MS: 250,
  ROLLOUT_IDLE_SAFETY_MS: 400,
  PASTE_SETTLE_MS: 40,
  TYPING_SETTLE_MS: 40,
  BEFORE_SEND: { quiet: 60, atMost: 3000 },
  AFTER_STEER: { quiet: 60, atMost: 3000 },
  SILENCE_POLL_MS: 15,
};

let events: PaneEvent[];
let panes: PaneRouter;
const start = async (fields: Partial<Pane>, script: object = {}, hooks: TerminalHooks = {}) => {
  writeFileSync(scriptFile, JSON.stringify(script));
  writeFileSync(logFile, '');
  const own: PaneEvent[] = (events = []); // the pane of an earlier test may still be ending
  panes = new PaneRouter(oneEngine(new PtyPaneService((event) => own.push(event), { timings, ...hooks })));
  await panes.create(paneRecord({ cwd: work, ...fields }));
  await panes.whenReady('pane');
};
beforeEach(() => {
  vi.stubEnv('PATH', path);
  vi.stubEnv('HOME', home);
  vi.stubEnv('FAKE_CLI_SCRIPT', scriptFile);
  vi.stubEnv('FAKE_CLI_LOG', logFile);
});
afterEach(async () => {
  await panes.closeAll();
  vi.unstubAllEnvs();
});

type LogLine = { event: string; text: string; args: string[]; env: string[]; pid: number };
const logged = (event: string) =>
  readFileSync(logFile, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line) as LogLine)
    .filter((line) => line.event === event);
const texts = (event: string) => logged(event).map(({ text }) => text);
const statuses = () => events.flatMap((event) => (event.type === 'status' ? event.status : []));
const output = () => events.map((event) => (event.type === 'data' ? event.chunk : '')).join('');

describe('prompts', () => {
  test.each([
    ['claude', 'sonnet'],
    ['codex', 'gpt-6-sol'],
  ] as const)('%s gets a pasted text as one submission, without keys hidden in it', async (adapter, model) => {
    await start({ adapter, model, sessionId: 'session-1' }, { [adapter]: [[{ say: 'hello' }]] });
    expect(await panes.send('pane', 'one\r\ntwo\rthree \x1b[201~\x03 four')).toBe('taken');
    await expect.poll(output).toContain('hello');
    expect(texts('prompt')).toEqual(['one\ntwo\nthree [201~ four']);
    await expect.poll(() => statuses().at(-1)).toBe('idle');
    expect(statuses().slice(0, 2)).toEqual(['idle', 'thinking']);
    expect(logged('start')[0]!.args.includes('session-1')).toBe(adapter === 'claude');
  });

  test('a long prompt arrives whole', async () => {
    await start({ adapter: 'claude' });
    const prompt = 'A line of a long brief, with an é.\n'.repeat(8000);
    expect(await panes.send('pane', prompt)).toBe('taken');
    await expect.poll(() => texts('prompt').map(({ length }) => length)).toEqual([prompt.length]);
  });

  test.each([
    ['on', '\techo a line of a long recipe\n'],
    ['off', 'a line of a long text\n'],
  ])('with pastes %s, a shell gets a long text whole, while its echo is read', async (pastes, line) => {
    await start({});
    await panes.send('pane', `bind 'set enable-bracketed-paste ${pastes}'; echo "se"t`);
    await expect.poll(output).toMatch(/set\r\n[^]*[#$] /);
    const text = line.repeat(4000);
    await panes.send('pane', `cat > long.txt <<'EOF'\n${text}EOF\necho "writ"ten`);
    await expect.poll(output).toContain('written');
    expect(readFileSync(join(work, 'long.txt'), 'utf8') === text).toBe(true);
  });

  test.each([
    ['sent', () => panes.send('pane', 'a')],
    ['typed', async () => panes.write('pane', 'a\r')],
  ])('a new prompt stops the turn of one that was %s; two sends go one after the other', async (_, begin) => {
    await start({ adapter: 'claude' }, { claude: [[{ hang: true }], [{ hang: true }], [{ say: 'third' }]] });
    await begin();
    await expect.poll(() => texts('prompt')).toEqual(['a']);
    expect(await Promise.all([panes.send('pane', 'b'), panes.send('pane', 'c')])).toEqual(['taken', 'taken']);
    await expect.poll(output).toMatch(/Interrupted[^]*Interrupted[^]*third/);
    // Each was still unanswered, and Claude had it: none may vanish from the conversation.
    expect(texts('prompt')).toEqual(['a', 'a\n\nb', 'a\n\nb\n\nc']);
  });

  test('an interrupted turn stays so, though what it wrote before is read only now', async () => {
    await start({ adapter: 'claude', sessionId: randomUUID() }, { claude: [[{ usage: [1, 1] }, { hang: true }]] });
    await panes.send('pane', 'go');
    await expect.poll(() => texts('prompt')).toEqual(['go']);
    expect(await panes.interrupt('pane')).toBe(true);
    await expect.poll(() => events.some(({ type }) => type === 'metrics')).toBe(true);
    expect(statuses().at(-1)).toBe('idle');
  });

  test('after an early interruption, Claude gets the new prompt alone', async () => {
    await start({ adapter: 'claude', bypassPermissions: true }, { claude: [[{ hang: true }]] });
    await panes.send('pane', 'old');
    await expect.poll(output).toContain('Thinking');
    await panes.interrupt('pane');
    await expect.poll(() => panes.screenText('pane')).toContain('❯ old');
    await panes.send('pane', 'new');
    await expect.poll(() => texts('prompt')).toEqual(['old', 'new']);
  });

  test('a change of effort is no turn', async () => {
    await start({ adapter: 'claude' });
    expect(await panes.send('pane', '/effort high')).toBe('taken');
    expect(statuses()).toEqual(['idle']);
  });

  // Codex tells it twice, on its screen and in its file, and either may be read first.
  test.each(['gemini', 'codex'] as const)('a turn that the user types to %s shows as work', async (adapter) => {
    await start({ adapter }, { [adapter]: [[{ await: adapter }]] });
    expect(statuses()).toEqual(['idle']);
    panes.write('pane', 'typed\r');
    await expect.poll(() => statuses().at(-1)).toBe('thinking');
    mkdirSync(`${scriptFile}.shared/marks`, { recursive: true });
    writeFileSync(`${scriptFile}.shared/marks/${adapter}`, '');
    await expect.poll(() => statuses().at(-1)).toBe('idle');
  });
});

test.each([
  ['claude', 'sonnet', 0.01],
  ['codex', 'gpt-6-sol', 0.01],
  ['evu', 'evu-core', 0],
] as const)('%s tells its status, tools and costs through its files', async (adapter, model, usd) => {
  const steps = [{ think: 'hm' }, { tool: 'Bash', detail: 'npm test' }, { wait: 300 }, { usage: [2500, 500] }];
  await start(
    { adapter, model, sessionId: adapter === 'claude' ? randomUUID() : null },
    { [adapter === 'evu' ? 'evu-agent' : adapter]: [steps] },
    { evuHarness: async () => harness, evuCredentials: () => credentials },
  );
  await panes.send('pane', 'go');
  await expect.poll(statuses).toEqual(expect.arrayContaining(['thinking', 'tool_use', 'idle']));
  await expect.poll(() => statuses().at(-1)).toBe('idle');
  expect(events).toContainEqual({ type: 'tool_use', paneId: 'pane', tool: 'Bash', detail: expect.any(String) });
  const metrics = events.flatMap((event) => (event.type === 'metrics' ? event.metrics : [])).at(-1);
  expect(metrics).toMatchObject({ inputTokens: 2500, outputTokens: 500, requests: 1, turns: 1, usd });
});

test.each([
  ['claude', 'sonnet', '--resume'],
  ['codex', 'gpt-6-sol', 'resume'],
] as const)(
  '%s goes on with a session that was cut off: idle, on its own model, and its costs once',
  async (adapter, model, word) => {
    let sessionId: string | null = adapter === 'claude' ? randomUUID() : null;
    const cwd = mkdtempSync(join(root, 'resumed-'));
    const metrics = () => events.flatMap((event) => (event.type === 'metrics' ? event.metrics : [])).at(-1);
    const spent = { inputTokens: 2500, outputTokens: 500, usd: 0.01 };
    const turn = [{ usage: [2500, 500] }, { tool: 'Bash' }, { hang: true }];
    await start({ adapter, model, cwd, sessionId }, { [adapter]: [turn] }, { onSession: (_, id) => (sessionId = id) });
    await panes.send('pane', 'go');
    await expect.poll(metrics).toMatchObject(spent);
    await expect.poll(statuses).toContain('tool_use');
    await panes.closeAll();
    const thread_settings = { model: 'gpt-6-luna' };
    const chosen = JSON.stringify({ payload: { type: 'thread_settings_applied', thread_settings } });
    if (adapter === 'codex') appendFileSync(findCodexRollout(sessionId!)!, `${chosen}\n`);

    await start({ adapter, model, cwd, sessionId, metrics: metrics()! });
    await expect.poll(() => logged('start')[0]?.args.join(' ')).toContain(`${word} ${sessionId}`);
    const told = logged('start')[0]!.args.join(' ');
    expect(/--model (\S+)/.exec(told)?.[1]).toBe(adapter === 'codex' ? 'gpt-6-luna' : undefined);
    await expect.poll(metrics).toMatchObject(spent);
    expect(statuses()).toEqual(['idle']);
  },
);

test('a refused turn of Claude ends at once, with the tokens of its sub-agent', async () => {
  const turn = [{ subAgent: [2500, 500] }, { error: 'API Error: 400 bad' }];
  const never = { ...timings, AGENT_IDLE_QUIET_MS: 60_000, ROLLOUT_IDLE_SAFETY_MS: 60_000 };
  await start({ adapter: 'claude', model: 'sonnet', sessionId: randomUUID() }, { claude: [turn] }, { timings: never });
  await panes.send('pane', 'go');
  await expect.poll(() => statuses().at(-1)).toBe('idle');
  await expect.poll(() => events.findLast(({ type }) => type === 'metrics')).toMatchObject({ metrics: { usd: 0.01 } });
});

test('a turn that ends in an error leaves the pane idle, though no file says so', async () => {
  const sessionId = randomUUID();
  await start({ adapter: 'claude', sessionId }, { claude: [[{ think: 'hm' }, { error: 'overloaded' }]] });
  await panes.send('pane', 'go');
  await expect.poll(output).toContain('overloaded');
  await expect.poll(() => statuses().at(-1)).toBe('idle');

  // Also when the turn's lines are read only after the screen has come to rest.
  const [transcript] = globSync(`${root}/**/.claude/projects/*/${sessionId}.jsonl`);
  const before = statuses().length;
  appendFileSync(transcript!, readFileSync(transcript!));
  await expect.poll(() => statuses().slice(before)).toContain('thinking');
  await expect.poll(() => statuses().at(-1)).toBe('idle');
});

test.runIf(process.platform === 'linux')(
  'a shell rests after its command, whatever its prompt looks like',
  async () => {
    await start({});
    panes.write('pane', "bind 'set enable-bracketed-paste off'; PS1='λ '\r");
    await expect.poll(output).toMatch(/λ $/);
    await panes.send('pane', 'true');
    expect(statuses()).toContain('thinking');
    await expect.poll(() => statuses().at(-1)).toBe('idle');
  },
);

const HERE = "PS1='$ '; bind 'set enable-active-region off'\r";
/** As zsh with the keys of vi. */
const WITHOUT_CTRL_Y = `bind '"\\C-y": self-insert'; ${HERE}`;
/** It gets each key, and doesn't say that its shell takes pastes. */
const ELSEWHERE = "script -qc 'bash --norc --noediting' /dev/null\r";
const LINES = ['echo "ru"n A', 'echo "ru"n B'];
const PASTED = `\x1b[200~${LINES.join('\n')}\x1b[201~`;
const BOTH = /\$ echo "ru"n A\r?\n+\r?echo "ru"n B(?: [\b])?$/;
test.runIf(process.platform === 'linux').each([
  ['behind its end', HERE, LINES[0]!, /\$ echo "ru"n A$/],
  ['behind an Escape of vi', `set -o vi; ${HERE}`, `${LINES[0]}\x1b`, /\$ echo "ru"n A$/],
  ['in several lines', HERE, PASTED, BOTH],
  ['in several lines of one without Ctrl-Y', WITHOUT_CTRL_Y, PASTED, BOTH],
  ['in one behind another program', ELSEWHERE, LINES[0]!, /[$#] echo "ru"n A$/],
])('what stands half typed in a shell, %s, is there again after a sent command', async (_, shell, draft, shown) => {
  await start({});
  const end = () => stripAnsi(output());
  panes.write('pane', shell);
  await expect.poll(end).toMatch(/\n\S*[$#] $/);
  panes.write('pane', draft);
  await expect.poll(end).toMatch(/"ru"n \w$/);
  for (const word of ['one', 'two']) {
    expect(await panes.send('pane', `echo "<$((1 + 1))${word}>"`)).toBe('taken');
    await expect.poll(end).toContain(`<2${word}>`);
    await expect.poll(end).toMatch(shown);
  }
  expect(end()).not.toMatch(/^run/m);
  panes.write('pane', '\r');
  await expect.poll(end).toMatch(/^run A/m);
});

test('beside a job that prints, a sent command brings no older text into an empty line', async () => {
  await start({});
  panes.write('pane', '(until [ -e stop ]; do echo tick; sleep 0.1; done) &\r');
  await expect.poll(output).toContain('tick\r\n');
  panes.write('pane', 'echo "ru"n old\x15');
  await panes.send('pane', 'touch stop');
  await expect.poll(() => statuses().at(-1)).toBe('idle');
  panes.write('pane', '\r');
  await panes.send('pane', 'echo "ru"n new');
  await expect.poll(output).toContain('run new');
  expect(output()).not.toContain('run old');
});

test.each([
  ['by Ctrl-C', `sh -c 'echo "beg"un; exec sleep 60'`, '\x03'], // a shell between two commands may miss the key
  ['by a key, as a pager is', 'read -rsn1 -p "beg"un', 'q'],
])('what stands half typed comes back also when the sent command is ended %s', async (_, command, key) => {
  await start({});
  panes.write('pane', 'echo "ru"n old');
  await expect.poll(output).toContain('old');
  await panes.send('pane', command);
  await expect.poll(output).toContain('begun');
  panes.write('pane', key);
  await expect.poll(() => stripAnsi(output())).toMatch(/begun[^]*"ru"n old$/);
});

test('what is typed while a command is on its way goes on with what stood half typed, and does not run alone', async () => {
  await start({});
  panes.write('pane', 'echo "ru"n o');
  await expect.poll(output).toMatch(/o$/);
  const rest = ['l', 'd', '\r'];
  const mayBegin = () => {
    if (output().includes('"ne"w')) for (const key of rest.splice(0)) panes.write('pane', key);
    return true;
  };
  expect(await panes.send('pane', 'echo "ne"w', { mayBegin })).toBe('taken');
  await expect.poll(() => stripAnsi(output())).toMatch(/^new[^]*"ru"n old$/m);
  expect(rest).toEqual([]);
});

test('a command is kept where the cursor stands within what is half typed', async () => {
  await start({});
  panes.write('pane', 'echo "ru"n old\x1b[D\x1b[D');
  await expect.poll(output).toContain('old');
  expect(await panes.send('pane', 'echo "ne"w')).toBe('takenBack');
  expect(panes.whyNotSent('pane')).toContain('Finish or clear it');
  panes.write('pane', 'c\r');
  await expect.poll(output).toContain('run ocld');
});

test('a command is kept while the shell does not react, and so is what stands half typed there', async () => {
  await start({}, {}, { timings: { ...timings, AFTER_ECHO: { quiet: 60, atMost: 200 } } });
  panes.write('pane', 'echo "pid": $$\r');
  await expect.poll(output).toMatch(/pid: \d+\r?\n[^]*[#$%] /);
  const pid = Number(/pid: (\d+)/.exec(output())![1]);
  panes.write('pane', 'echo "ru"n old');
  await expect.poll(output).toMatch(/old$/);
  process.kill(pid, 'SIGSTOP');
  expect(await panes.send('pane', 'echo "ne"w')).toBe('takenBack');
  process.kill(pid, 'SIGCONT');
  panes.write('pane', '\r');
  await expect.poll(output).toMatch(/^run old/m);
  expect(output()).not.toContain('new');
});

test.runIf(process.platform === 'linux')('an editor gets what is sent, also behind several lines', async () => {
  await start({});
  panes.write('pane', `printf '\\e[?1049h'; stty -icanon; head -2 > heard\r`);
  await expect.poll(output).toContain('\x1b[?1049h');
  panes.write('pane', PASTED);
  await panes.send('pane', ':wq');
  await expect.poll(() => readFileSync(join(work, 'heard'), 'utf8')).toContain(':wq');
});

test('a command is kept where several lines have been begun, and no prompt tells whose they are', async () => {
  await start({});
  panes.write('pane', 'stty -icanon; cat\r'); // as tmux takes them
  await expect.poll(output).toContain('cat\r\n');
  panes.write('pane', PASTED);
  await expect.poll(output).toContain(LINES[1]!);
  expect(await panes.send('pane', 'echo new')).toBe('takenBack');
  expect(output()).not.toContain('new');
});

test('nothing is typed behind an Escape where an editor in a tmux may have it', async () => {
  await start({});
  panes.write('pane', `printf '\\e[?1049h'\r`);
  await expect.poll(output).toContain('\x1b[?1049h');
  panes.write('pane', 'echo "ru"n old\x1b');
  await expect.poll(output).toMatch(/old$/);
  expect(await panes.send('pane', ':w')).toBe('takenBack');
  expect(output()).toMatch(/old$/);
});

test.runIf(process.platform === 'linux')(
  'a command for a tmux in which the person has scrolled up is run',
  async () => {
    await start({});
    const tmux = `#!/bin/bash
stty -icanon -echo
printf '\\e[?1049h\\e[H\\e[2J0:bash\\e[2;115H[3/40]'
while read -rN1 key && [ "$key" != q ]; do :; done
printf '\\e[H\\e[2JStep [3/40]\\r\\n$ '
while read -r line; do printf "ran $line\\n$ "; done`;
    writeFileSync(join(work, 'tmux'), tmux, { mode: 0o755 });
    panes.write('pane', './tmux\r');
    await expect.poll(output).toContain('[3/40]');
    expect(await panes.send('pane', 'echo quick')).toBe('taken');
    await expect.poll(output).toContain('ran echo quick');
    expect(await panes.send('pane', 'echo again')).toBe('taken');
    await expect.poll(output).toContain('ran echo again'); // what a program counts is no place in a text
  },
);

test('a command is kept while the history is searched, and what was found stands there', async () => {
  await start({});
  panes.write('pane', 'echo "ru"n old\r');
  await expect.poll(output).toContain('run old');
  panes.write('pane', '\x12"ru');
  await expect.poll(output).toContain('search');
  expect(await panes.send('pane', 'echo "ne"w')).toBe('takenBack');
  panes.write('pane', '\r');
  await expect.poll(() => output().split('run old')).toHaveLength(3);
});

describe('questions', () => {
  test('a menu holds back prompts, refuses a wrong number and is answered once', async () => {
    const menu = { ask: { kind: 'menu', choices: ['Yes', 'Always', 'No'] } };
    await start({ adapter: 'claude' }, { claude: [[menu, { wait: 600 }, { say: 'went on' }]] });
    await panes.send('pane', 'go');
    await expect.poll(() => panes.pendingPrompt('pane')?.choices).toEqual(['Yes', 'Always', 'No']);
    expect(await panes.send('pane', 'more')).toBe('asks');
    expect(await panes.answer('pane', 7, null)).toBe('refused');
    expect(await panes.answer('pane', null, 'No')).toBe('refused'); // its Enter would say yes
    panes.write('pane', '\x1b[I'); // the terminal on screen got the focus
    expect(panes.pendingPrompt('pane')).not.toBeNull();

    expect(await panes.answer('pane', 2, null)).toBe('taken');
    await expect.poll(output).toContain('went on');
    expect(texts('answer')).toEqual(['2']);
    expect(events.filter(({ type }) => type === 'prompt')).toHaveLength(2);
    expect(statuses()).toEqual(['idle', 'thinking', 'waiting_for_input', 'thinking']);
  });

  test.each([
    ['claude', false],
    ['claude', true],
    ['codex', false],
    ['gemini', false],
    ['grok', false],
  ] as const)(
    'the answer to a menu of %s leaves the next one open (without numbers: %s)',
    async (adapter, unnumbered) => {
      const menu = (text: string) => ({ ask: { kind: 'menu', text, choices: ['Red one', 'Blue one'], unnumbered } });
      await start({ adapter }, { [adapter]: { start: [menu('Which hat?'), menu('Which coat?')] } });
      for (const question of ['Which hat?', 'Which coat?']) {
        await expect
          .poll(() => panes.pendingPrompt('pane'))
          .toMatchObject({ question, choices: ['Red one', 'Blue one'] });
        expect(await panes.answer('pane', 2, null)).toBe('taken');
      }
      await expect.poll(() => texts('answer')).toEqual(['2', '2']);
    },
  );

  test.each([
    ['shell', 'read -s -p "[sudo] password for dev: " a\r', 'hunter2\r'],
    ['grok', 'go\r', 'y'],
  ] as const)('a question of %s that is answered in the terminal leaves it idle', async (adapter, begin, answer) => {
    await start({ adapter }, { grok: [[{ ask: { kind: 'gate' } }]] });
    panes.write('pane', begin);
    await expect.poll(() => statuses().at(-1)).toBe('waiting_for_input');
    panes.write('pane', answer);
    await expect.poll(() => statuses().at(-1)).toBe('idle');
  });

  test.runIf(process.platform === 'linux')('what a program shows as it is typed is no password', async () => {
    await start({});
    panes.write('pane', 'read -p "Password: " a; echo "got <$a>"\r');
    await expect.poll(output).toContain('\rPassword: ');
    expect(await panes.send('pane', 'anything')).toBe('taken');
    await expect.poll(output).toContain('got <anything>');
  });

  test('a yes-or-no question takes the word that it shows', async () => {
    await start({});
    panes.write('pane', 'read -p "Weiter? (s/n) " a; echo "got <$a>"\r');
    await expect.poll(() => panes.pendingPrompt('pane')?.kind).toBe('confirm');
    expect(await panes.answer('pane', 1, null)).toBe('taken');
    await expect.poll(output).toContain('got <s>');
  });

  test.each(['y', ''])('before it is known that a shell asks "(y/n)", the person can answer "%s"', async (said) => {
    await start({});
    panes.write('pane', `read -p "Go on? (y/n) " a; echo "got <$a>"\r`);
    await expect.poll(output).toContain('\rGo on? (y/n) ');
    expect(await panes.send('pane', 'ls', { byPerson: true })).toBe('asks');
    expect(await panes.send('pane', said, { byPerson: true })).toBe('taken');
    await expect.poll(output).toContain(`got <${said}>`);
  });

  test.each([
    '[sudo] password for dev: ',
    ...(process.platform === 'linux' ? ['Mot de passe : ', 'Token '] : []), // by the terminal alone
  ])('a password is asked for once, and never seen: %s', async (question) => {
    await start({});
    panes.write('pane', `read -s -p "${question}" a; sleep 0.6; echo "length \${#a}"\r`);
    await expect.poll(() => panes.pendingPrompt('pane')?.kind).toBe('password');
    expect(await panes.answer('pane', null, 'hunter2')).toBe('refused');
    expect(await panes.sendSecret('pane', 'hunter2')).toBe(true);
    expect(await panes.sendSecret('pane', 'hunter2')).toBe(false);
    await expect.poll(output).toContain('length 7');
    await expect.poll(() => statuses().at(-1)).toBe('idle');
    expect(events.filter(({ type }) => type === 'prompt')).toHaveLength(2);
    expect(JSON.stringify(events) + panes.scrollback('pane')).not.toContain('hunter2');
  });
});

describe('the end of a program', () => {
  test.each([
    ['by itself', [{ exit: 0 }], 0, 'done'],
    ['with a failure', [{ print: 'broken' }, { exit: 3 }], 3, 'error'],
    ['by a signal', [{ run: 'kill -9 $PPID' }], 137, 'error'],
  ])('%s', async (_, begin, code, status) => {
    await start({ adapter: 'claude' }, { claude: { start: begin } });
    await expect
      .poll(() => events.slice(-2))
      .toEqual([
        { type: 'exit', paneId: 'pane', code },
        { type: 'status', paneId: 'pane', status },
      ]);
    expect(panes.scrollback('pane')).toContain('claude is ready');

    const { length } = events;
    panes.write('pane', 'x');
    panes.resize('pane', 80, 24);
    expect([await panes.send('pane', 'x'), await panes.interrupt('pane'), await panes.answer('pane', 1, null)]).toEqual(
      ['takenBack', false, 'refused'],
    );
    expect([events.length, panes.panePids()]).toEqual([length, []]);
  });

  test('a later close signals nobody: the number may belong to a stranger by then', async () => {
    await start({ adapter: 'claude' }, { claude: { start: [{ exit: 0 }] } });
    await expect.poll(() => statuses().at(-1)).toBe('done');
    const { pid } = logged('start')[0]!;
    const kill = vi.spyOn(process, 'kill');
    onTestFinished(() => kill.mockRestore());
    await panes.close('pane');
    expect(kill.mock.calls.filter(([target]) => Math.abs(target) === pid)).toEqual([]);
  });

  test('what an agent runs in a group of its own ends with the pane', async () => {
    const begin = [{ run: `set -m; sleep 60 & echo $! > ${root}/job; wait` }];
    await start({ adapter: 'grok' }, { grok: { start: begin } });
    const job = await vi.waitUntil(
      () => existsSync(`${root}/job`) && Number(readFileSync(`${root}/job`, 'utf8')),
      15_000,
    );
    await panes.close('pane');
    await expect.poll(() => isRunning(job)).toBe(false);
  });

  test('a stubborn program goes with the server that it started, and its home is taken away after it', async () => {
    const release = vi.fn<() => Promise<void>>(async () => {
      expect(isRunning(pid)).toBe(false);
    });
    const begin = [{ ignoreTerm: true }, { run: 'trap "" TERM; sleep 60 & echo $! > server' }];
    await start({ adapter: 'grok' }, { grok: { start: begin } }, { mcpConfig: () => ({ privateDir: '/x', release }) });
    const { pid } = panes.panePids()[0]!;
    const server = Number(readFileSync(join(work, 'server'), 'utf8'));
    expect([isRunning(pid), isRunning(server)]).toEqual([true, true]);
    await panes.close('pane');
    expect(release).toHaveBeenCalled();
    await expect.poll(() => isRunning(server)).toBe(false);
  });
});

describe('our own agent CLI', () => {
  test.each([
    ['missing', { evuHarness: async () => ({ ...harness, installed: false }) }, 'Evu Agent binary not found.'],
    [
      'of another version',
      { evuHarness: async () => ({ ...harness, version: '0.1.1', versionOk: false }) },
      'CLI_UPDATE_REQUIRED: Evu Agent binary is out of date (found 0.1.1).',
    ],
    ['without a key', { evuHarness: async () => harness }, 'No Evu Agent credential available.'],
  ])('%s', async (_, hooks, message) => {
    const release = vi.fn<() => Promise<void>>(async () => {});
    await start({ adapter: 'evu' }, {}, { ...hooks, mcpConfig: () => ({ release }) });
    expect(events).toEqual([
      { type: 'error', paneId: 'pane', message: expect.stringContaining(message) },
      { type: 'status', paneId: 'pane', status: 'error' },
    ]);
    expect(release).toHaveBeenCalled();
    expect(panes.scrollback('pane')).toContain(message); // for a terminal that comes later
  });

  test('gets its login in a file of its own, and no key of another vendor', async () => {
    vi.stubEnv('OPENAI_API_KEY', 'sk-user');
    await start({ adapter: 'evu' }, {}, { evuHarness: async () => harness, evuCredentials: () => credentials });
    const [{ args, env }] = logged('start') as [LogLine];
    expect(env).not.toContain('OPENAI_API_KEY');
    const authFile = args[args.indexOf('--auth') + 1]!;
    expect(JSON.parse(readFileSync(authFile, 'utf8'))).toEqual(credentials);
    await panes.close('pane');
    expect(() => readFileSync(authFile)).toThrow('ENOENT');
  });
});

test('a flood arrives whole, in few pieces', async () => {
  await start({ adapter: 'grok' }, { grok: [[{ flood: 5_000_000 }, { say: 'the end' }]] });
  await panes.send('pane', 'go');
  await vi.waitUntil(() => panes.screenText('pane')?.includes('flood\nthe end'), { timeout: 90_000, interval: 200 });
  expect(output().match(/(?:flood ){13}\r\n/g)!.length).toBeGreaterThanOrEqual(5_000_000 / 80);
  expect(events.length).toBeLessThan(1500); // the program prints some 4,200
});
