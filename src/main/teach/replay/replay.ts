/** One run of a taught skill, through the very port and checks that a bot meets when it acts by hand. */
import {
  BOT_TEACH_PARAM_VALUE_MAX,
  BOT_TEACH_RUN_MAX_MS,
  type TaughtSkillFile,
} from '@halvek/shared/domain/teach/skill';
import { goesByOrder, isOnTheWay, isTeachSendStep, type TeachStep } from '@halvek/shared/domain/teach/step';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import type { WebElement } from '@halvek/shared/domain/web/page';
import { cutText, own } from '@halvek/shared/values';
import type { SentRequest } from '../../../runtime/sentRequests.ts';
import { DomainError } from '../../common/domainError.ts';
import { unlessAborted } from '../../common/unlessAborted.ts';
import { WebSessionError } from '../../state/core/errors.ts';
import type { WebCaller } from '../../web/access.ts';
import type { WebPageScan } from '../../web/browser/scan.ts';
import { isObscured, PersonTypesError } from '../../web/browser/refusals.ts';
import { fold } from '../../web/elementWindows.ts';
import type { Pressed } from '../../web/page/contract.ts';
import type { ActionAsk } from '../../web/targets.ts';
import type { WebListing, WebSessionToolPort } from '../../web/toolPort.ts';
import { targetPhrase } from '../draft/phrases.ts';
import { TYPED_VALUE_MARK } from '../page/echoKit.ts';
import { formOf } from '../page/formOf.ts';
import { sameTarget } from '../recorder/params.ts';
import { teachStrongTerm } from '../recorder/terms.ts';
import { teachText } from '../text.ts';
import { asTaught, inForm, isAmount, isSameAmount } from './amount.ts';
import { confirmationAt, destructiveAt, isAllowed, submits, toggleAt } from './checks.ts';
import { isNamed, type Miss, resolveSuggestion, resolveTeachTarget, type Search, showsRecord } from './resolve.ts';
import { HandBack, resultOf, type TeachRunResult } from './result.ts';
import { notSent, sendingOf } from './sending.ts';
import { isSecretStep, loginBlocks } from './signIn.ts';

/** What a replay needs of the web tool port. A page's list numbers at most 60 controls; its `scan` has them all. */
export type TeachWebPort = Pick<WebSessionToolPort, 'alone' | 'elements' | 'act' | 'leaveField' | 'hearRequests'>;

export interface TeachRunRequest {
  file: TaughtSkillFile;
  params: Readonly<Record<string, string>>;
  ctx: WebCaller;
  /** Fires when the bot's turn is stopped. */
  signal: AbortSignal;
  /** Whether to load its page anew also where only a "#" leads there. */
  anew?: boolean;
}

const BUSY_RETRIES = 3;
const BUSY_DELAY_MS = 1000;
const SETTLE_REREADS = 2;
const SETTLE_DELAY_MS = 700;
const FRAME_WAIT_MAX_MS = 10_000;
const SENDING_LOOK_MS = 100;
const SCROLL_ROUNDS = 3;
const SCROLL_PX = 800;

/** After these the bot could not go on by hand either. */
const FATAL: readonly string[] = [
  CODES.DISABLED,
  CODES.UNAVAILABLE,
  CODES.NOT_FOUND,
  CODES.GRANT_DENIED,
  CODES.ACCOUNT_REVOKED,
  CODES.ACTIONS_NOT_ALLOWED,
  CODES.TURN_LIMIT,
  CODES.NO_SESSION,
];

const TARGET_CHANGED = 'o botão mudou desde o ensino: na página não há mais o mesmo controle que a pessoa permitiu';
const FOCUS_ELSEWHERE = 'The page has moved the keyboard to another control, so Enter would press that.';
const RELOADED = 'The page was loaded anew meanwhile, and what the skill had typed there is gone.';
const USED_BY_PERSON =
  'The person has clicked or pressed Enter in this window meanwhile, so it may show something else by now, such as another chat. Go back to what these steps are about first, or ask them.';
const NOT_TAKEN = 'The text stands in its field, but the page has not taken it from there as it did while teaching.';
const NO_OTHER = 'Do this step for no other record, and ask the user if in doubt.';
const EMPTIED =
  'The page has emptied this field as it was left. If it suggests something for such a text, that has to be picked; if not, look whether it has taken the text already.';
const TOGGLE_UNKNOWN = 'o estado desta caixa não pôde ser lido: um clique às cegas poderia desfazê-la';

const codeOf = (error: unknown): string => (error instanceof DomainError ? error.code : CODES.UNAVAILABLE);

const handBackFor = (error: unknown): HandBack => {
  if (error instanceof HandBack) return error;
  const code = codeOf(error);
  if (code === CODES.NOT_EMPTY) return new HandBack('held-text');
  const message = error instanceof Error ? error.message : String(error);
  const advice = (error instanceof WebSessionError && error.next) || null;
  return new HandBack('refused', { status: FATAL.includes(code) ? 'failed' : 'handoff', code, message, advice });
};

export class Replay {
  readonly #port: TeachWebPort;
  readonly #request: TeachRunRequest;
  /** By itself, at its deadline or with the bot's turn. What the run has begun ends with it, also what waits for the person. */
  readonly #ended = new AbortController();
  readonly #caller: WebCaller;
  /** The values that were typed or picked so far: a control's name may echo them. Later ones tell of no record yet. */
  readonly #bound: string[] = [];
  /** Presses in frames that the page did not show, each with the number of its step. */
  readonly #passedOver: { atStep: number; name: string }[] = [];
  /** The position of the step that is under way. */
  #at = 0;
  #page: WebListing | undefined;
  /** How many there were when the run itself had gone to its page. */
  #personSteps: number | undefined;
  /** The position of the first step whose text is still to be sent, and the document that holds it. */
  #unsent: { at: number; url: string; document: number } | null = null;

  #search: Search = { text: '', before: [] };
  /** Also once a button has been pressed for it. Empty after several: nothing tells which of them a result was named after. */
  #searched = '';
  /** The steps that have typed since the last press, with their texts. */
  #typed: { step: TeachStep; text: string }[] = [];

  constructor(port: TeachWebPort, request: TeachRunRequest) {
    this.#port = port;
    this.#request = request;
    this.#caller = { ...request.ctx, signal: this.#ended.signal };
  }

  /** Never fails. */
  run(): Promise<TeachRunResult> {
    return this.#port.alone(this.#caller, this.#request.file.accountId, () => this.#run());
  }

  async #run(): Promise<TeachRunResult> {
    const { file, signal } = this.#request;
    const blocks = loginBlocks(file.steps);
    const stop = (reason: 'aborted' | 'timeout') => this.#ended.abort(new HandBack(reason));
    const timer = setTimeout(stop, BOT_TEACH_RUN_MAX_MS, 'timeout');
    signal.addEventListener('abort', () => stop('aborted'), { signal: this.#ended.signal });
    if (signal.aborted) stop('aborted');
    try {
      while (this.#at < file.steps.length) {
        const [step, blockEnd] = [file.steps[this.#at]!, blocks.get(this.#at)];
        this.#ended.signal.throwIfAborted();
        if (step.offSite) throw new HandBack('off-site');
        const work = () => (blockEnd ? this.#requireSignedIn(this.#at, blockEnd) : this.#perform(step));
        await this.#againIfStale(work).catch((error: unknown) => this.#beginAnew(error, work));
        const next = blockEnd ?? this.#at + 1;
        if (next === file.steps.length) await this.#leaveField();
        this.#at = next;
      }
      if (this.#passedOver.length > 0) {
        // What keeps the run from looking, such as another site to which the last step led, undoes nothing.
        await this.#readAfter(0).catch(() => {});
        this.#requireStillGone();
      }
      return this.#result(null);
    } catch (error) {
      return this.#result(handBackFor(error));
    } finally {
      clearTimeout(timer);
      this.#ended.abort();
    }
  }

  #result(stop: HandBack | null): TeachRunResult {
    const passedOver = this.#passedOver.map(({ atStep }) => atStep);
    return { ...resultOf(this.#request.file, this.#at, stop, this.#page), passedOver };
  }

  /** The last run may have left the page filled, or elsewhere. */
  async #beginAnew(error: unknown, work: () => Promise<unknown>): Promise<unknown> {
    const { file, anew } = this.#request;
    const url = file.steps[this.#at - 1]?.url;
    const reason = error instanceof HandBack ? error.reason : codeOf(error);
    if (anew || !url?.includes('#') || !['target-not-found', CODES.NOT_EMPTY].includes(reason)) throw error;
    await this.#read({ url, anew: true });
    return work();
  }

  /** An act on a page that has changed was not done, so the step can be judged anew. Suggestions often come late. */
  #againIfStale(work: () => Promise<unknown>): Promise<unknown> {
    return work().catch(async (error: unknown) => {
      const isBehindList = this.#isBehindList(error);
      if (!isBehindList && codeOf(error) !== CODES.STALE_PAGE) throw error;
      const { scan } = await (isBehindList ? this.#act({ action: 'press', key: 'Escape' }) : this.#read());
      // Many a person clicks into the window as it opens. Nothing is done there yet, so the run can go to its page again.
      const before = this.#request.file.steps[this.#at - 1];
      if (scan.personSteps !== this.#personSteps && before?.kind === 'navigate' && before.url)
        await this.#perform(before);
      await work();
    });
  }

  /** A list that takes several stays open over what comes next. The person has clicked anywhere, which is no step. */
  #isBehindList(error: unknown): boolean {
    const before = this.#request.file.steps[this.#at - 1];
    const isOption = before?.kind === 'click' && before.target?.role === 'button' && before.target.checked !== null;
    return isOption && isObscured(error) && this.#page?.scan.isInList === true;
  }

  async #requireSignedIn(start: number, end: number): Promise<void> {
    const block = this.#request.file.steps.slice(start, end);
    if (await this.#find(...block.filter(isSecretStep))) throw new HandBack('redacted', { resumeAt: end });
    for (const { value } of block)
      if (value?.kind === 'param') this.#bound.push(own(this.#request.params, value.param) ?? '');
  }

  async #perform(step: TeachStep): Promise<unknown> {
    if (step.kind === 'navigate') {
      this.#unsent = null;
      if (step.url !== null) this.#personSteps = undefined;
      return this.#read(step.url === null ? {} : { url: step.url, anew: this.#request.anew });
    }
    if (!this.#page) await this.#read();
    switch (step.kind) {
      case 'click':
      case 'submit':
        return this.#click(step, step.kind);
      case 'type':
        return this.#type(step);
      case 'press':
        return this.#press(step);
      case 'scroll':
        return this.#act({ action: 'scroll', deltaY: step.deltaY ?? 0 });
      case 'select':
        return this.#choose(step);
    }
  }

  async #click(step: TeachStep, action: 'click' | 'submit'): Promise<void> {
    const typed = this.#request.file.steps[this.#at - 1];
    if (step.picks && typed?.kind === 'type' && this.#valueFor(typed) === null) return; // nothing was looked for
    await this.#leaveForButton(step);
    await this.#requireAmounts();
    const element = await this.#locate(step);
    const before = step.picks ? this.#search.before : this.#page!.scan.elements;
    const toggle = this.#isOnlyMarked(step, element) ? null : toggleAt(step, element);
    if (toggle === 'set') return;
    if (confirmationAt(step, element, this.#page!.scan)) throw new HandBack('confirmation');
    if (toggle === 'unknown') throw new HandBack('toggle-state', { message: TOGGLE_UNKNOWN });
    await this.#send(step, { action, ...this.#listed(element) }, (pressed) => this.#vet(step, element, pressed));
    this.#search = { text: '', before };
    if (step.picks) this.#bound.push(element.name);
    if (isTeachSendStep(step) || step.navigates) this.#unsent = null;
  }

  /**
   * Many a list that has just opened marks the one option that Enter would take as chosen. What is chosen stood in the page
   * before, or stands in the control of the list.
   */
  #isOnlyMarked({ picks }: TeachStep, element: WebElement): boolean {
    const { elements, fixed, openLists, options } = this.#page!.scan;
    // Many a list is called what is chosen in it. The open one is looked at below.
    const isList = ({ role }: WebElement) => !picks && openLists.length > 0 && role === 'select';
    const isNew = ({ name }: WebElement) => !this.#search.before.some((one) => one.name === name && !isList(one));
    if (!isNew(element)) return false;
    if (picks) return true;
    const marked = elements.filter((one) => options.includes(one.index) && one.checked && isNew(one));
    if (element.role !== 'button' || marked.length > 1) return false;
    const lists = elements.flatMap((one) => (one.role === 'select' ? { index: one.index, text: one.name } : []));
    const shown = [...lists, ...fixed].filter(({ index }) => openLists.length === 0 || openLists.includes(index));
    return !shown.some(({ text }) => fold(text).includes(fold(element.name)));
  }

  async #type(step: TeachStep): Promise<void> {
    const { edit = 'filled', joint = '' } = step;
    if (edit === 'changed') throw new HandBack('held-text');
    const text = this.#valueFor(step);
    if (text === null) return;
    const written = asTaught(text, step.form ?? (step.target?.inputType === 'number' ? '.' : ''));
    const element = await this.#locate(step);
    if (edit === 'replaced' && goesByOrder(step) && !this.#fieldOf(step)?.isFresh)
      throw new HandBack('ambiguous-target');
    const how = {
      filled: { replace: true, onlyIfEmpty: true },
      replaced: { replace: true },
      added: { replace: false, joint },
    }[edit];
    const { finalUrl: url, scan } = this.#page!;
    this.#search = { text, before: this.#opensList(step) ? this.#search.before : scan.elements };
    await this.#act({ action: 'type', ...this.#listed(element), text: written + (step.takenAt ?? ''), ...how });
    if (this.#unsent?.document !== scan.document) this.#unsent = { at: this.#at, url, document: scan.document };
    this.#bound.push(text, written);
    this.#searched = this.#typed.length > 0 ? '' : text;
    this.#typed.push({ step, text: written });
    if (text && step.takenAt !== undefined) await this.#requireTaken(step);
  }

  /** A list can be open since the click before this step, or stay so for the next text of its field. */
  #opensList(step: TeachStep): boolean {
    const [typed, last] = [this.#request.file.steps[this.#at - 2], this.#request.file.steps[this.#at - 1]];
    if (last?.kind !== 'click' || last.navigates) return false;
    return !last.picks || sameTarget(typed?.target ?? null, step.target);
  }

  /** Many a button is enabled only once the last field has been left. */
  async #leaveForButton(step: TeachStep): Promise<void> {
    const { target, picks } = step;
    const { focusedIndex, elements } = this.#page!.scan;
    if (!target || picks || elements[focusedIndex ?? -1]?.role !== 'textbox') return;
    const isMeant = ({ role, name }: WebElement) => role === target.role && isNamed(target.name, name, this.#bound);
    const isDisabled = elements.some((one) => one.disabled && isMeant(one));
    // A number can have found this, in a list that closes once its field is left.
    const isFound = target.name.startsWith(TYPED_VALUE_MARK);
    // Many a page makes something else of an amount only then.
    const mayChange = isTeachSendStep(step) && !isFound && this.#typed.some(({ text }) => isAmount(text));
    if (isDisabled || mayChange) await this.#leaveBox();
  }

  #leaveBox(): Promise<WebListing> {
    return this.#call(() => this.#port.leaveField(this.#caller, this.#request.file.accountId));
  }

  /** Many a page saves each field when it is left, and no step does that with the last one. */
  async #leaveField(): Promise<void> {
    const { focusedIndex, elements } = this.#page!.scan;
    if (!this.#unsent || elements[focusedIndex ?? -1]?.role !== 'textbox') return;
    const last = this.#request.file.steps[this.#at]!;
    const isThere = last.kind === 'type' && this.#fieldOf(last)?.isEmpty === false;
    const shownBefore = this.#timesShown();
    await this.#leaveBox();
    await this.#requireAmounts();
    if (!isThere || !this.#fieldOf(last)?.isEmpty) return;
    const isLabel = this.#timesShown() > shownBefore; // many a field of names or tags takes them so
    if (!isLabel) throw new HandBack('refused', { message: EMPTIED });
  }

  /** A person would have seen what the page has made of them, and typed it in another way. */
  async #requireAmounts(): Promise<void> {
    for (const { step, text } of this.#typed.splice(0)) {
      if (step.edit === 'added') continue;
      let held = this.#fieldOf(step)?.text ?? '';
      const again = inForm(text, formOf(held) ?? (text.includes(',') ? '.' : ','));
      if (again !== text && !isSameAmount(text, held)) {
        await this.#act({ action: 'type', ...this.#listed(await this.#locate(step)), text: again, replace: true });
        await this.#leaveBox();
        held = this.#fieldOf(step)?.text ?? '';
      }
      if (isSameAmount(text, held)) continue;
      const message = `The page has made "${held}" of "${text}" in ${targetPhrase(step.target)}. Correct that first.`;
      throw new HandBack('refused', { message });
    }
  }

  /** undefined where it is gone. */
  #fieldOf(step: TeachStep): WebPageScan['fields'][number] | undefined {
    const box = this.#resolve(step);
    return typeof box === 'string' ? undefined : this.#page!.scan.fields.find(({ index }) => index === box.index);
  }

  /** How many controls name what was typed last, or stand beside it. */
  #timesShown(): number {
    const { elements, captions } = this.#page!.scan;
    const words = [...elements.map(({ name }) => name), ...captions.map(({ text }) => text)];
    return words.filter((some) => fold(some).includes(fold(this.#search.text))).length;
  }

  /** Such a text counts for nothing before the page has taken it out of its field. */
  async #requireTaken(step: TeachStep): Promise<void> {
    for await (const _ of this.#looks()) if (this.#fieldOf(step)?.isEmpty !== false) return;
    throw new HandBack('refused', { message: NOT_TAKEN });
  }

  async #choose(step: TeachStep): Promise<void> {
    if (await this.#isGone(step)) return void this.#passedOver.push({ atStep: this.#at + 1, name: step.frame!.name });
    if (step.target?.role !== 'select') throw new HandBack('select'); // such as a suggestion, or a colour
    const text = this.#valueFor(step);
    if (text === null) return;
    const element = await this.#locate(step);
    if (goesByOrder(step) && this.#holdsOther(element, text)) throw new HandBack('ambiguous-target');
    await this.#act({ action: 'type', ...this.#listed(element), text, onlyIfEmpty: true }, ({ option }) => {
      const term = teachStrongTerm(option); // many a list acts as soon as something is chosen
      if (term) throw new HandBack('destructive', { term });
    });
    // Many a list loads the page anew, with all that was entered.
    const { finalUrl: url, scan } = this.#page!;
    this.#unsent = { at: this.#at, ...this.#unsent, url, document: scan.document };
    this.#bound.push(text);
  }

  /** Of a list that nobody has used yet, the first option is chosen, or one that only asks to choose. */
  #holdsOther({ index }: WebElement, text: string): boolean {
    const list = this.#page!.scan.lists.find((one) => one.index === index);
    return list !== undefined && list.chosen.some((one) => one !== text && list.options.slice(1).includes(one));
  }

  /** A cookie notice that was closed while teaching seldom comes again. In a task of nothing else, the press was the task. */
  async #isGone({ frame, at }: TeachStep): Promise<boolean> {
    const { steps } = this.#request.file;
    if (!frame?.isGone || steps.every(isOnTheWay)) return false;
    // While teaching, it had come within this time.
    const taughtMs = at - (steps.find(({ kind }) => kind === 'navigate')?.at ?? at);
    // Not step by step: a bot may look at the web only so many times in a turn.
    if (!this.#showsFrame(frame.name)) await this.#readAfter(Math.min(taughtMs, FRAME_WAIT_MAX_MS));
    return !this.#showsFrame(frame.name);
  }

  #showsFrame(name: string): boolean {
    return this.#page!.scan.frameNames.some((shown) => teachText(shown) === name);
  }

  /** A frame can come later than anyone waits for it. What was done without that press may lack what it chose. */
  #requireStillGone(): void {
    const late = this.#passedOver.find(({ name }) => this.#showsFrame(name));
    if (!late) return;
    const message = `The page shows the frame «${late.name}» only now.`;
    throw new HandBack('select', { atStep: late.atStep, message });
  }

  /** The key goes to whatever has the focus. A click into a box is no step, so the run itself sees to that. */
  async #press(step: TeachStep, isClicked = false): Promise<void> {
    if (!submits(step)) {
      await this.#act({ action: 'press', key: step.key! });
      return;
    }
    const element = step.target && (await this.#locate(step));
    if (confirmationAt(step, element, this.#page!.scan)) throw new HandBack('confirmation');
    if (element?.role === 'textbox' && this.#page!.scan.focusedIndex !== element.index) {
      if (isClicked) throw new HandBack('refused', { message: FOCUS_ELSEWHERE });
      await this.#act({ action: 'click', ...this.#listed(element) });
      return this.#press(step, true); // the click may have opened something
    }
    await this.#requireAmounts();
    await this.#send(step, { action: 'press', key: 'Enter' }, (pressed) => {
      if (element && (pressed.role !== element.role || pressed.name !== element.name))
        throw new HandBack('refused', { message: FOCUS_ELSEWHERE });
      if (step.presses && !isNamed(step.presses, pressed.enter ?? '', this.#bound))
        throw new HandBack('target-changed', { message: TARGET_CHANGED });
      this.#vet(step, element, pressed);
    });
    this.#unsent = null;
  }

  /** Ends once the page has sent what it sent then while teaching, and the site has taken it. */
  async #send({ request: taught }: TeachStep, ask: ActionAsk, vet: (pressed: Pressed) => void): Promise<unknown> {
    if (!taught) return this.#act(ask, vet);
    const [next, ...later] = this.#request.file.steps.slice(this.#at + 1);
    const showsNext = () => Boolean(next?.target) && typeof this.#resolve(next!) !== 'string';
    const showedNext = showsNext();
    const heard: SentRequest[] = [];
    const stop = await this.#port.hearRequests(this.#request.file.accountId, (request) => heard.push(request));
    try {
      await this.#act(ask, vet);
      const pressedAt = Date.now();
      const look = () => sendingOf(taught, heard, Date.now() - pressedAt);
      if (look() === 'done') return;
      while (look() === 'awaited') await this.#pause(SENDING_LOOK_MS);
      await this.#read().catch(() => {}); // it may have led to another site
      const sending = look();
      // Many a page asks only once for what it then shows, or notes only once that it was read. What the task is for comes later.
      const mayGoOn = [next, ...later].some((one) => one?.request) && !showedNext && showsNext();
      if (sending === 'done' || sending === 'awaited' || (sending !== 'refused' && mayGoOn)) return;
      throw notSent(sending, this.#page!.scan, this.#at);
    } finally {
      stop();
    }
  }

  #vet(step: TeachStep, element: WebElement | null, pressed: Pressed): void {
    if (step.kind === 'click') this.#requireMonth(step, pressed);
    const { scan } = this.#page!;
    const term = destructiveAt(step, element, pressed, scan);
    if (!term) return;
    const beside = scan.captions.find(({ index }) => index === element?.index)?.text;
    throw new HandBack('destructive', { term, ...(beside && { message: `It stands beside «${beside}».` }) });
  }

  /** Each month has a day of that name. */
  #requireMonth({ target }: TeachStep, { month: now }: Pressed): void {
    const taught = target?.month;
    if (taught === undefined ? !now : isNamed(taught, now, this.#bound)) return;
    const message = `The day stands in ${now || 'no month'} now. ${taught === undefined ? 'This older skill does not know in which it was taught.' : `It was taught in ${taught || 'none'}.`}`;
    throw new HandBack('ambiguous-target', { message });
  }

  /** null for an optional parameter that has no value: its step is skipped. */
  #valueFor({ value }: TeachStep): string | null {
    if (!value) return '';
    if (value.kind === 'redacted') throw new HandBack('redacted');
    if (value.kind === 'literal') return value.text;
    const declared = this.#request.file.params.find(({ name }) => name === value.param);
    // More fields were typed into than a skill has parameters.
    if (!declared)
      throw new HandBack('refused', { message: 'This step has no parameter, so there is nothing to type.' });
    const passed = own(this.#request.params, declared.name);
    return passed === undefined ? declared.example : cutText(passed, BOT_TEACH_PARAM_VALUE_MAX);
  }

  /** Gives the control by its position in the page, and sees to it that the present list has a number for it. */
  async #locate(step: TeachStep): Promise<WebElement> {
    const element = await this.#find(step);
    const { bears } = step.target ?? {};
    if (!element && bears && !showsRecord(bears, this.#page!.scan, this.#bound, this.#searched)) {
      const values = cutText([...new Set(this.#bound.filter(Boolean))].join('" or "'), 300);
      const message = `No record there has "${values}" where the taught one had its own.`;
      throw new HandBack('target-not-found', { message, advice: NO_OTHER });
    }
    if (!element) throw new HandBack('target-not-found');
    const { first, last } = this.#page!.window!;
    if (first !== null && last !== null && element.index >= first && element.index <= last) return element;
    await this.#read({ from: element.index });
    const again = this.#resolve(step);
    if (typeof again === 'string') throw new HandBack(again);
    return again;
  }

  #resolve(step: TeachStep): WebElement | Miss {
    // What it sends goes to the one whose whole name was given.
    if (step.picks && !isTeachSendStep(step)) return resolveSuggestion(step.target!, this.#page!.scan, this.#search);
    return resolveTeachTarget(step.target!, this.#page!.scan, {
      allowedSend: isAllowed(step),
      byOrder: goesByOrder(step),
      bound: this.#bound,
      searched: this.#searched,
    });
  }

  /** By its number there. */
  #listed({ index }: WebElement): { index: number } {
    return { index: index - this.#page!.window!.first! };
  }

  /** null when nothing like the control of one of these steps is on the page. */
  async #find(...steps: TeachStep[]): Promise<WebElement | null> {
    const taught = steps.filter(({ target }) => target !== null);
    if (taught.length === 0) return null;
    let miss: Miss = 'target-not-found';
    for await (const _ of this.#looks()) {
      for (const step of taught) {
        const found = this.#resolve(step);
        if (typeof found !== 'string') return found;
        if (found !== 'target-not-found') miss = found; // the rows of a list may still be loading, or be filtered
      }
    }
    if (miss === 'target-changed') throw new HandBack(miss, { message: TARGET_CHANGED });
    if (miss !== 'target-not-found') throw new HandBack(miss);
    return null;
  }

  /** The page as it is, as it settles, and then further down. */
  async *#looks(): AsyncGenerator<WebListing> {
    yield this.#page ?? this.#read();
    for (let round = 0; round < SETTLE_REREADS; round++) {
      await this.#pause(SETTLE_DELAY_MS);
      yield this.#read();
    }
    for (let round = 0; round < SCROLL_ROUNDS && this.#page?.scan.truncated; round++)
      yield this.#act({ action: 'scroll', deltaY: SCROLL_PX });
  }

  /** Once the page has had that time, or at least that to settle. */
  async #readAfter(ms: number): Promise<WebListing> {
    await this.#pause(Math.max(ms, SETTLE_REREADS * SETTLE_DELAY_MS));
    return this.#read();
  }

  #read(ask: { url?: string; from?: number; anew?: boolean | undefined } = {}): Promise<WebListing> {
    const { accountId } = this.#request.file;
    return this.#call(() => this.#port.elements(this.#caller, { accountId, ...ask, leaveUnsaved: true, places: true }));
  }

  async #act(ask: ActionAsk, vet: (pressed: Pressed) => void = () => {}): Promise<WebListing> {
    const { accountId } = this.#request.file;
    const { stateToken, finalUrl, scan } = this.#page!;
    // The same controls may belong to another chat by now, or to another record.
    if (scan.personSteps !== this.#personSteps) {
      const isGone = this.#unsent !== null && this.#unsent.document !== scan.document;
      throw new HandBack('refused', { message: USED_BY_PERSON, resumeAt: isGone ? this.#unsent!.at : this.#at });
    }
    // At another address, what was typed has led there: many a search needs no Enter.
    if (this.#unsent?.url === finalUrl && this.#unsent.document !== scan.document)
      throw new HandBack('refused', { message: RELOADED, resumeAt: this.#unsent.at });
    this.#requireStillGone();
    return this.#call(() => this.#port.act(this.#caller, { accountId, stateToken, leaveUnsaved: true, vet, ...ask }));
  }

  /** Another bot, or a check of the session, may hold the account's browser for a moment. */
  async #call(ask: () => Promise<WebListing>): Promise<WebListing> {
    for (let retries = 0; ; retries++) {
      try {
        this.#page = await this.#bounded(ask);
        this.#personSteps ??= this.#page.scan.personSteps;
        return this.#page;
      } catch (error) {
        const isBrief = codeOf(error) === CODES.BUSY && !(error instanceof PersonTypesError); // that has waited already
        if (!isBrief || retries === BUSY_RETRIES) throw error;
        await this.#pause(BUSY_DELAY_MS);
      }
    }
  }

  #pause(ms: number): Promise<void> {
    return this.#bounded(() => new Promise<void>((resolve) => setTimeout(resolve, ms)));
  }

  /** An answer that comes after the run has ended is ignored. */
  async #bounded<T>(work: () => Promise<T>): Promise<T> {
    const { signal } = this.#ended;
    signal.throwIfAborted();
    const answer = await unlessAborted(work(), signal);
    signal.throwIfAborted();
    return answer as T;
  }
}
