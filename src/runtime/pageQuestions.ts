/**
 * What a page asks by `alert`, `confirm` or `prompt`. Two are ours: to `leave` it, whether its unsaved text may be lost, and
 * to load it anew, whether to `resend` the form that led to it.
 */
export interface Question {
  id: number;
  kind: 'alert' | 'confirm' | 'prompt' | 'leave' | 'resend';
  /** The address of the page, or of a frame in it. */
  url: string;
  text: string;
  /** What a prompt holds already. */
  suggestion: string;
}

let lastQuestion = 0;

/** What one page asks, a question at a time. */
export class PageQuestions {
  open: Question | null = null;
  readonly #onChange: () => void;
  #hasObjected = false;
  #decide: ((mayGo: boolean) => void) | undefined;
  /** The person has agreed already to what begins next. */
  isLetGo = false;

  constructor(onChange: () => void) {
    this.#onChange = onChange;
  }

  ask(question: Omit<Question, 'id'>): Question {
    this.open = { id: ++lastQuestion, ...question };
    this.#onChange();
    return this.open;
  }

  drop(): void {
    this.open = null;
    this.#onChange();
  }

  /** The page has asked not to be left. The browser goes on all the same, but its next document can still be refused. */
  objected(): void {
    this.#hasObjected = true;
  }

  /** Whether it has, since it was last asked for. */
  takeObjection(): boolean {
    const hasObjected = this.#hasObjected && !this.isLetGo;
    this.#hasObjected = this.isLetGo = false;
    return hasObjected;
  }

  /** Whether the open question is no dialog of the page's. */
  get isOurs(): boolean {
    return this.open?.kind === 'leave' || this.open?.kind === 'resend';
  }

  async mayGo(kind: 'leave' | 'resend', url: string): Promise<boolean> {
    this.decide(false); // about an earlier way out, which this one replaces
    const { promise, resolve } = Promise.withResolvers<boolean>();
    this.#decide = resolve;
    const question = this.ask({ kind, url, text: '', suggestion: '' });
    const mayGo = await promise;
    if (this.open === question) this.drop();
    return mayGo;
  }

  /** Ends our question, if one is open. */
  decide(mayGo: boolean): void {
    this.#decide?.(mayGo);
  }
}
