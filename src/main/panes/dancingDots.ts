const DOT = /[\u2800-\u28ff]/;
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const ONLY_BLANKS = /^(?:\x1b\[(?:\?(?:25|2026)[hl]|[\d;]*[HKm])|[ \u2800-\u28ff])*$/;
const ERASES = /[ K]/;

/**
 * After its start, Codex lets dots dance around its input line for some 17 s. It listens meanwhile, so they are no news, and
 * end no silence.
 */
export class DancingDots {
  #isOn = false;

  /** With dots alone, and between them with frames that change nothing. `text` ends in no sequence. */
  goOnWith(text: string): boolean {
    this.#isOn = ONLY_BLANKS.test(text) && (DOT.test(text) || (this.#isOn && !ERASES.test(text)));
    return this.#isOn;
  }
}
