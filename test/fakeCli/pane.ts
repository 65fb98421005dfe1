/** A fake CLI in a terminal: it draws a screen, reads keys and plays one turn for each prompt. */
import { doCommonStep, log, type Part, type Question, type Step } from './scenario.ts';

/** How one CLI shows its work, on the screen and in its files. */
export interface PaneDialect {
  /** What it shows when it waits for a prompt. */
  composer: string;
  /** What it shows while it works. */
  busy: string;
  /** Ran before the first screen, such as a question whether the folder is trusted. */
  gate?(): Question | undefined;
  turnStarts?(prompt: string): void;
  /** Every step that is not common to all; the screen shows it as well. */
  step?(step: Step): void | Promise<void>;
  turnEnds?(how: 'done' | 'interrupted'): void;
}

const ESC = '\x1b';
const PASTE_START = `${ESC}[200~`;
const PASTE_END = `${ESC}[201~`;

/** Keys as they arrive, cut into submitted texts, single keys and escapes. */
class Keyboard {
  #line = '';
  #pasting = false;
  /** Takes the next key by itself: a gate or a menu is open. */
  onKey: ((key: string) => void) | undefined;
  onSubmit: (text: string) => void = () => {};
  onEscape: () => void = () => {};

  constructor() {
    process.stdin.setRawMode(true);
    process.stdin.setEncoding('utf8');
    process.stdin.on('data', (data: string) => this.#read(data));
    process.stdin.on('end', () => process.exit(0));
  }

  #read(data: string) {
    // One piece may hold a paste, text and keys.
    // oxlint-disable-next-line no-control-regex -- keys begin with these
    for (const key of data.match(/\x1b\[20[01]~|\x1b\[[\d;?]*[A-Za-z~]|[^]/gu) ?? []) {
      if (key === `${ESC}[I` || key === `${ESC}[O`) continue; // the terminal's focus
      if (key === PASTE_START || key === PASTE_END) this.#pasting = key === PASTE_START;
      else if (this.#pasting) this.#line += key;
      else if (key === '\x03') process.exit(130);
      else if (this.onKey) this.onKey(key);
      else if (key === ESC) this.onEscape();
      else if (key === '\r') {
        this.onSubmit(this.#line);
        this.#line = '';
      } else if (!key.startsWith(ESC)) this.#line += key;
    }
  }
}

const print = (text: string) => void process.stdout.write(text);

const screenOf = ({ kind, text = 'Do you want to proceed?', choices = ['Yes', 'No'] }: Question): string => {
  if (kind === 'password') return text;
  if (kind === 'confirm') return `${text} (y/n) `;
  if (kind === 'gate') return text;
  const menu = choices.map((choice, index) => `${index ? ' ' : '❯'} ${index + 1}. ${choice}\n`).join('');
  return `${text}\n${menu}\nEnter to confirm · Esc to cancel`;
};

export const playPane = async (name: string, part: Part, dialect: PaneDialect): Promise<void> => {
  const keyboard = new Keyboard();

  const ask = (question: Question) =>
    new Promise<void>((answered) => {
      print(`\n${screenOf(question)}`);
      let answer = '';
      keyboard.onKey = (key) => {
        if (key !== '\r' && question.kind !== 'password') print(key);
        if (key !== '\r') answer += key;
        if (key !== '\r' && question.kind !== 'gate') return;
        keyboard.onKey = undefined;
        log({ event: 'answer', name, text: answer });
        print('\n');
        answered();
      };
    });

  const play = async (steps: readonly Step[], signal: AbortSignal) => {
    for (const step of steps) {
      signal.throwIfAborted();
      if (await doCommonStep(step, signal)) continue;
      if ('ask' in step) await ask(step.ask);
      else if ('say' in step) print(`${step.say}\n`);
      else if ('tool' in step) print(`● ${step.tool}(${step.detail ?? ''})\n`);
      else if ('error' in step) print(`Error: ${step.error}\n`);
      await dialect.step?.(step);
    }
  };

  const waiting: { prompt: string; signal: AbortSignal }[] = [];
  let wakeUp = () => {};
  let escape = new AbortController(); // stops all turns that were asked for before the key
  keyboard.onSubmit = (text) => {
    log({ event: 'prompt', name, text });
    waiting.push({ prompt: text, signal: escape.signal });
    wakeUp();
  };
  keyboard.onEscape = () => {
    escape.abort();
    escape = new AbortController();
  };

  const gate = dialect.gate?.();
  if (gate) await ask(gate);
  print(`${name} is ready\n`);
  await play(part.start, new AbortController().signal);
  for (let count = 0; ; count++) {
    print(dialect.composer);
    while (!waiting.length) await new Promise<void>((resolve) => (wakeUp = resolve));
    const { prompt, signal } = waiting.shift()!;
    dialect.turnStarts?.(prompt);
    print(`\n${dialect.busy}\n`);
    try {
      await play(part.turns[count] ?? [{ say: 'ok' }], signal);
      dialect.turnEnds?.('done');
    } catch (error) {
      if (!signal.aborted) throw error;
      print('\nInterrupted\n');
      dialect.turnEnds?.('interrupted');
    }
  }
};
