/** What the main process calls in pages, with plain values. */
export interface PageCalls {
  addFrame(attributes: object): object;
  askBeforeDialogs(question: string): void;
  focusedInFrame(): object | null;
  hideFocusEvents(isHidden: boolean): void;
  keepFromApps(): void;
  keepShortcuts(): void;
  reportPrints(): void;
  stayAt(root: string): void;
  suggest(): void;
  untilInFrame(): Promise<boolean>;
  untilStill(): Promise<void>;
  watchPage(): void;
}

/** What the person looks for in a page: where they are, or from there on or back. */
export interface Wish {
  text: string;
  step: 'stay' | 'on' | 'back';
}

/** What they want of a page by a key or button that it has no use for. */
export type Steering = 'back' | 'forward' | 'reload' | 'search' | 'print';

/** What an agent sends to the field that has the focus. */
export type Keys = 'text' | 'key';

/** A key of the person's that has to be pressed again in another frame, as the browser's protocol wants it. */
export interface StrayKey {
  key: string;
  code: string;
  windowsVirtualKeyCode: number;
  modifiers: number;
  text?: string;
}

/**
 * What a document tells of the hands that are on it. Frames are told by the place that they, or those around them, have among
 * the page's own (`window[0]`), and their number.
 */
export type Touch =
  | `stray ${string}`
  | 'key'
  | 'enter'
  | 'click'
  | 'taken over'
  | 'objects'
  | 'costs text'
  | 'person'
  | 'agent'
  | `${'text' | 'press'} in frame ${number} of ${number}`;

/** What a document knows of the hands that are on it, as `evuHands` in the world of that name. */
export interface Hands {
  /**
   * An agent begins to act: the person's next key still goes to where they were, and their text keeps the page. True when
   * they were at a text.
   */
  take(): boolean;
  /** The person's next key comes: gives the focus back to that text, and tells which it is. */
  giveBack(): Element | undefined;
  /** The person types in a frame of another site, of which this document hears nothing. */
  noteAway(): void;
  /** For such a frame: gives the focus back to what the person typed, and lets their keys come in the order of the strays. */
  comeBack(): Element | undefined;
  /** No stray key is on its way any more. */
  release(): void;
  /** Who has pressed a key or clicked last. Undefined before anybody has. */
  writer(): 'agent' | 'person' | undefined;
  /** Takes over, and lets the agent's keys go to this field alone. */
  aimAt(field: Element | null): void;
  /** To what has the focus, unless that is kept. */
  aimAtFocus(kind: Keys): boolean;
  /** Whether the agent's next key would arrive in its field. */
  isAimed(): boolean;
  /** How many of its keys have. Undefined in a document in which it has not aimed. */
  taken(): number | undefined;
  /** Whether the person has typed something that would be lost with the page. */
  holdsUnsent(): boolean;
  /** Whether they would miss some of it even after "Back", once their own step has led elsewhere. */
  losesText(): boolean;
  /** The page is being left by a script of its own. */
  isLedOn(): boolean;
  /** They let the page go where it has told that it `leaves`. */
  leave(): void;
  /** A request has carried this. What the person's fields hold of it counts as sent, see `sentTexts`. */
  noteSent(text: string, mayBeCopy: boolean): void;
  /**
   * Whether what has the focus is the person's alone: they have put it there, or have text there that is not sent. To such a
   * text an agent can add where it has clicked, but none of its keys may change or send it.
   */
  keepsFocus(kind: Keys): boolean;
  /** Whether it is there to look for something. Nobody misses such a text. */
  isSearch(field: Element): boolean;
  /** Whether text that is not sent stands there. Of a box that only takes the keys of an editor, `shown` is what that shows. */
  isUnsent(field: Element, shown?: string): boolean;
  /** Whether anybody has ever typed or chosen there, or could before the page made something else of it. */
  hasTakenTyping(field: Element): boolean;
  /** A bot types a text there. What stands there is its own already, or will be gone after that, or stays beside it. */
  own(field: Element, botId: string, standing: 'typed' | 'replaced' | 'kept', text?: string): void;
  /** The bot that has typed all that stands there, if nobody has changed it since. */
  botOf(field: Element): string | undefined;
}
