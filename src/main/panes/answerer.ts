import type { TerminalTraits } from '@halvek/adapters/specs';
import { isMenu, isView } from './agentScreen.ts';
import { ticksTyped } from './choiceTyped.ts';
import type { AnswerResult, PendingPrompt } from './contract.ts';
import type { ProgramObserver } from './programObserver.ts';
import type { Terminal } from './pty.ts';
import { keysFor, takesOwnWords, type Typist } from './typist.ts';

export const ANSWERING_TIMINGS = {
  /** For each Escape that closes a view, of which several may lie upon each other. */
  CLOSE_VIEW_MS: 1500,
};

const VIEWS_UPON_EACH_OTHER = 3;

interface AnswererOptions {
  cli: TerminalTraits;
  terminal: Terminal;
  program: ProgramObserver;
  typist: Typist;
  timings: typeof ANSWERING_TIMINGS;
  /** Types while what the person has begun to type is out of the input line. */
  besideDraft: (type: () => Promise<AnswerResult>) => Promise<AnswerResult>;
  /** The program is about to be given something to do. */
  begins: () => void;
}

/** Answers what a pane's program asks. */
export class Answerer {
  readonly #options: AnswererOptions;

  constructor(options: AnswererOptions) {
    this.#options = options;
  }

  async answer(choice: number | null, text: string | null): Promise<AnswerResult> {
    const { terminal, program, besideDraft } = this.#options;
    const prompt = program.pending;
    if (!terminal.running || !prompt || prompt.kind === 'password') return 'refused';
    const type = this.#typingOf(prompt, choice, text);
    if (!type) return 'refused'; // the question stays
    if (isView(prompt)) return this.#closeView();
    // A notice, such as that of a limit, is answered in the input line, where the person may have begun to type.
    if (prompt.kind === 'text' && program.input && !program.question) return besideDraft(() => this.#type(type));
    return this.#type(type);
  }

  async #type(type: () => Promise<boolean>): Promise<AnswerResult> {
    const { program, typist, begins } = this.#options;
    begins();
    program.dropQuestion();
    program.startTurn(); // before the first key, or it would overwrite a quick end of the turn
    if (await program.whileTyping(type)) return 'taken';
    program.lookForPrompt();
    if (!program.pending) await typist.clearInput();
    return 'ignored';
  }

  async #closeView(): Promise<AnswerResult> {
    const { terminal, program, typist, timings } = this.#options;
    // Below a view of the person, the agent may ask something, which another Escape would cancel.
    const isOpen = () => !program.input && !program.question;
    for (let views = 0; views < VIEWS_UPON_EACH_OTHER && isOpen(); views++) {
      terminal.write('\x1b');
      await typist.until(() => !isOpen(), timings.CLOSE_VIEW_MS);
      if (program.isAtWork) break; // another one could stop its turn
    }
    program.lookForPrompt();
    return program.pending ? 'ignored' : 'taken';
  }

  /** null when the question takes no such answer. */
  #typingOf(prompt: PendingPrompt, choice: number | null, text: string | null): (() => Promise<boolean>) | null {
    const { cli, terminal, program, typist } = this.#options;
    if (choice !== null) {
      if (choice < 1 || choice > Math.max(1, prompt.choices.length)) return null;
      if (isMenu(prompt)) return () => typist.choose(prompt, choice - 1);
      return () => {
        terminal.write(keysFor(prompt, choice));
        return typist.goesOnFrom(prompt);
      };
    }
    if (text === null) return null;
    // A menu ignores the text, and its Enter would choose the default.
    if (cli.hasKnownScreen) {
      if (prompt.keys) return null;
      const ticks = isMenu(prompt) && ticksTyped(prompt, text.trim());
      if (ticks) return () => typist.tick(prompt, ticks);
      return !isMenu(prompt) || takesOwnWords(prompt) ? () => typist.answerInOwnWords(prompt, text) : null;
    }
    return async () => (await typist.enterText(text)) && typist.pressEnter(() => program.isAtWork);
  }
}
