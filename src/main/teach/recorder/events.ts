/** What the script in a recorded page tells. Never a typed value, and never the name of a key that types. */
import { TeachEdit, TeachStep, TeachTarget } from '@halvek/shared/domain/teach/step';
import { WebActionKey, WebElementRole, WebInputType } from '@halvek/shared/domain/web/page';
import { z } from 'zod';

export const TEACH_MAX_MESSAGE_CHARS = 8000;
const TEACH_SCOPE_MAX_SEGMENTS = 64;
const TEACH_SCOPE_SEGMENT_MAX = 400;
const ECHO_DIGESTS_PER_VALUE = 64;
const ECHO_DIGEST_RE = /^[0-9a-z]{2,24}$/;

const pageText = z.string().max(2000).default('');
const count = z.int().min(0).max(10_000);
const flag = z.boolean().default(false);

const target = z.object({
  role: WebElementRole,
  name: pageText,
  inputType: WebInputType.nullable().default(null),
  label: pageText,
  nearby: pageText,
  ordinal: count.default(0),
  exactOrdinal: count.nullable().default(null),
  exactTwins: count.nullable().default(null),
  around: TeachTarget.shape.around,
  bears: TeachTarget.shape.bears,
  typedBeside: TeachTarget.shape.typedBeside,
  month: pageText,
  credential: flag,
  maxLength: z.int().min(0).max(1_000_000).nullable().default(null),
  inDialog: flag,
  checked: z.boolean().nullable().default(null),
});
export type RawTeachTarget = z.infer<typeof target>;

/** What a press sets off besides the element's own words. It is searched for destructive terms. */
const context = z
  .object({
    submit: pageText, // the form's default button, where Enter would press it
    dialog: pageText,
    /** The question that it answers. */
    scope: z.array(z.string().max(TEACH_SCOPE_SEGMENT_MAX)).max(TEACH_SCOPE_MAX_SEGMENTS).default([]),
  })
  .nullable()
  .default(null);
export type RawTeachContext = z.infer<typeof context>;

/** What the kind of element says that a click or Enter does. A "link" is plain navigation if a page load follows. */
const act = z.enum(['send', 'link', 'none']).default('send');
export type TeachAct = z.infer<typeof act>;

const echo = z.array(z.string().regex(ECHO_DIGEST_RE)).max(ECHO_DIGESTS_PER_VALUE).default([]);
const anyTarget = target.nullable().default(null);

export const RawPageEvent = z.discriminatedUnion('t', [
  z.object({ t: z.literal('click'), target, context, act, bare: flag }), // bare: on what nothing marks as a control
  z.object({ t: z.literal('submit'), target: anyTarget, context }),
  z.object({
    t: z.literal('type'),
    target,
    chars: count.default(0),
    secretShape: flag, // shaped like a key, a token or a code
    redacted: flag, // the box belongs to a sign-in
    withheld: flag, // a lone short cell
    named: flag, // by other words than the cells of a code
    captioned: flag, // one of many fields, with words of its own beside it
    edit: TeachEdit.default('filled'),
    joint: TeachStep.shape.joint,
    takenAt: TeachStep.shape.takenAt,
    form: TeachStep.shape.form,
    again: flag, // this text was reported before, and has been worked on since
    corrects: flag, // the page, or the browser, has called the text wrong that gives way
    refines: flag, // it has only got longer or shorter at its end
    place: count.default(0), // the same number where the person has typed before
    inTable: flag, // one of many cells
    frame: z.int().default(-1), // the place of the frame that is this box
    echo,
  }),
  z.object({ t: z.literal('picked') }), // the last click took a suggestion for what was typed before it
  z.object({
    t: z.literal('select'),
    target: anyTarget,
    byHand: flag, // dragged, or by a shortcut: there is no value that a bot could choose
    echo,
  }),
  z.object({ t: z.literal('key'), key: WebActionKey, target: anyTarget, context, act }),
  z.object({ t: z.literal('scroll'), dy: z.number() }),
  z.object({ t: z.literal('frame'), how: z.enum(['text', 'press']), place: z.int(), use: z.int() }), // in a frame, where no bot has hands
  z.object({ t: z.literal('frameName'), use: z.int(), name: pageText }), // told later, if at all: the page may have gone on
  z.object({ t: z.literal('frameGone'), use: z.int() }), // soon after that press
]);
export type RawPageEvent = z.infer<typeof RawPageEvent>;

export interface StampedPageEvent {
  /** When it arrived, and where the window was then. */
  at: number;
  url: string;
  event: RawPageEvent;
}

const PersonInputKind = z.enum(['key', 'scrollkey', 'pointer', 'scrollbar', 'drag', 'wheel', 'touch']);
export type PersonInputKind = z.infer<typeof PersonInputKind>;

const RecorderMessage = z.union([RawPageEvent, z.object({ t: z.literal('input'), kind: PersonInputKind })]);
export type RecorderMessage = z.input<typeof RecorderMessage>;

export const parseRecorderMessage = (message: string) => {
  try {
    return message.length > TEACH_MAX_MESSAGE_CHARS ? null : RecorderMessage.parse(JSON.parse(message));
  } catch {
    return null;
  }
};
