import { z } from 'zod';
import { epochMs, text } from '../../schema.ts';
import { MAX_WEB_URL } from '../web/account.ts';
import { webPlainText } from '../web/credentialText.ts';
import { MAX_WEB_ELEMENT_NAME, MAX_WEB_SCROLL, WebActionKey, WebElementRole, WebInputType } from '../web/page.ts';

export const TeachRecordingStatus = z.enum(['recording', 'compiling', 'ready', 'canceled', 'failed']);
export type TeachRecordingStatus = z.infer<typeof TeachRecordingStatus>;

export const TeachStepKind = z.enum(['navigate', 'click', 'type', 'press', 'select', 'scroll', 'submit']);
export type TeachStepKind = z.infer<typeof TeachStepKind>;

/** The steps that a replay always hands back to the person. */
export const TeachStepHandoff = z.enum(['redacted', 'off-site', 'select']);
export type TeachStepHandoff = z.infer<typeof TeachStepHandoff>;

export const BOT_TEACH_TARGET_TEXT_MAX = MAX_WEB_ELEMENT_NAME;
/** A text that the page wrote: never shown as markup. */
export const targetText = text(BOT_TEACH_TARGET_TEXT_MAX).default('');

const position = () => z.int().min(0).max(10_000);

/** Where in the row, card or dialog of a control a value stood that the person had typed, as to find it. */
export const TeachBearing = z.object({ place: text(200), how: z.enum(['whole', 'first', 'within', 'begun']) });
export type TeachBearing = z.infer<typeof TeachBearing>;

/** The element that a step acted on. */
export const TeachTarget = z.object({
  role: WebElementRole,
  name: targetText,
  inputType: WebInputType.nullable().default(null),
  label: targetText,
  nearby: targetText,
  ordinal: position().default(0), // which of the visible elements with this role and name
  exactOrdinal: position().nullable().default(null), // the same, with symbols, signs and digits compared, too
  exactTwins: position().nullable().default(null), // how many elements share that exact key
  around: text(20).optional(), // a digest of what tells it from others of its name; missing in older recordings
  bears: TeachBearing.optional(), // missing in older recordings, too
  typedBeside: z.boolean().optional(), // the person had typed there, and beside no other of its name
  month: text(BOT_TEACH_TARGET_TEXT_MAX).optional(), // above a day in a calendar; missing in older recordings
  credential: z.boolean().default(false),
  checked: z.boolean().nullable().default(null), // how the click left a toggle; null: unknown, or no toggle
});
export type TeachTarget = z.infer<typeof TeachTarget>;

export const BOT_TEACH_PARAM_NAME_MAX = 40;
export const BOT_TEACH_PARAM_EXAMPLE_MAX = 200;

/** What a step entered. */
export const TeachValue = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('param'), param: text(1, BOT_TEACH_PARAM_NAME_MAX) }),
  z.object({
    kind: z.literal('literal'),
    text: text(BOT_TEACH_PARAM_EXAMPLE_MAX),
    param: text(1, BOT_TEACH_PARAM_NAME_MAX).optional(), // the parameter that the text replaced
  }),
  z.object({ kind: z.literal('redacted') }), // a secret, never recorded
]);
export type TeachValue = z.infer<typeof TeachValue>;

/** What typing did to the text that stood in the field. */
export const TeachEdit = z.enum([
  'filled', // there was none
  'replaced', // none of it is left
  'added', // the new text follows it
  'changed', // a part of it, which no other text could repeat
]);
export type TeachEdit = z.infer<typeof TeachEdit>;

/** A page within the page, in which the step was done. No bot has hands there. */
export const TeachFrame = z.object({
  name: targetText,
  /** It stood there before the person did anything, and went away with this press, as a cookie notice does. */
  isGone: z.boolean().default(false),
});

export const BOT_TEACH_PAGE_MAX = 300;

/** What a press has sent. No body and no value is ever kept. */
export const TeachRequest = z.object({
  url: text(BOT_TEACH_PAGE_MAX), // origin and path, "*" for the parts that may be others in each run
  afterMs: z.int().min(0),
  leadsOn: z.boolean().default(false), // the site answered with another page, as after a form that it has taken
});
export type TeachRequest = z.infer<typeof TeachRequest>;

export const TeachStep = z.object({
  id: z.string().regex(/^s[0-9]{1,4}$/),
  at: epochMs().int(),
  kind: TeachStepKind,
  page: text(BOT_TEACH_PAGE_MAX).default(''), // origin and path, "*" for the parts that look like ids
  target: TeachTarget.nullable().default(null),
  value: TeachValue.nullable().default(null),
  key: WebActionKey.nullable().default(null),
  deltaY: z.int().min(-MAX_WEB_SCROLL).max(MAX_WEB_SCROLL).nullable().default(null),
  url: text(MAX_WEB_URL).nullable().default(null),
  navigates: z.boolean().default(false), // it made a page load
  offSite: z.boolean().default(false), // recorded, never replayed
  destructive: text(60).nullable().default(null), // the term of the target that reads as destructive or as a payment
  confirm: z.boolean().default(false), // the target was inside a dialog
  sends: z.boolean().nullable().default(null), // the recorder's judgement; null in older recordings
  confirmAllowed: z.boolean().default(false), // the person lets the bot do this send step alone
  edit: TeachEdit.optional(), // missing in older recordings
  joint: text(20).optional(), // stands between the old text and the added one: a line break, the mark of a list
  form: text(5).optional(), // how the field writes amounts or days: such as ".00" or "m/d/y"
  takenAt: text(1).optional(), // the page took the text out of the field, at this sign if there was one: it became a label
  presses: text(BOT_TEACH_TARGET_TEXT_MAX).optional(), // the button that Enter pressed
  picks: z.boolean().optional(), // a suggestion for what the step before has typed, which then stood for it
  frame: TeachFrame.optional(),
  request: TeachRequest.optional(), // missing where it sent none, or none that can be told from others
});
export type TeachStep = z.infer<typeof TeachStep>;

type SendClues = Pick<z.input<typeof TeachStep>, 'kind' | 'target' | 'key' | 'navigates' | 'confirm' | 'sends'>;

/** Whether a step sends or confirms something, so that a bot may do it only with the person's permission. */
export const isTeachSendStep = ({ kind, target, key, navigates, confirm, sends }: SendClues): boolean => {
  if (kind === 'submit') return true;
  if (kind !== 'click' && kind !== 'press') return false;
  if (kind === 'press' && (key ?? 'Enter') !== 'Enter') return false;
  if (confirm) return true;
  if (typeof sends === 'boolean') return sends;
  if (kind === 'press' || !target) return true;
  if (target.role === 'link') return !navigates;
  return !['checkbox', 'radio', 'select', 'textbox'].includes(target.role);
};

/** Words on a button that confirm anything at all, and so are no sign of something destructive. */
export const TEACH_GENERIC_CONFIRM_TERMS: readonly string[] = ['confirm', 'confirmar'];
export const isTeachGenericConfirmTerm = (term: string | null | undefined): boolean =>
  TEACH_GENERIC_CONFIRM_TERMS.includes(term?.toLowerCase() ?? '');

/**
 * The term by which the recording reads as irreversible. Older ones took it from the whole form, where "Cancel" stands
 * beside "Save": of those, only a word on the control itself counts.
 */
export const recordedTeachTerm = ({ destructive, target, presses = '' }: TeachStep): string | null => {
  if (!target || target.around !== undefined) return destructive;
  const words = webPlainText(`${target.name} ${presses}`).replace(/[^\p{L}\p{N}]+/gu, ' ');
  return ` ${words} `.includes(` ${destructive} `) ? destructive : null;
};

/** Whether it was clicked on what is no control to a bot: such as an icon that only shows under the pointer. */
export const isUnlisted = ({ kind, target }: Pick<TeachStep, 'kind' | 'target'>): boolean =>
  kind === 'click' && target?.role === 'other' && target.exactTwins === null && target.around !== undefined;

/** Whether the page told the control from others of its name, so that a skill presses this very one or none. */
export const isKnownAmongTwins = (target: TeachTarget | null): boolean =>
  Boolean(target?.around) && target?.around !== '?' && !target?.typedBeside;

/**
 * Whether only its order tells a field from others, as in the blank lines of an order: then a person goes by that, too. A skill
 * does so where nothing that stands there could be lost: in many a new line, a number stands already.
 */
export const goesByOrder = ({ kind, edit, target }: Pick<TeachStep, 'kind' | 'edit' | 'target'>): boolean =>
  (kind === 'select' ? target?.role === 'select' : kind === 'type' && (edit === 'filled' || edit === 'replaced')) &&
  target?.around === '?' &&
  (target.exactTwins ?? 0) > 1;

/** Whether a bot may do the step once the person permits it. Nothing permits what reads as irreversible. */
export const asksTeachPermission = (step: Pick<TeachStep, keyof SendClues | 'destructive'>): boolean =>
  !isUnlisted(step) &&
  (isTeachSendStep(step) || (step.kind === 'click' && isTeachGenericConfirmTerm(step.destructive)));

/** Whether a step enters a text that the skill may keep. A secret never is one. */
export const canFixStep = ({ kind, value, target }: Pick<TeachStep, 'kind' | 'value' | 'target'>): boolean =>
  (kind === 'type' || kind === 'select') && value !== null && value.kind !== 'redacted' && !target?.credential;

/** Whether a step only leads to where the task begins. */
export const isOnTheWay = ({ kind, frame }: Pick<TeachStep, 'kind' | 'frame'>): boolean =>
  kind === 'navigate' || kind === 'scroll' || frame?.isGone === true;
