/** The emulator's library, a third of the UI's code: it is loaded for the first terminal. */
export { FitAddon } from '@xterm/addon-fit';
export { UnicodeGraphemesAddon } from '@xterm/addon-unicode-graphemes';
export { WebLinksAddon } from '@xterm/addon-web-links';
export { Terminal } from '@xterm/xterm';
