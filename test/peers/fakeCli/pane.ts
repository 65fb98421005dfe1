/** A fake CLI in a terminal: it draws a screen, reads keys and plays one turn for each prompt. */
import { box, type Dialect, type MenuStyle } from './dialects/dialect.ts';
import { McpServers } from './mcp.ts';
import { log, type Part, type Question } from './scenario.ts';
import { playSteps, playTurn, Prompts, type Told } from './turn.ts';

const ESC = '\x1b';
const PASTE_START = `${ESC}[200~`;
const PASTE_END = `${ESC}[201~`;

/** Keys as they arrive, cut into submitted texts, single keys and escapes. */
class Keyboard {
  line = '';
  #pasting = false;
  /** Takes the next key by itself: a gate or a menu is open. */
  onKey: ((key: string) => void) | undefined;
  onSubmit: (text: string) => void = () => {};
  onEdit: () => void = () => {};
  onEscape: () => void = () => {};

  constructor() {
    process.stdin.setRawMode(true);
    process.stdin.setEncoding('utf8');
    process.stdin.on('data', (data: string) => this.#read(data));
    process.stdin.on('end', () => process.exit(0));
  }

  #read(data: string) {
    const before = this.line;
    // One piece may hold a paste, text and keys.
    // oxlint-disable-next-line no-control-regex -- keys begin with these
    for (const key of data.match(/\x1b\[20[01]~|\x1b\[[\d;?]*[A-Za-z~]|[^]/gu) ?? []) {
      if (key === `${ESC}[I` || key === `${ESC}[O`) continue; // the terminal's focus
      if (key === PASTE_START || key === PASTE_END) this.#pasting = key === PASTE_START;
      else if (this.#pasting) this.line += key;
      else if (key === '\x03' && this.line) this.line = '';
      else if (key === '\x03') process.exit(130);
      else if (this.onKey) this.onKey(key);
      else if (key === ESC) this.onEscape();
      else if (key === '\r') {
        if (this.line) this.onSubmit(this.line);
        this.line = '';
      } else if (!key.startsWith(ESC)) this.line += key;
    }
    if (this.line !== before && !this.#pasting) this.onEdit();
  }
}

const write = (text: string) => void process.stdout.write(text);

const textOf = (told: Told): string => {
  if (told.type === 'say') return `${told.text}\n`;
  if (told.type === 'call') return `● ${told.call.tool}(${Object.values(told.call.input).join(', ')})\n`;
  if (told.type === 'image') return `Image: ${told.name}\n`;
  if (told.type === 'end' && told.how === 'interrupted') return '\nInterrupted\n';
  return told.type === 'end' && told.how === 'failed' ? `Error: ${told.message}\n` : '';
};

/** The end of the screen, which is drawn over: the input line, a menu, or the sign of work. */
class Foot {
  #rows = 0;

  /** Cut at the edge, so that its height is known. */
  show(text: string, rows = text.split('\n').length - 1): void {
    this.erase();
    write(`${ESC}[?7l${text}${ESC}[?7h`);
    this.#rows = rows;
  }

  /** As the real ones draw: by cursor moves, without a blank or a line feed between the words. */
  draw(rows: string[]): void {
    const moved = rows.map((row) => `${row.replace(/ +/g, ({ length }) => `${ESC}[${length}C`)}\r${ESC}[1B`);
    this.show(`${'\n'.repeat(rows.length)}${ESC}[${rows.length}A${moved.join('')}`, rows.length);
  }

  erase(): void {
    if (this.#rows) write(`\r${ESC}[${this.#rows}A${ESC}[J`);
    this.#rows = 0;
  }
}

const PLAIN_MENU: MenuStyle = { pointer: '❯', hint: 'Enter to confirm · Esc to cancel' };

/** A digit chooses at once. Answers the choice, counted from 1; 0 after Escape. */
const askMenu = (question: Question, { pointer, hint }: MenuStyle, foot: Foot, keyboard: Keyboard) => {
  const { text = 'Do you want to proceed?', choices = ['Yes', 'No'], unnumbered } = question;
  let at = 0;
  const draw = () => {
    const shown = choices.map((choice, i) => `${i === at ? pointer : ' '} ${unnumbered ? '' : `${i + 1}. `}${choice}`);
    const rows = [...text.split('\n'), '', ...shown];
    const edge = '─'.repeat(24);
    foot.draw(hint ? [edge, ...rows, '', hint] : [`╭${edge}╮`, ...rows.map((row) => `│ ${row} │`), `╰${edge}╯`]);
  };
  draw();
  return new Promise<number>((choose) => {
    keyboard.onKey = (key) => {
      if (key === '\r' || key === ESC) choose(key === ESC ? 0 : at + 1);
      else if (!unnumbered && choices[Number(key) - 1]) choose(Number(key));
      else if (key === `${ESC}[A` || key === `${ESC}[B`) {
        at = (at + (key.endsWith('B') ? 1 : choices.length - 1)) % choices.length;
        draw();
      }
    };
  });
};

/** Printed line by line. A gate takes one key, the others a line. */
const askPlainly = ({ kind, text = 'Do you want to proceed?' }: Question, keyboard: Keyboard) =>
  new Promise<string>((answered) => {
    write(`\n${text}${kind === 'confirm' ? ' (y/n) ' : ''}`);
    let answer = '';
    keyboard.onKey = (key) => {
      if (key !== '\r' && kind !== 'password') write(key);
      if (key !== '\r') answer += key;
      if (key !== '\r' && kind !== 'gate') return;
      write('\n');
      answered(answer);
    };
  });

export const playPane = async (name: string, args: readonly string[], part: Part, dialect: Dialect): Promise<void> => {
  const keyboard = new Keyboard();
  const prompts = new Prompts(name);
  const foot = new Foot();
  const print = (text: string) => {
    foot.erase();
    write(text);
  };
  let takesInput = false;
  const showInput = () => {
    const { line } = keyboard;
    const typed = /^.{1,20}$/.test(line) ? line : `[Pasted ${line.length}]`;
    if (takesInput) foot.show(line ? box(`${dialect.mark ?? '>'} ${typed}`) : dialect.composer);
  };
  keyboard.onEdit = showInput;
  keyboard.onEscape = () => prompts.interrupt();
  keyboard.onSubmit = (text) => {
    const answer = dialect.command?.(text);
    if (answer === undefined) return prompts.add(text);
    log({ event: 'command', name, text });
    print(`\n${answer}\n`);
  };

  const ask = async (question: Question) => {
    foot.erase();
    const text = question.text ?? (question.kind === 'gate' ? dialect.gate : undefined);
    const answer = await (question.kind === 'menu'
      ? askMenu(question, dialect.menu ?? PLAIN_MENU, foot, keyboard)
      : askPlainly({ ...question, text }, keyboard));
    keyboard.onKey = undefined;
    foot.erase();
    log({ event: 'answer', name, text: String(answer) });
    if (answer === 0) prompts.interrupt();
    if (question.choices?.[Number(answer) - 1] === 'No, exit') process.exit(1);
  };

  const writeDown = dialect.files?.(args);
  let hasAnswered = false;
  const stage = {
    servers: new McpServers(name, dialect.servers(args)),
    ask,
    makeRoom: () => foot.erase(),
    tell: (told: Told) => {
      if (textOf(told)) print(textOf(told));
      if (told.type !== 'end') hasAnswered = told.type !== 'turn';
      writeDown?.(told);
    },
  };

  for (const question of dialect.firstQuestions?.(args) ?? []) await ask(question);
  print(`\x1b[?2004h${name} is ready\n`); // pasted lines are one text
  await playSteps(part.start, { ...stage, signal: new AbortController().signal });
  for (let count = 0; ; count++) {
    takesInput = true;
    showInput();
    const { prompt, signal } = (await prompts.next())!;
    takesInput = false;
    foot.show(`${dialect.busy}\n`);
    await playTurn(prompt, part.turns[count] ?? [{ say: 'ok' }], { ...stage, signal });
    if (dialect.returnsStoppedPrompt && signal.aborted && !hasAnswered) keyboard.line = prompt;
  }
};
