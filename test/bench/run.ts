/**
 * Measures the hot paths, each against the bare part beneath it in the same run, and prints one table.
 *
 *   npm run bench                  all of them, in some minutes
 *   npm run bench -- tool card     these alone
 *
 * Each has a process of its own: what one leaves in memory slows the next.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { parseArgs } from 'node:util';
import { botStream } from './botStream.ts';
import { call } from './call.ts';
import { card } from './card.ts';
import { companion } from './companion.ts';
import type { Comparison } from './compare.ts';
import { context } from './context.ts';
import { day } from './day.ts';
import { decisions } from './decisions.ts';
import { desktop } from './desktop.ts';
import { echo } from './echo.ts';
import { evolution } from './evolution.ts';
import { journey } from './journey.ts';
import { memory } from './memory.ts';
import { shell, start, year } from './start.ts';
import { plugins } from './plugins.ts';
import { teach } from './teach.ts';
import { terminal } from './terminal.ts';
import { tool } from './tool.ts';
import { voice } from './voice.ts';
import { watching } from './watching.ts';
import { web } from './web.ts';

type Goal = { atMost: number } | { atLeast: number } | { longerBy: number };

type Result = Comparison | Record<string, Comparison>;

interface Row {
  path: string;
  unit: string;
  goal: Goal;
}

const benches: Record<string, { measure: () => Promise<Result>; rows: Row[] }> = {
  start: { measure: start, rows: [{ path: 'npm start to the first screen', unit: 'ms', goal: { atMost: 1.5 } }] },
  shell: {
    measure: shell,
    rows: [{ path: 'start with a login shell of 2 s: against none', unit: 'ms', goal: { atMost: 1.05 } }],
  },
  year: {
    measure: year,
    rows: [
      { path: "start with a year's state: against a small one", unit: 'ms', goal: { atMost: 1.5 } },
      { path: "main process with a year's state: against a small one", unit: 'MB', goal: { atMost: 1.7 } },
      { path: 'that main process at rest, 30 s after the start', unit: 'MB', goal: { atMost: 1.4 } },
    ],
  },
  watching: {
    measure: watching,
    rows: [
      { path: 'CPU with nine working dots and a focused terminal', unit: '%', goal: { atMost: 0.35 } },
      { path: 'CPU when all nine panes also repaint', unit: '%', goal: { atMost: 0.8 } },
    ],
  },
  terminal: {
    measure: terminal,
    rows: [{ path: '50 MB of output to the painted terminal', unit: 'MB/s', goal: { atLeast: 1.1 } }],
  },
  echo: {
    measure: echo,
    rows: [
      { path: 'key to its echo beside 8 busy panes: median', unit: 'ms', goal: { longerBy: 3 } },
      { path: 'key to its echo beside 8 busy panes: 95th percentile', unit: 'ms', goal: { longerBy: 8 } },
    ],
  },
  day: {
    measure: day,
    rows: [{ path: 'key to its echo in a full day: 95th percentile', unit: 'ms', goal: { longerBy: 8 } }],
  },
  call: { measure: call, rows: [{ path: 'call of the UI to the main process', unit: 'ms', goal: { atMost: 1.1 } }] },
  tool: { measure: tool, rows: [{ path: 'tool call of an agent', unit: 'ms', goal: { atMost: 2 } }] },
  card: { measure: card, rows: [{ path: 'one card of 10,000 moved and saved', unit: 'ms', goal: { atMost: 6 } }] },
  memory: { measure: memory, rows: [{ path: 'memory with six idle panes', unit: 'MB', goal: { atMost: 1.5 } }] },
  decisions: {
    measure: decisions,
    rows: [
      { path: 'question to the decision service', unit: 'ms', goal: { longerBy: 0.6 } },
      { path: 'scrubbing 200,000 hostile characters, and 20,000', unit: 'ms', goal: { atMost: 12.5 } },
    ],
  },
  botStream: {
    measure: botStream,
    rows: [
      { path: 'streamed answer, 2,000 messages: against plain text', unit: 'ms', goal: { atMost: 1.25 } },
      { path: 'streamed answer, 2,000 messages: against 20', unit: 'ms', goal: { atMost: 1.05 } },
      { path: 'streamed answer of 100,000 characters: against 10,000', unit: 'ms', goal: { atMost: 12 } },
    ],
  },
  journey: {
    measure: journey,
    rows: [
      { path: "a bot's record on a board of 500 cards: against 50", unit: 'ms', goal: { atMost: 1.3 } },
      { path: 'those 500 cards listed for the screen', unit: 'ms', goal: { atMost: 2.5 } },
    ],
  },
  companion: {
    measure: companion,
    rows: [
      { path: "a companion's snapshot with 5,000 cards", unit: 'ms', goal: { atMost: 1.5 } },
      { path: '20 MB of build output searched for servers', unit: 'ms', goal: { atMost: 2 } },
      { path: '10 MiB from a phone, with its vault writes', unit: 'ms', goal: { atMost: 2.5 } },
    ],
  },
  evolution: {
    measure: evolution,
    rows: [
      { path: '50,000 executions: one settles, two views', unit: 'ms', goal: { atMost: 0.2 } },
      { path: '50,000 executions: key echo, 95th percentile', unit: 'ms', goal: { longerBy: 5 } },
      { path: '50,000 executions: start to the first screen', unit: 'ms', goal: { atMost: 1.15 } },
    ],
  },
  plugins: {
    measure: plugins,
    rows: [
      { path: "small request of a plug-in's view", unit: 'ms', goal: { atMost: 1.5 } },
      { path: "a sidecar's line of 40 MB: against 4 MB", unit: 'ms', goal: { atMost: 10 } },
    ],
  },
  context: {
    measure: context,
    rows: [
      { path: 'search for a sentence in 100,000 facts', unit: 'ms', goal: { atMost: 1.5 } },
      { path: 'briefing and boot memory: 100,000 facts, and 10,000', unit: 'ms', goal: { atMost: 1.3 } },
      { path: 'longest pause while a graph of 15,000 files is built', unit: 'ms', goal: { atMost: 0.1 } },
    ],
  },
  desktop: {
    measure: desktop,
    rows: [
      { path: 'a click on the desktop', unit: 'ms', goal: { atMost: 0.45 } },
      { path: 'ten windows, and the controls of one', unit: 'ms', goal: { atMost: 2 } },
      { path: 'a picture of the screen for a bot', unit: 'ms', goal: { atMost: 2.5 } },
    ],
  },
  voice: {
    measure: voice,
    rows: [
      { path: 'idle app with the assistant: against none', unit: '%', goal: { longerBy: 0.6 } },
      { path: 'listening for the name in a silent room', unit: '%', goal: { atMost: 0.6 } },
      { path: '4,000 spoken characters understood: against 400', unit: 'ms', goal: { atMost: 12 } },
    ],
  },
  teach: {
    measure: teach,
    rows: [
      // Nearly all of it is the browser's own word of each request.
      { path: 'load of a page with 200 scripts while recording', unit: 'ms', goal: { atMost: 1.35 } },
      { path: 'a recorded click among 2,000 buttons', unit: 'ms', goal: { atMost: 0.6 } },
    ],
  },
  web: {
    measure: web,
    rows: [
      { path: 'scan of a web page with 20,000 controls', unit: 'ms', goal: { atMost: 1.7 } },
      { path: 'that scan: against 2,000 controls', unit: 'ms', goal: { atMost: 4 } },
      { path: 'hidden read of a web page, with its flush', unit: 'ms', goal: { atMost: 1.4 } },
    ],
  },
};

const judge = ({ ours, bare }: Comparison, { goal, unit }: Row): { ratio: string; goal: string; met: boolean } => {
  if ('longerBy' in goal) {
    const more = ours - bare;
    return {
      ratio: `${more < 0 ? '−' : '+'}${Math.abs(more).toFixed(2)} ${unit}`,
      goal: `≤ +${goal.longerBy} ${unit}`,
      met: more <= goal.longerBy,
    };
  }
  const ratio = ours / bare;
  const [sign, limit, met] =
    'atMost' in goal ? ['≤', goal.atMost, ratio <= goal.atMost] : ['≥', goal.atLeast, ratio >= goal.atLeast];
  return { ratio: `${ratio.toFixed(2)} ×`, goal: `${sign} ${limit} ×`, met };
};

const widths = [54, 14, 14, 10, 10, 0];
const print = (...cells: string[]) =>
  console.log(
    cells
      .map((cell, column) => cell.padEnd(widths[column]!))
      .join('')
      .trimEnd(),
  );

const { positionals } = parseArgs({ allowPositionals: true });
const unknown = positionals.filter((name) => !(name in benches));
if (unknown.length > 0) {
  console.error(`There is no ${unknown.join(', ')}. Choose from: ${Object.keys(benches).join(', ')}`);
  process.exit(1);
}

if (process.send) {
  const result = await benches[positionals[0]!]!.measure();
  await new Promise((sent) => process.send!(result, sent));
  process.exit(); // the servers of the bare pages still listen
}

/** Nothing, if it broke off: it has said why. */
const measureApart = async (name: string): Promise<Result | undefined> => {
  const child = fork(import.meta.filename, [name]);
  let result: Result | undefined;
  child.on('message', (message: Result) => (result = message));
  await once(child, 'close');
  return result;
};

print('path', 'ours', 'bare', 'ratio', 'goal');
for (const [name, { rows }] of Object.entries(benches)) {
  if (positionals.length > 0 && !positionals.includes(name)) continue;
  const result = await measureApart(name);
  if (!result) {
    process.exitCode = 1;
    continue;
  }
  const comparisons = 'ours' in result ? [result as Comparison] : Object.values(result);
  for (const [index, row] of rows.entries()) {
    const { path, unit } = row;
    const comparison = comparisons[index]!;
    const verdict = judge(comparison, row);
    const [ours, bare] = [comparison.ours, comparison.bare].map((value) => `${Number(value.toPrecision(3))} ${unit}`);
    const notes = [
      !verdict.met && 'missed',
      comparison.unsteady && 'unsteady: the machine is busy',
      comparison.note,
    ].filter(Boolean);
    print(path, ours!, bare!, verdict.ratio, verdict.goal, notes.join(', '));
  }
}
