const DOT = /[\u2800-\u28ff]/;
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const ONLY_BLANKS = /^(?:\x1b\[(?:\?(?:25|2026)[hl]|[\d;]*[HKm])|[ \u2800-\u28ff])*$/;
const ERASES = /[ K]/;
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const CUT_OFF = /\x1b(?:\[[\d;?]*)?$/;

/**
 * After its start, Codex lets dots dance around its input line for some 17 s. It listens meanwhile, so they are no news, and
 * end no silence.
 */
export class DancingDots {
  #isOn = false;
  /** In a wide pane, a frame comes in pieces. */
  #cutOff = '';

  /** With dots alone, and between them with frames that change nothing. */
  goOnWith(piece: string): boolean {
    const text = this.#cutOff + piece;
    this.#cutOff = CUT_OFF.exec(text.slice(-32))?.[0] ?? '';
    const chunk = text.slice(0, text.length - this.#cutOff.length);
    this.#isOn = ONLY_BLANKS.test(chunk) && (DOT.test(chunk) || (this.#isOn && !ERASES.test(chunk)));
    return this.#isOn;
  }
}
