import '@xterm/xterm/css/xterm.css';
import { FitAddon } from '@xterm/addon-fit';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { type ITerminalOptions, type ITheme, Terminal } from '@xterm/xterm';
import { openLink } from '../../kit/index.ts';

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
  };
  for (const name of COLOURS) {
    theme[name] = colour(name);
    theme[`bright${name[0]!.toUpperCase()}${name.slice(1)}`] = colour(`bright-${name}`);
  }
  return theme;
};
let xtermTheme: ITheme | undefined;

/** The size that programs start with. */
const START_SIZE = { cols: 120, rows: 30 };

const xtermOptions: ITerminalOptions = {
  fontFamily: "'Geist Mono', ui-monospace, SFMono-Regular, Menlo, monospace",
  fontSize: 11.5,
  lineHeight: 1.35,
  letterSpacing: 0,
  cursorStyle: 'bar',
  cursorBlink: true,
  cursorInactiveStyle: 'none',
  scrollback: 5_000,
  smoothScrollDuration: 0,
  convertEol: false,
  minimumContrastRatio: 4.5, // programs set light text on their own red and green
  linkHandler: { activate: (_, url) => openLink(url) }, // links that a program sets itself
};

/** An emulator measures its font once, when it is opened; with a stand-in it would keep the wrong number of columns. */
export const terminalFont: Promise<unknown> = Promise.resolve(
  document.fonts?.load(`${xtermOptions.fontSize}px 'Geist Mono'`),
).catch((error: unknown) => console.error(error));

export const createEmulator = (): { terminal: Terminal; fit: FitAddon } => {
  const terminal = new Terminal({ ...xtermOptions, ...START_SIZE, theme: (xtermTheme ??= readTheme()) });
  const fit = new FitAddon();
  terminal.loadAddon(fit);
  terminal.loadAddon(new WebLinksAddon((_, url) => openLink(url)));
  return { terminal, fit };
};
