/** What goes in and out of the functions of this folder, which run in the pages of web accounts. */

/** The patterns by which the main process knows a secret too, as text. */
export interface PreludeConfig {
  credentialWord: string;
  credentialAutocomplete: string;
  nameMax: number;
  passing: string;
  prices: string;
  paying: string;
}

export interface PageSample {
  url: string;
  title: string;
  /** Cut to the asked length. */
  text: string;
  /** The digest of the whole text. */
  digest: string;
  /** The document itself is still arriving. */
  isParsing: boolean;
  /** Whether there is anything to click or type into. Only told of a page with little text. */
  hasControls: boolean;
}

/** What stands in one place of a record, such as in a cell of its row. */
export interface Said {
  place: string;
  text: string;
}

/** What tells a control from others of its role and name. */
export interface Place {
  /** The position of the first control that does the very same. */
  same: number;
  /** A digest of what tells it from them: empty if no other control has its name, and "?" if nothing does. */
  around: string;
  /** Another digest, for where `around` does not tell them apart either. */
  detail?: string;
  /** Of the first line of a list: what one of these will be once another line stands above it. */
  furtherDown?: string;
  /** Of a field: a digest of what the page has put into the others of its line. */
  beside?: string;
  /** Somebody has typed there, and beside no other of its name. */
  typedBeside?: boolean;
  /** The positions of its row, card or dialog among what is said in records. */
  records: number[];
}

/** What a press on a control, or Enter in it, sets off. */
export interface Pressed {
  role: string | null;
  name: string;
  /** What stands above it in a calendar, if it is a day there. */
  month: string;
  /** The button that Enter presses there: empty if its form has none, null outside of forms. */
  enter: string | null;
  /** The words of the dialog or the page whose question the press answers. */
  question: string[];
  /** What is chosen in a list, as it is written there, below the words of its group. */
  option: string;
}

export type StepRefusal =
  | 'no-list'
  | 'no-element'
  | 'detached'
  | 'disabled'
  | 'invisible'
  | 'obscured'
  | 'moved'
  | 'not-text'
  | 'not-picked'
  | 'list'
  | 'own-list'
  | 'no-option'
  | 'takes-several'
  | 'password'
  | 'holds-text'
  | 'persons-text'
  | 'not-focusable'
  | 'no-form'
  | 'no-picker'
  | 'submits'
  | 'refused';

export type StepAnswer<T = object> = ({ ok: true } & T) | { ok: false; reason: StepRefusal };

export interface FocusedField {
  multiline: boolean;
  isPicker: boolean;
  /** Only a key leads to the end of its text: a code editor has that around the field, or draws but a part of a long one. */
  endsByKey: boolean;
}

/** Each finds its element by the position in the last scan. `until` is the time after which nobody waits for it. */
export interface Steps {
  /** `isChosen`: a cell of a table that a click has chosen before. Another one is to open it. */
  prepare(index: number): StepAnswer<{ x: number; y: number; isChosen: boolean }>;
  /** Whether a click on a chosen cell has changed nothing there: most tables open it by a double click. */
  isClosed(index: number, x: number, y: number): StepAnswer<{ isClosed: boolean }>;
  confirm(index: number, x: number, y: number): StepAnswer;
  isDisabled(index: number): StepAnswer<{ isDisabled: boolean }>;
  focus(index: number, replace: boolean, until: number): StepAnswer<FocusedField>;
  /** Refuses a field that holds a text, or tells what of the joint is missing at the end of that text. */
  meetText(index: number, joint: string | null): StepAnswer<{ missing: string }>;
  /** Remembers that this bot types here: only its own text is shown to it. */
  own(index: number, botId: string, replaces: boolean, text: string): StepAnswer;
  setPicker(index: number, value: string, until: number): StepAnswer;
  /** Whether the page may answer a text there with suggestions, soon after. */
  maySuggest(index: number): StepAnswer<{ maySuggest: boolean }>;
  /**
   * Tells the page that the text is whole, unless it suggests others: many a page takes it over or saves it only then. The
   * cursor stays there.
   */
  finishText(index: number): StepAnswer;
  /**
   * `among` is for lists that take several options: what becomes of those chosen before. `judged` is what was written there
   * when the choice was allowed.
   */
  choose(
    index: number,
    option: string,
    among: 'add' | 'replace' | 'refuse',
    judged: string | null,
    until: number,
  ): StepAnswer;
  /**
   * Takes the cursor out of the field that has it: many a page takes over or saves its text only then. It goes to what is
   * submitted next, as by a press there; with null to nothing, unless the field is the person's.
   */
  leaveField(to: number | null, until: number): StepAnswer;
  submit(index: number, until: number): StepAnswer;
  picker(index: number): StepAnswer<{ via: string }>;
}
