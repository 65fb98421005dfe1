/** A fake CLI in a terminal: it draws a screen, reads keys and plays one turn for each prompt. */
import type { Dialect } from './dialects/dialect.ts';
import { McpServers } from './mcp.ts';
import { log, type Part, type Question } from './scenario.ts';
import { playSteps, playTurn, Prompts, type Told } from './turn.ts';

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

const show = (told: Told) => {
  if (told.type === 'say') print(`${told.text}\n`);
  else if (told.type === 'call') print(`● ${told.call.tool}(${Object.values(told.call.input).join(', ')})\n`);
  else if (told.type === 'image') print(`Image: ${told.name}\n`);
  else if (told.type === 'end' && told.how === 'interrupted') print('\nInterrupted\n');
  else if (told.type === 'end' && told.how === 'failed') print(`Error: ${told.message}\n`);
};

const screenOf = ({ kind, text = 'Do you want to proceed?', choices = ['Yes', 'No'] }: Question): string => {
  if (kind === 'password' || kind === 'gate') return text;
  if (kind === 'confirm') return `${text} (y/n) `;
  const menu = choices.map((choice, index) => `${index ? ' ' : '❯'} ${index + 1}. ${choice}\n`).join('');
  return `${text}\n${menu}\nEnter to confirm · Esc to cancel\n`;
};

export const playPane = async (name: string, args: readonly string[], part: Part, dialect: Dialect): Promise<void> => {
  const keyboard = new Keyboard();
  const prompts = new Prompts(name);
  keyboard.onEscape = () => prompts.interrupt();
  keyboard.onSubmit = (text) => {
    const answer = dialect.command?.(text);
    if (answer === undefined) return prompts.add(text);
    log({ event: 'command', name, text });
    print(`\n${answer}\n${dialect.composer}`);
  };

  const ask = (question: Question) =>
    new Promise<void>((answered) => {
      const text = question.text ?? (question.kind === 'gate' ? dialect.gate : undefined);
      print(`\n${screenOf({ ...question, ...(text !== undefined && { text }) })}`);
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

  const writeDown = dialect.files?.(args);
  const stage = {
    servers: new McpServers(name, dialect.servers(args)),
    ask,
    tell: (told: Told) => {
      show(told);
      writeDown?.(told);
    },
  };

  const question = dialect.firstQuestion?.();
  if (question) await ask(question);
  print(`\x1b[?2004h${name} is ready\n`); // pasted lines are one text
  await playSteps(part.start, { ...stage, signal: new AbortController().signal });
  for (let count = 0; ; count++) {
    print(dialect.composer);
    const { prompt, signal } = (await prompts.next())!;
    print(`\n${dialect.busy}\n`);
    await playTurn(prompt, part.turns[count] ?? [{ say: 'ok' }], { ...stage, signal });
  }
};
