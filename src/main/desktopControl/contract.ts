/** What a driver of the computer's desktop offers, and how it fails. */

type DesktopErrorCode =
  | 'DESKTOP_FAILED'
  | 'DESKTOP_UNAVAILABLE' // a session, a program or an accessibility tree is missing here
  | 'DESKTOP_UNSUPPORTED'
  | 'DESKTOP_PERMISSION'
  | 'DESKTOP_PERMISSION_PENDING'
  | 'NO_WINDOW'
  | 'OTHER_WINDOW' // another one is where the input was meant to go, so it was not sent
  | 'PERSON_TYPES' // their next letters would go into the window
  | 'BAD_KEY';

/** An error whose message is read by an agent, and says what to do. */
export class DesktopError extends Error {
  readonly code: DesktopErrorCode;
  /** How many characters had been typed by then. */
  typed = 0;
  constructor(code: DesktopErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export class OtherWindowError extends DesktopError {
  constructor(message: string) {
    super('OTHER_WINDOW', message);
  }
}

export const windowGone = (id: string) => new DesktopError('NO_WINDOW', `The window ${id} has just closed.`);

/** Never hidden behind a fallback: only the person can mend these. */
export const PERMISSION_CODES: ReadonlySet<string> = new Set(['DESKTOP_PERMISSION', 'DESKTOP_PERMISSION_PENDING']);

type DesktopFailure = { ok: false; code: DesktopErrorCode; message: string };
export type DesktopResult<Fields = object> = ({ ok: true } & Fields) | DesktopFailure;

export type SessionType = 'x11' | 'xwayland' | 'wayland' | 'unknown';
export type MouseButton = 'left' | 'middle' | 'right';

export interface Capability {
  available: boolean;
  tool: string | null;
  /** What to install or allow. */
  hint?: string;
}

interface DriverCapabilities {
  platform: string;
  sessionType: SessionType;
  input: Capability;
  screenshot: Capability;
  windows: Capability;
}

/** In the coordinates that clicks take. */
export interface ScreenArea {
  x?: number;
  y?: number;
  width: number;
  height: number;
}

export interface DesktopWindow {
  id: string;
  title: string;
}

export interface DesktopElement {
  role: string;
  name: string;
  x: number;
  y: number;
  w: number;
  h: number;
  enabled: boolean;
  /** A password or another secure field. */
  credential: boolean;
}

export interface DesktopControls {
  elements: DesktopElement[];
  /** There are more than these. */
  isCut: boolean;
}

/** The id of the window that input is meant for. Null: none was known to be in front. Undefined: whichever gets it. */
export type InputTarget = string | null | undefined;

/** How many letters of a text that was typed are not in the field. Null where the program does not tell. */
export type CountMissing = (text: string) => Promise<number | null>;

/**
 * Every call fails by rejecting with a `DesktopError`. Only the service holds a driver. Input that is meant for a window
 * is sent only while that one would get it: the driver looks right before, as the person may be at work beside.
 */
export interface DesktopDriver {
  /** How many characters it types in about a second. Without it a text goes in one piece. */
  readonly typingPiece?: number;
  /** Reports what is missing, and does not fail for it. */
  capabilities(): Promise<DriverCapabilities>;
  screenSize(): Promise<ScreenArea>;
  /** Waits for the person's leave to send input, where the desktop asks for it. Sends nothing. */
  prepareInput?(): Promise<void>;
  /** When the person last pressed a key; 0 when that is not known. */
  typedAt?(): Promise<number>;
  moveMouse(x: number, y: number): Promise<void>;
  click(x: number, y: number, button: MouseButton, double: boolean, into?: InputTarget): Promise<void>;
  /** Waits until the program has time for keys: one that is starting loses them. */
  awaitField?(into: InputTarget): Promise<CountMissing | null>;
  type(text: string, into?: InputTarget): Promise<void>;
  press(combo: string, into?: InputTarget): Promise<void>;
  /** Notches of the wheel; positive is down and to the right. */
  scroll(dx: number, dy: number): Promise<void>;
  /** A picture by the desktop itself, tried before `screenshot`. Null where it offers none. */
  capture?(pathPng: string): Promise<{ region?: ScreenArea } | null>;
  screenshot(pathPng: string): Promise<void>;
  /** All windows that have a title; minimised ones where the desktop tells of them. */
  listWindows(): Promise<DesktopWindow[]>;
  activeWindow?(): Promise<DesktopWindow | null>;
  /**
   * The id is one that `listWindows` has just given. With a pause, it fails with `PERSON_TYPES` where the driver sees at
   * the last moment that the person has not paused for so long.
   */
  activateWindow(id: string, pauseMs?: number): Promise<void>;
  /** Runs `open`, which opens a window of this size, keeps the keyboard from it, and gives its id; null if that failed. */
  openUnfocused?(width: number, height: number, open: () => Promise<void>): Promise<string | null>;
  /** Returns when it is there. */
  moveWindow?(id: string, x: number, y: number): Promise<void>;
  /** Hides so many pixels at its top until the window goes, and returns then. */
  trimWindow?(id: string, height: number): Promise<void>;
  /** Without an id: of the active window. */
  listElements?(windowId?: string): Promise<DesktopControls>;
  close?(): void;
}

/** Writes a PNG of the screen without any program of the system, and tells what it shows if that is certain. */
export type NativeCapture = (pathPng: string) => Promise<ScreenArea | undefined>;
