/**
 * An agent at a desktop where a person works too. Before it acts, they allow it, and finish typing where it takes the
 * keyboard. It acts only in the window that it has seen in front: they may have turned to another.
 */
import { TYPING_PAUSE_MS } from '../common/personTypes.ts';
import type { InputTarget, MouseButton } from './contract.ts';
import type { DesktopControlService } from './service.ts';

/** From the desktop or from the caller. */
type Refusal = { ok: false; code: string; message: string };
type Answer = { ok: true } | Refusal;

/**
 * The windows that were in front; null when none was known to be. Nothing before the first look since the app's start: what
 * the agent remembers from before may be behind another by now.
 */
export interface Seen {
  window?: string | null;
  /** On the last picture, for an agent that can't see it: its clicks go by that one, and its keys don't. */
  picture?: string | null;
  /** No letter that the person has typed into the window since then is unknown to the agent. */
  knowsTextUntil?: number;
}

export interface AgentCall {
  /** Why the agent may act no longer. Asked after each wait. */
  refusal: () => Refusal | null;
  /** Fires when nobody waits for the result any more, so that the agent sees nothing of it. */
  signal?: AbortSignal | undefined;
  /** Others look at its pictures for it. */
  isBlind?: boolean;
  /** Whether it waits until the person does not type. */
  onWait?: (waits: boolean) => void;
}

/** Where something was found just now. */
interface Place {
  x: number;
  y: number;
  into: InputTarget;
}

export const MAY_BE_OLD: Refusal = {
  ok: false,
  code: 'DESKTOP_FAILED',
  message: 'The user was typing meanwhile, and the screen may have changed since. Nothing was clicked: look again.',
};
const TURNED: Refusal = {
  ok: false,
  code: 'OTHER_WINDOW',
  message:
    'Another window may have come to the front since you looked last, and lie above that point. Nothing was clicked: look again.',
};

const THEIR_LETTERS =
  'The user has typed meanwhile, so letters of theirs may be in the text of your window. Look at it, and mend it before you go on.';

/** Lives for one call; `seen` outlives it. */
export class DesktopAgent {
  readonly #service: DesktopControlService;
  readonly #seen: Seen;
  readonly #call: AgentCall;

  constructor(service: DesktopControlService, seen: Seen, call: AgentCall) {
    this.#service = service;
    this.#seen = seen;
    this.#call = call;
  }

  /** It is told which window is in front, and may press keys there. */
  sees(front: string | null): void {
    if (this.#call.signal?.aborted) return;
    if (front !== this.#seen.window) this.#seen.knowsTextUntil = Date.now();
    this.#seen.window = front;
  }

  async #front(): Promise<string | null> {
    const active = await this.#service.activeWindow();
    return (active.ok && active.window?.id) || null;
  }

  async windows() {
    const front = await this.#front(); // first: one that opens meanwhile may not be in the list
    const listed = await this.#service.windows();
    if (!listed.ok) return listed;
    this.sees(front);
    return { ...listed, front };
  }

  async screenshot() {
    const front = await this.#front(); // before the picture, which may show another then, but never unseen
    const taken = Date.now();
    const shot = await this.#service.screenshot();
    if (!shot.ok || this.#call.signal?.aborted) return shot;
    if (this.#call.isBlind) this.#seen.picture = front;
    else Object.assign(this.#seen, { window: front, knowsTextUntil: taken });
    return shot;
  }

  /** Waits for the person to allow input. A bad combination asks for none. */
  async #onceAllowed(act: () => Promise<Answer>, combo?: string): Promise<Answer> {
    const allowed = await this.#service.prepareInput(combo);
    return this.#call.refusal() ?? (allowed.ok ? act() : allowed);
  }

  /** What is clicked or brought to the front gets the keyboard, and with it the letters that the person types just then. */
  async #onceTypingPauses(act: (hasWaited: boolean) => Promise<Answer>): Promise<Answer> {
    const { refusal, onWait } = this.#call;
    const pause = await this.#service.typingPauses(
      () => !refusal(),
      undefined,
      () => onWait?.(true),
    );
    if (pause.ok && pause.hasWaited) onWait?.(false);
    const done = refusal() ?? (pause.ok ? await act(pause.hasWaited) : pause);
    return !done.ok && done.code === 'PERSON_TYPES' ? this.#onceTypingPauses(act) : done;
  }

  /** At a point that the agent knows from its last look. */
  clickPoint(x: number, y: number, button: MouseButton, double: boolean): Promise<Answer> {
    return this.#onceAllowed(() =>
      this.#onceTypingPauses(async (hasWaited) => {
        if (hasWaited) return MAY_BE_OLD;
        const { window, picture = window } = this.#seen;
        if ((await this.#front()) !== picture) return TURNED;
        return this.#call.refusal() ?? this.#service.click(x, y, button, double);
      }),
    );
  }

  /** `find` looks for the place when the person does not type, or refuses. */
  clickFound(find: () => Promise<Place | Refusal>, button: MouseButton, double: boolean): Promise<Answer> {
    return this.#onceAllowed(() =>
      this.#onceTypingPauses(async () => {
        const found = await find();
        if ('code' in found) return found;
        const stillPauses = await this.#service.typingPauses(() => true, 0); // to find it can take seconds
        const click = () => this.#service.click(found.x, found.y, button, double, found.into);
        return this.#call.refusal() ?? (stillPauses.ok ? click() : MAY_BE_OLD);
      }),
    );
  }

  async activate(target: string, options?: { byTitle: boolean }): Promise<Answer> {
    const found = await this.#service.findWindow(target, options); // first: after their pause they may type any moment
    if (!found.ok) return found;
    return this.#onceTypingPauses(async () => {
      const front = await this.#front();
      const turning = Date.now(); // what they typed until then went elsewhere
      const turned = await this.#service.turnTo(found.id, TYPING_PAUSE_MS);
      if (!turned.ok) return turned;
      if (front !== found.id) this.#seen.knowsTextUntil = turning;
      this.#seen.window = found.id;
      delete this.#seen.picture; // a click may follow it by the same one
      return { ok: true };
    });
  }

  /** Chosen for the agent, which presses no keys there before it is told. `check` may refuse at the last moment. */
  activateFound(id: string, check: () => Promise<Refusal | null>): Promise<Answer> {
    const turn = () => this.#service.turnTo(id, TYPING_PAUSE_MS);
    return this.#onceTypingPauses(async () => (await check()) ?? this.#call.refusal() ?? turn());
  }

  move(x: number, y: number): Promise<Answer> {
    return this.#onceAllowed(() => this.#service.move(x, y));
  }

  scroll(dx: number, dy: number): Promise<Answer> {
    return this.#onceAllowed(() => this.#service.scroll(dx, dy));
  }

  /** The person's letters go where the agent's keys do: into its window, from when that came to the front. */
  #sendKeys(send: (into: string | null) => Promise<Answer>, combo?: string): Promise<Answer> {
    return this.#onceAllowed(async () => {
      const { window = null, knowsTextUntil = 0 } = this.#seen;
      const hasTyped = await this.#service.hasTypedSince(knowsTextUntil);
      if (hasTyped && (await this.#front()) === window) {
        return this.#onceTypingPauses(async () => this.#tellOfLetters('No key was pressed.'));
      }
      const sent = this.#call.refusal() ?? (await send(window));
      if (!window || !hasTyped || sent.ok || sent.code !== 'OTHER_WINDOW') return sent;
      // They may have typed there before they turned away.
      return sent.message.includes(THEIR_LETTERS) ? sent : this.#tellOfLetters(sent.message);
    }, combo);
  }

  async #tellOfLetters(whatWasDone: string): Promise<Refusal> {
    this.#seen.knowsTextUntil = Date.now();
    const message = `${whatWasDone} ${THEIR_LETTERS}`;
    if ((await this.#front()) === (this.#seen.window ?? null)) return { ok: false, code: 'DESKTOP_FAILED', message };
    return { ok: false, code: 'OTHER_WINDOW', message: `${message} Another window is in front now.` };
  }

  type(text: string): Promise<Answer> {
    return this.#sendKeys(async (into) => {
      const begun = Date.now();
      const isAlone = async () => !(await this.#service.hasTypedSince(begun));
      const goesOn = async () => (await isAlone()) && !this.#call.refusal();
      const typed = await this.#service.type(text, into, goesOn);
      if (await isAlone()) return typed;
      return this.#tellOfLetters(typed.ok ? 'All was typed.' : typed.message);
    });
  }

  press(combo: string): Promise<Answer> {
    return this.#sendKeys((into) => this.#service.press(combo, into), combo);
  }
}
