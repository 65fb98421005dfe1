import { randomBytes } from 'node:crypto';
import { BOT_TEACH_MAX_STEPS, type TeachParam } from '@halvek/shared/domain/teach/skill';
import {
  isOnTheWay,
  type TeachEdit,
  TeachStep,
  type TeachTarget,
  type TeachValue,
} from '@halvek/shared/domain/teach/step';
import { isSameWebOrigin, isWebUrl, MAX_WEB_URL } from '@halvek/shared/domain/web/account';
import { MAX_WEB_SCROLL } from '@halvek/shared/domain/web/page';
import { isWrite, type SentRequest } from '../../../runtime/sentRequests.ts';
import { urlWithoutQuery } from '../../actionSafety/urlWithoutQuery.ts';
import { BEGUN_NAME, echoKit, TYPED_VALUE_MARK } from '../page/echoKit.ts';
import { teachText } from '../text.ts';
import type { PersonInputKind, RawPageEvent, RawTeachTarget, StampedPageEvent } from './events.ts';
import { isSameTeachSite, pagePattern, pathSegments, withoutSecrets } from './pages.ts';
import { isCredentialTarget, sameTarget, ParamSlots } from './params.ts';
import { isAct, Sends } from './sends.ts';
import { destructiveChoice, destructiveOf } from './terms.ts';

/** So many values of so few characters, typed one after the other, are the cells of a code. */
const TEACH_SHORT_CHARS_MAX = 2;
const TEACH_SHORT_RUN_MIN = 3;
const TEACH_SHORT_RUN_GAP_MS = 60_000;
/** How long after a scrolling input a scroll is the person's. */
const TEACH_SCROLL_INPUT_MS = 2000;

const SEARCH = /^\W*(search|find|filter|buscar?|pesquisar?|procurar|filtrar)(?![a-z])/i;
const isSearch = ({ inputType, name, label }: TeachTarget): boolean =>
  inputType === 'search' || [name, label].some((words) => SEARCH.test(words));

type Where = Pick<TeachStep, 'at' | 'page' | 'offSite'>;
type EventOf<T> = Extract<RawPageEvent, { t: T }>;

const clampScroll = (pixels: number) => Math.max(-MAX_WEB_SCROLL, Math.min(MAX_WEB_SCROLL, pixels));
const isShort = (length: number | null) => length !== null && length > 0 && length <= TEACH_SHORT_CHARS_MAX;

/** Turns what the recorder's window reports into steps. A typed value becomes a parameter or a secret, never a text. */
export class TeachLog {
  /** A step was refused, as there were too many. */
  truncated = false;
  readonly #site: string;
  readonly #startUrl: string | undefined;
  readonly #list: TeachStep[] = [];
  readonly #slots = new ParamSlots();
  readonly #sends = new Sends();
  readonly #shortSteps = new Set<TeachStep>();
  /** A password and the like, and what was typed right after it into fields without a name. */
  readonly #ofSignIn = new Set<TeachStep>();
  /** The place of the field into which each step types. */
  readonly #typedAt = new Map<TeachStep, number>();
  readonly #echoKey = randomBytes(16).toString('hex');
  readonly #echo = echoKit(this.#echoKey);
  /** The parts of paths seen before anything was typed: none of them can hold a value. */
  readonly #placeSegments = new Set<string>();
  /** Those that the page has read or shown since then. They may be another record's in each run. */
  readonly #laterSegments = new Set<string>();
  #typedYet = false;
  /** Digests of the text that was typed last. */
  #lastEcho: readonly string[] = [];
  #seq = 0;
  #currentUrl: string | null = null;
  #keyedSinceStep = false;
  #scrollInputAt = -Infinity;
  #inputAt = -Infinity;
  #isDragging = false;
  /** In the page itself, though it may be no step: a click into a field can open a frame to choose from. */
  #hasPressed = false;
  /** The steps in frames, with the place of each frame and the number of the last press or key there. */
  readonly #framed: { step: TeachStep; place: number; lastUse: number }[] = [];
  #loadedAt = -Infinity;
  /** When the page last sent something to the account's site. */
  #wroteAt = -Infinity;

  constructor(site: string, startUrl?: string) {
    this.#site = site;
    this.#startUrl = startUrl;
  }

  steps(): TeachStep[] {
    const varies = (part: string) => this.#laterSegments.has(part) || this.#echo.mask(part) !== part;
    return this.#sends.settle(this.#list, (url) => pagePattern(withoutSecrets(url), varies));
  }

  params(): TeachParam[] {
    return this.#slots.paramsOf(this.steps());
  }

  /** For the script of each new document. */
  echoState(): { key: string; digests: string[] } {
    return { key: this.#echoKey, digests: this.#echo.digests() };
  }

  personInput(at: number, kind: PersonInputKind): void {
    if (kind === 'key' || kind === 'scrollkey') this.#keyedSinceStep = true;
    if (kind === 'key' || kind === 'pointer') {
      this.#hasPressed = true;
      this.#inputAt = at;
    }
    if (kind === 'pointer' || kind === 'scrollbar') this.#isDragging = kind === 'scrollbar';
    if (kind === 'drag' ? this.#isDragging : kind !== 'key' && kind !== 'pointer') this.#scrollInputAt = at;
  }

  page({ at, url, event }: StampedPageEvent): void {
    if ('echo' in event) this.#echo.add(event.echo); // first: the value is masked in its own step too
    const where = this.#whereOf(at, url);
    if (event.t === 'click' && event.bare && this.#wroteAt < this.#inputAt) return; // the page has sent nothing at it
    if (event.t === 'scroll') this.#scrolled(where, Math.round(event.dy));
    else if (event.t === 'type') this.#typed(where, event);
    else if (event.t === 'select') this.#selected(where, event);
    else if (event.t === 'picked') this.#picked();
    else if (event.t === 'frame') this.#usedFrame(where, event);
    else if (event.t === 'frameName' || event.t === 'frameGone') this.#toldOfFrame(event);
    else this.#acted(where, event);
  }

  /** Only the first navigation is a step; the others are what a step, or the page itself, brought about. */
  navigation(at: number, url: string, isNewDocument = false): void {
    if (!isWebUrl(url) || url.length > MAX_WEB_URL) return;
    const [before, last] = [this.#currentUrl, this.#list.at(-1)];
    this.#currentUrl = url;
    if (isNewDocument) {
      this.#loadedAt = at;
      for (const framed of this.#framed) framed.place = -1;
    }
    this.#whereOf(at, url); // learns its path
    if (before === null) {
      // The page that was asked for, though the site may have led to its sign-in: a replay is signed in already.
      const start = this.#startUrl ?? url;
      return void this.#add({ ...this.#whereOf(at, start), kind: 'navigate', url: withoutSecrets(start) });
    }
    if (!last || !isAct(last)) return;
    if (url !== before) this.#sends.followed(last);
    // Many a sign-in leads to the address where it stood.
    if (isNewDocument || urlWithoutQuery(url) !== urlWithoutQuery(before)) last.navigates = true;
  }

  request(request: SentRequest): void {
    const any = request.channel === 'http' && isSameTeachSite(request.url, this.#site);
    if (any && !isWrite(request)) this.#learnPlace(request.url);
    if (!isWrite(request)) return;
    if (any) this.#wroteAt = request.at;
    this.#sends.wrote({ request, any, inputAt: Math.max(this.#inputAt, this.#loadedAt) }, this.#list);
  }

  #learnPlace(url: string): void {
    for (const segment of pathSegments(url))
      if (!this.#typedYet) this.#placeSegments.add(segment);
      else if (!this.#placeSegments.has(segment)) this.#laterSegments.add(segment);
  }

  #scrolled(where: Where, dy: number): void {
    if (where.at - this.#scrollInputAt > TEACH_SCROLL_INPUT_MS) return;
    const last = this.#list.at(-1);
    if (last?.kind === 'scroll' && last.page === where.page) {
      last.deltaY = clampScroll(last.deltaY! + dy);
      if (last.deltaY === 0) this.#list.pop();
    } else if (dy !== 0) this.#add({ ...where, kind: 'scroll', deltaY: clampScroll(dy) });
  }

  #acted(where: Where, event: EventOf<'click' | 'submit' | 'key'>): void {
    const target = event.target && this.#targetOf(event.target);
    const isFound = event.t === 'click' && this.#isFound(target!);
    const key = event.t === 'key' ? event.key : null;
    const act = event.t === 'submit' ? 'send' : event.act;
    const maySend = key === null || key === 'Enter';
    const isOnControl = target?.role === 'button' || target?.role === 'link';
    const presses = key === 'Enter' && !isOnControl ? this.#clean(event.context?.submit) : '';
    const pressed = presses || target?.name || target?.nearby;
    const step = this.#add({
      ...where,
      kind: event.t === 'key' ? 'press' : event.t,
      key,
      target,
      destructive: !maySend
        ? null
        : act === 'none'
          ? destructiveChoice(target)
          : destructiveOf(pressed, event.context, { mayPay: act === 'send' }),
      confirm: event.target?.inDialog ?? false,
      sends: maySend && act !== 'none',
      ...(presses && { presses }),
    });
    if (step && isFound) step.target!.name = BEGUN_NAME;
    if (step && event.t === 'click' && event.bare) {
      this.#sends.settleBareClick(step, this.#inputAt);
      if (!this.steps().some(({ id }) => id === step.id)) this.#list.pop();
    } else if (step && maySend) this.#sends.settleAct(step, act, this.#inputAt);
  }

  /** Half a name has found it: "Mil" stands in "Miller Ltd". A whole one is masked already. */
  #isFound({ role, name }: TeachTarget): boolean {
    const typed = this.#list.findLastIndex(({ kind }) => kind === 'type');
    const isSearched = this.#list.slice(Math.max(typed, 0)).some(({ target }) => target && isSearch(target));
    if (!isSearched || !['link', 'other'].includes(role) || name.includes(TYPED_VALUE_MARK)) return false;
    const isTyped = (text: string) => this.#lastEcho.includes(this.#echo.digestsOf(text)[0] ?? '');
    const begins = (word: string) => Array.from(word).some((_, at) => isTyped(word.slice(0, at + 1)));
    return name.split(/[^\p{L}\p{N}\p{M}]+/u).some(begins);
  }

  #selected(where: Where, { target: raw, byHand, echo }: EventOf<'select'>): void {
    const target = raw && this.#targetOf(raw);
    const last = this.#list.at(-1);
    if (last?.kind === 'select' && last.page === where.page && sameTarget(last.target, target)) return; // changed again
    this.#sends.corrected(target, this.#list, false);
    const isNext = target !== null && this.#hasGivenAway(target, where, 'replaced');
    const value = target && this.#valueOf(target, where, target.credential, byHand, { value: echo.join(), isNext });
    if (this.#add({ ...where, kind: 'select', target, value, confirm: raw?.inDialog ?? false })) this.#typedYet = true;
  }

  #picked(): void {
    const [typed, click] = this.#list.slice(-2);
    if (typed?.value?.kind !== 'param' || click?.kind !== 'click' || !click.target) return;
    Object.assign(click, { picks: true, sends: false });
    this.#sends.settleAct(click, 'none', this.#inputAt); // many a page saves it at once
    if (click.target.name !== TYPED_VALUE_MARK) click.target.name = BEGUN_NAME; // "Ant" has found "Antwerp"
  }

  /** Told as it happens, though a text that was typed before it may still be on its way. */
  #usedFrame(where: Where, { how, place, use }: EventOf<'frame'>): void {
    const kind = how === 'text' ? 'type' : 'select';
    const [last, framed] = [this.#list.at(-1), this.#framed.at(-1)];
    if (last && last === framed?.step && last.kind === kind && last.page === where.page && framed.place === place) {
      framed.lastUse = use;
      last.frame!.isGone = false;
      return;
    }
    const hasKeyed = this.#keyedSinceStep;
    const frame = { name: '', isGone: false };
    const step = this.#add({ ...where, kind, frame, ...(how === 'text' && { edit: 'changed' }) });
    this.#keyedSinceStep = hasKeyed;
    if (step) this.#framed.push({ step, place, lastUse: use });
    if (how === 'text') this.#typedYet = true;
  }

  #toldOfFrame(event: EventOf<'frameName' | 'frameGone'>): void {
    const framed = this.#framed.find(({ lastUse }) => lastUse >= event.use);
    if (!framed) return;
    const { step, lastUse } = framed;
    const frame = step.frame!;
    if (event.t === 'frameName') {
      frame.name = this.#clean(event.name);
      return;
    }
    framed.place = -1; // by now another one's
    // A payment's dialog goes away, too. But it has come as the answer to something, and the site hears of it.
    const isFirst = !this.#hasPressed && this.#list.every((one) => one === step || isOnTheWay(one));
    const isAsked = !isFirst || this.#wroteAt >= step.at;
    frame.isGone = step.kind === 'select' && frame.name !== '' && lastUse === event.use && !isAsked;
  }

  #typed(where: Where, event: EventOf<'type'>): void {
    if (!this.#keyedSinceStep) return; // the page has filled the box
    const target = this.#targetOf(event.target);
    const isCredential = event.redacted || target.credential;
    const isEmptied = event.edit === 'replaced' && event.chars === 0 && !event.withheld;
    if (event.chars === 0 && event.edit === 'filled' && !event.withheld && !isCredential) return;
    if (event.frame >= 0) this.#dropByHand(event.frame);

    if (event.corrects || event.again || event.edit !== 'filled')
      this.#sends.corrected(target, this.#list, event.corrects);

    const typedHere = (step?: TeachStep) => (step?.kind === 'type' && step.page === where.page ? step : undefined);
    const last = typedHere(this.#list.at(-1));
    const isUnnamed = !target.name && !target.label;
    // A field with a name stays the same one where the page draws it anew, such as below a word on what is wrong with it.
    const place = isUnnamed || event.inTable ? event.place : 0;
    const again = last && sameTarget(last.target, target) && this.#typedAt.get(last) === place ? last : undefined;
    let { edit, joint } = event;
    if (again && !event.again) ({ edit = 'filled', joint } = again); // the page had set it in another form
    else if (!again && event.again) {
      // A later correction: what was added stands there already, and what was written gives way to the same value.
      if (edit === 'added' || event.takenAt !== undefined) return;
      if (edit === 'filled') edit = 'replaced';
    }
    const previous = again ? typedHere(this.#list.at(-2)) : last;
    const followed = isUnnamed && previous?.value?.kind === 'redacted' ? previous : undefined;
    const isOfSignIn = isCredential || (followed !== undefined && this.#ofSignIn.has(followed));
    // The cells of a split code share what is written before them. What only looks like a code, such as a year, may have
    // another field of a long form behind it.
    const wordsBeside = ({ nearby }: TeachTarget) => nearby.replace(/[^\p{L}]/gu, '');
    const isAnother = event.captioned && followed && wordsBeside(followed.target!) !== wordsBeside(target);
    const isSecret = isOfSignIn || (followed && !isAnother) || event.secretShape;
    const isNext = !again && !event.corrects && this.#hasGivenAway(target, where, edit, event.refines);
    const entry = { place, value: event.echo.join(), isNext };
    const fields = {
      ...where,
      value: this.#valueOf(target, where, isSecret, isEmptied || edit === 'changed', entry),
      edit,
      ...(joint && { joint }),
      ...(event.takenAt !== undefined && { takenAt: event.takenAt }),
      ...(event.form && { form: event.form }),
      confirm: again?.confirm || event.target.inDialog,
    };
    const step = again ? Object.assign(again, fields) : this.#add({ ...fields, kind: 'type', target });
    if (!step) return;
    this.#typedAt.set(step, place);
    this.#lastEcho = event.echo;
    this.#markAlike(step);
    if (isOfSignIn) this.#ofSignIn.add(step);
    this.#keyedSinceStep = false;
    this.#typedYet = true;
    const isOfCode = event.withheld || isShort(event.chars) || isShort(event.target.maxLength);
    if (isOfCode && !event.named && !event.inTable) this.#shortSteps.add(step);
    else this.#shortSteps.delete(step);
    this.#redactShortRun();
  }

  /** What was left to the person there: the frame is a text editor, where a bot can write. */
  #dropByHand(frame: number): void {
    for (const { step, place } of this.#framed) {
      const at = place === frame && step.kind === 'type' ? this.#list.indexOf(step) : -1;
      if (at >= 0) this.#list.splice(at, 1);
    }
  }

  /** Whether what this field gets now is no correction of its last value: that was sent, or any press has emptied it. */
  #hasGivenAway(target: TeachTarget, { page }: Where, edit: TeachEdit, refines = false): boolean {
    const isItsValue = (step: TeachStep) => step.value && step.page === page && sameTarget(step.target, target);
    const last = this.#list.findLastIndex(isItsValue);
    const since = this.#list.slice(last + 1).filter(({ kind }) => kind !== 'scroll');
    if (last < 0) return false;
    const isSaved = this.#wroteAt >= this.#list[last]!.at && !isSearch(target); // many a page also looks things up by POST
    if (refines && since.length === 1 && !isSaved) return false; // nothing has come of that search
    return since.some((step) => isAct(step) && (step.sends || edit === 'filled'));
  }

  /** Nothing but their places tells such fields apart, and a table can have another record there by now. */
  #markAlike(step: TeachStep): void {
    const others = this.#list.filter(
      (one) =>
        this.#typedAt.has(one) &&
        this.#typedAt.get(one) !== this.#typedAt.get(step) &&
        one.page === step.page &&
        sameTarget(one.target, step.target),
    );
    if (others.length > 0)
      for (const one of [step, ...others])
        Object.assign(one.target!, { around: '?', exactOrdinal: null, exactTwins: null });
  }

  #redactShortRun(): void {
    const run: TeachStep[] = [];
    for (const step of this.#list.toReversed()) {
      if (step.kind === 'scroll') continue;
      const newer = run.at(-1) ?? step;
      if (!this.#shortSteps.has(step) || step.page !== newer.page || newer.at - step.at > TEACH_SHORT_RUN_GAP_MS) break;
      run.push(step);
    }
    if (run.length >= TEACH_SHORT_RUN_MIN) for (const step of run) step.value = { kind: 'redacted' };
  }

  #valueOf(
    target: TeachTarget,
    { page }: Where,
    isSecret: boolean,
    isNone: boolean,
    entry: Parameters<ParamSlots['nameFor']>[2],
  ): TeachValue | null {
    if (isSecret) return { kind: 'redacted' };
    return isNone ? null : { kind: 'param', param: this.#slots.nameFor(target, page, entry) };
  }

  #clean(text: string | undefined): string {
    return teachText(this.#echo.mask(teachText(text)));
  }

  #whereOf(at: number, url: string): Where {
    this.#learnPlace(url);
    const page = pagePattern(url, (part) => !this.#placeSegments.has(part) || this.#echo.mask(part) !== part);
    return { at, page, offSite: !isSameWebOrigin(url, this.#site) };
  }

  #targetOf({ maxLength: _maxLength, inDialog: _inDialog, ...raw }: RawTeachTarget): TeachTarget {
    const texts = (clean: (text: string) => string) => ({
      name: clean(raw.name),
      label: clean(raw.label),
      nearby: clean(raw.nearby),
      month: clean(raw.month),
    });
    return {
      ...raw,
      ...texts((text) => this.#clean(text)),
      credential: isCredentialTarget({ ...raw, ...texts(teachText) }),
    };
  }

  #add(fields: Where & Pick<TeachStep, 'kind'> & Partial<TeachStep>): TeachStep | null {
    if (this.#list.length >= BOT_TEACH_MAX_STEPS) {
      this.truncated = true;
      return null;
    }
    const step = { ...TeachStep.parse({ id: 's0', at: 0, kind: fields.kind }), ...fields, id: `s${++this.#seq}` };
    this.#keyedSinceStep = false;
    this.#list.push(step);
    return step;
  }
}
