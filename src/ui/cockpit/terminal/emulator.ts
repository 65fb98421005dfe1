import '@xterm/xterm/css/xterm.css';
import { START_SIZE } from '@halvek/shared/domain/pane';
import { limitCounts } from '@halvek/shared/terminalCounts';
import { pasteableText } from '@halvek/shared/values';
import type { FitAddon } from '@xterm/addon-fit';
import type { ITerminalOptions, ITheme, Terminal } from '@xterm/xterm';
import { isMac } from '../../kit/index.ts';
import { chordOf } from './chord.ts';
import { WEB_ADDRESS } from './webAddress.ts';

const COLOURS = ['black', 'red', 'green', 'yellow', 'blue', 'magenta', 'cyan', 'white'] as const;

/** The terminal colours of the style sheet. The emulator can't read variables, and knows colours only with commas. */
const readTheme = (): ITheme => {
  const style = getComputedStyle(document.documentElement);
  const colour = (name: string) =>
    style
      .getPropertyValue(`--term-${name}`)
      .trim()
      .replace(/^rgb\((\d+) (\d+) (\d+) \/ (.+)\)$/, 'rgba($1, $2, $3, $4)');
  const theme: Record<string, string> = {
    background: colour('background'),
    foreground: colour('foreground'),
    cursor: colour('cursor'),
    cursorAccent: colour('background'),
    selectionBackground: colour('selection'),
    selectionForeground: colour('foreground'), // else inverse text is dark on dark while it is marked
  };
  for (const name of COLOURS) {
    theme[name] = colour(name);
    theme[`bright${name[0]!.toUpperCase()}${name.slice(1)}`] = colour(`bright-${name}`);
  }
  return theme;
};
let xtermTheme: ITheme | undefined;

/**
 * Many prompts print signs of their own, such as a branch, which only these fonts have. Terminals look in all that are
 * installed, but browsers only in those that are named.
 */
const PROMPT_FONTS = [
  'Symbols Nerd Font Mono',
  'MesloLGS NF',
  'MesloLGS Nerd Font',
  'JetBrainsMono Nerd Font',
  'FiraCode Nerd Font',
  'Hack Nerd Font',
  'CaskaydiaCove Nerd Font',
  'PowerlineSymbols',
];

const xtermOptions: ITerminalOptions = {
  fontFamily: `'Geist Mono', ui-monospace, SFMono-Regular, Menlo, monospace, '${PROMPT_FONTS.join("', '")}'`,
  fontSize: 11.5,
  lineHeight: 1.35 / 1.3, // the emulator multiplies the font's own box, which is 1.3 times its size
  letterSpacing: 0,
  cursorStyle: 'bar',
  cursorBlink: true,
  cursorInactiveStyle: 'none',
  scrollback: 5_000,
  smoothScrollDuration: 0,
  convertEol: false,
  allowProposedApi: true, // for the widths of emoji
  minimumContrastRatio: 4.5, // programs set light text on their own red and green
};

let xterm: typeof import('./xterm.ts');
let loading: Promise<unknown> | undefined;

/** An emulator measures its font once, when it is opened; with a stand-in it would keep the wrong number of columns. */
const loadFont = async () => document.fonts?.load(`${xtermOptions.fontSize}px 'Geist Mono'`);

/** Must have settled before the first `createEmulator`. */
export const loadEmulator = (): Promise<unknown> =>
  (loading ??= Promise.all([
    import('./xterm.ts').then((library) => (xterm = library)),
    loadFont().catch((error: unknown) => console.error(error)),
  ]));

/** Ctrl+C is the program's, so Ctrl+Shift+C and Ctrl+Insert copy. By its code, the key is the same in every layout. */
const isCopyKey = ({ ctrlKey, shiftKey, altKey, key, keyCode }: KeyboardEvent) =>
  ctrlKey && !altKey && (shiftKey ? String.fromCharCode(keyCode) === 'C' : key === 'Insert');

/** Programs need Tab, and Escape without Shift. No terminal tells them of Shift with it. */
const isWayOut = ({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent) =>
  key === 'Escape' && shiftKey && !ctrlKey && !altKey && !metaKey;

export const createWebLinks = (follow: (event: MouseEvent, url: string) => void) =>
  new xterm.WebLinksAddon(follow, { urlRegex: WEB_ADDRESS });

export const createEmulator = (): { terminal: Terminal; fit: FitAddon } => {
  const terminal = new xterm.Terminal({ ...xtermOptions, ...START_SIZE, theme: (xtermTheme ??= readTheme()) });
  const fit = new xterm.FitAddon();
  terminal.loadAddon(fit);
  terminal.loadAddon(new xterm.UnicodeGraphemesAddon()); // else an emoji takes one cell, and covers the next
  limitCounts(terminal);
  terminal.attachCustomKeyEventHandler((event) => {
    if (isWayOut(event)) {
      terminal.element!.parentElement!.focus(); // from there, Tab goes on
      return false;
    }
    const chord = isMac && event.altKey ? undefined : chordOf(event); // there, Alt writes signs
    if (chord !== undefined) {
      if (chord) event.preventDefault();
      if (chord && event.type === 'keydown') terminal.input(chord);
      return false;
    }
    if (!isCopyKey(event)) return true;
    event.preventDefault();
    if (event.type === 'keydown' && terminal.hasSelection())
      void navigator.clipboard.writeText(terminal.getSelection());
    return false;
  });
  return { terminal, fit };
};

/** Pastes only text, no keys: a web page can hide some in what the person copies. For a terminal that was opened. */
export const guardPastes = (terminal: Terminal): void =>
  terminal.element!.addEventListener(
    'paste',
    (event) => {
      event.preventDefault();
      event.stopPropagation();
      terminal.paste(pasteableText(event.clipboardData?.getData('text/plain') ?? ''));
    },
    { capture: true },
  );

/**
 * Sends at once what an input method writes: a letter with its accent, a word in Korean, an emoji. The emulator itself looks
 * a moment later what has come into its field, and the keys pressed meanwhile came before it, in its place or twice. So
 * nothing stays in the field. For a terminal that was opened.
 */
export const sendComposedText = (terminal: Terminal): void => {
  const [element, field] = [terminal.element!, terminal.textarea!];
  let before = '';
  element.addEventListener('compositionstart', () => (before = field.value));
  element.addEventListener('compositionend', ({ data }) => {
    field.value = before;
    if (data) terminal.input(data);
  });
  element.addEventListener('keypress', (event) => event.preventDefault()); // the emulator has sent it
  element.addEventListener('beforeinput', (event) => {
    if (event.isComposing || event.inputType !== 'insertText') return;
    event.preventDefault();
    if (event.data) terminal.input(event.data);
  });
};
