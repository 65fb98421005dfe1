/**
 * What differs between the programs, one row for each. How its command line is built stands in the file of its name
 * beside this one.
 */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { defaultModelForAdapter, modelsForAdapter } from '@halvek/shared/domain/modelCatalog';

/** How a change of reasoning effort reaches an open pane. */
export type EffortSupport =
  | 'live' // the running session takes "/effort <level>" as a prompt
  | 'onRestart' // read when the program starts again
  | 'none';

/** How a program draws, listens and reports in its terminal. What a row leaves out, that program does not do. */
export interface TerminalTraits {
  /** A shell: it prints line by line, and nobody in it has turns. */
  isPlain: boolean;
  /** Stops what it does. */
  interruptKey: string;
  /** We recognise its menus and its input line, and wait for them. */
  hasKnownScreen: boolean;
  /** Hides the terminal's cursor while keys go elsewhere than to its input line. The others always do. */
  showsCursor?: true;
  /** Begins its window's title while it works, also where the screen is too low or scrolled away to tell. */
  workingTitle?: RegExp;
  /** Stands in its output while it waits for a prompt. */
  composer?: RegExp;
  /** Until its files tell its status, its output does, and its silence. The others' files tell it from the start. */
  isQuiescent?: true;
  /** On a busy machine, it takes seconds to begin a turn. */
  startsLate?: true;
  /** Its files have no line for a command, a first menu or an early Escape: until their next line, the screen tells. */
  hasGapsInFiles?: true;
  /** Its commands go on when it is stopped. `shown`: what tells so above its input line; `stop`: its command against that. */
  keepsCommands?: { shown: RegExp; stop: string };
  /** Takes a bracketed paste. */
  takesPaste?: true;
  /** Also writes its own commands down, as it does with prompts. */
  writesCommands?: true;
  /** Tells its model of a long paste that it may come from anybody, and is no order. */
  doubtsPastes?: true;
  /** Stands still while the person writes in an editor over its input line. The others work on. */
  restsBehindEditor?: true;
  /** Runs a text that begins with "!" in a shell, also a pasted one. */
  runsBang?: true;
  /** After an early Escape, the stopped prompt is back in the input line. */
  restoresPrompt?: true;
  /** Drops a prompt from the conversation when its turn is stopped before any answer. */
  forgetsStoppedPrompt?: true;
  /** What its empty input line shows, where its letters are not faint. */
  placeholder?: RegExp;
  /** Take what the person has begun to type out of the input line, and bring it back: there may be several steps to it. */
  draftKeys?: { away: string; back: string };
  /** Writes down nowhere that we know of what its requests cost. */
  hidesCost?: true;
  /** How a menu is left in which several choices can be ticked. */
  leavesTicks?: 'right' | 'lastRow';
}

/** Begins an input line or a menu's present choice. Outside of a box, "●" begins Claude's answers. */
export const MARKED_ROW = /^\s*[❯›▶](?: |$)|^ ?[>*!](?: |$)|^\s*│ +[●>*❯](?: |$)/;

/** What the CLIs write above a question: what it is about, or how many there are. */
export const QUESTION_TITLE = /^(?:←? *[☐☒] .*|Ask · .*|Question \d+\/\d+.*|Answer Questions)\n/;

const PLAIN: TerminalTraits = { isPlain: true, hasKnownScreen: false, interruptKey: '\x03' };
const AGENT: TerminalTraits = { isPlain: false, hasKnownScreen: false, interruptKey: '\x1b' };

interface AgentSpec {
  displayName: string;
  /** A CSS colour. */
  accent: string;
  bin: string;
  /** The first one is the default. */
  models: readonly [string, ...string[]];
  effortSupport: EffortSupport;
  terminal: TerminalTraits;
}

export const SPECS: Readonly<Record<AdapterId, AgentSpec>> = {
  claude: {
    displayName: 'Claude Code',
    accent: 'var(--color-agent-claude)',
    bin: 'claude',
    models: ['opus', 'sonnet', 'fable', 'haiku'],
    effortSupport: 'live',
    terminal: {
      ...AGENT,
      hasKnownScreen: true,
      workingTitle: /^[◐-◓\u2801-\u28ff]/,
      hasGapsInFiles: true,
      takesPaste: true,
      writesCommands: true,
      doubtsPastes: true,
      restsBehindEditor: true,
      runsBang: true,
      restoresPrompt: true,
      draftKeys: { away: '\x13', back: '\x13' }, // Ctrl-S; it also comes back by itself
      leavesTicks: 'right',
    },
  },
  codex: {
    displayName: 'Codex',
    accent: 'var(--color-agent-codex)',
    bin: 'codex',
    models: ['gpt-6-astra', 'gpt-6-sol', 'gpt-6-luna'],
    effortSupport: 'onRestart',
    terminal: {
      ...AGENT,
      hasKnownScreen: true,
      showsCursor: true,
      workingTitle: /^[\u2801-\u28ff]/,
      composer: /Ask Codex|›\s*$/im,
      isQuiescent: true,
      hasGapsInFiles: true,
      takesPaste: true,
      runsBang: true,
      keepsCommands: { shown: /^ *\d+ background terminals? running/m, stop: '/stop' },
      placeholder: /^Ask Codex/,
      draftKeys: { away: '\x03', back: '\x1b[A' }, // Ctrl-C, and through its history
    },
  },
  gemini: {
    displayName: 'Gemini CLI',
    accent: 'var(--color-agent-gemini)',
    bin: 'gemini',
    models: ['pro', 'flash', 'flash-lite'],
    effortSupport: 'none',
    terminal: {
      ...AGENT,
      hasKnownScreen: true,
      workingTitle: /^✦/,
      composer: /Type your message|>\s*$/im,
      isQuiescent: true,
      startsLate: true,
      takesPaste: true,
      forgetsStoppedPrompt: true,
      placeholder: /^(?:Type your (?:message|shell command)|Press '(?:Esc|i)' for )/,
      draftKeys: { away: '\x03', back: '\x1bz' }, // Ctrl-C, and Alt-Z undoes
      leavesTicks: 'lastRow',
    },
  },
  grok: {
    displayName: 'Grok CLI',
    accent: 'var(--color-agent-grok)',
    bin: 'grok',
    models: ['grok-4.7', 'grok-4.6'],
    effortSupport: 'onRestart',
    terminal: { ...AGENT, isQuiescent: true, takesPaste: true, hidesCost: true },
  },
  cursor: {
    displayName: 'Cursor CLI',
    accent: 'var(--color-agent-cursor)',
    bin: 'cursor-agent',
    models: ['auto', 'composer-2.5', 'composer-2.5-fast'],
    effortSupport: 'none',
    terminal: { ...AGENT, isQuiescent: true, takesPaste: true, hidesCost: true },
  },
  shell: {
    displayName: 'Shell',
    accent: 'var(--color-agent-shell)',
    bin: 'bash',
    models: ['shell'],
    effortSupport: 'none',
    terminal: PLAIN,
  },
  browser: {
    displayName: 'Browser',
    accent: '#4a9eff',
    bin: 'browser',
    models: ['browser'],
    effortSupport: 'none',
    terminal: PLAIN,
  },
  evu: {
    displayName: 'Evu Agent',
    accent: 'var(--color-agent-evu)',
    bin: 'evu-agent',
    models: ['evu-max', 'evu-core'],
    effortSupport: 'none',
    terminal: AGENT,
  },
};

/** The second name that the Cursor CLI installs, "agent", is too generic to look for. */
export const CURSOR_BIN = SPECS.cursor.bin;

export const displayNameFor = (id: AdapterId): string => SPECS[id].displayName;
export const accentFor = (id: AdapterId): string => SPECS[id].accent;
export const defaultModelFor = (id: AdapterId): string => SPECS[id].models[0];
export const terminalTraits = (id: AdapterId): TerminalTraits => SPECS[id].terminal;
export const effortSupportFor = (id: AdapterId): EffortSupport => SPECS[id].effortSupport;

/** The model of a new pane when nothing else chooses one: our default, as long as the installed CLI still offers it. */
export const paneDefaultModelFor = (id: AdapterId): string => {
  const preferred = defaultModelFor(id);
  const offered = modelsForAdapter(id).some((model) => model.id === preferred);
  return offered ? preferred : (defaultModelForAdapter(id) ?? preferred);
};
