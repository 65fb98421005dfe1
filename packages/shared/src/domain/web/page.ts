import { z } from 'zod';
import { count, epochMs, text } from '../../schema.ts';
import { MAX_WEB_URL } from './account.ts';

export const MAX_WEB_PROBE_TEXT = 8000;
export const MAX_WEB_PROBE_TITLE = 300;

/** Always true; it travels with the page's texts into every tool reply. */
const untrusted = () => z.literal(true).default(true);

/** What a check of a session saw. It draws no conclusion: the bot or the user who reads it does. */
export const WebSessionProbe = z.object({
  accountId: z.string(),
  finalUrl: text(MAX_WEB_URL),
  title: text(MAX_WEB_PROBE_TITLE),
  text: text(MAX_WEB_PROBE_TEXT),
  truncated: z.boolean().default(false),
  /** It had shown nothing, or not all of it, when the wait was over. */
  stillLoads: z.boolean().default(false),
  checkedAt: epochMs(),
  untrusted: untrusted(),
});
export type WebSessionProbe = z.infer<typeof WebSessionProbe>;

export const WebElementRole = z.enum(['link', 'button', 'textbox', 'checkbox', 'radio', 'select', 'other']);
export type WebElementRole = z.infer<typeof WebElementRole>;

export const WebInputType = z.enum([
  'text',
  'password',
  'email',
  'tel',
  'url',
  'search',
  'number',
  'checkbox',
  'radio',
  'submit',
  'button',
  'file',
  'date',
  'other',
]);
export type WebInputType = z.infer<typeof WebInputType>;

export const MAX_WEB_ELEMENT_NAME = 120;

/** A control of a scanned page. It never holds what stands in the field. */
export const WebElement = z.object({
  index: count(), // its number in the list that holds it; bots name elements by nothing else
  role: WebElementRole,
  name: text(MAX_WEB_ELEMENT_NAME).default(''), // written by the page
  inputType: WebInputType.nullable().default(null),
  credential: z.boolean().default(false), // a box for a secret: nothing is ever typed into it
  disabled: z.boolean().default(false),
  inViewport: z.boolean().default(true),
  inDialog: z.boolean().default(false),
  checked: z.boolean().nullable().default(null), // null: no toggle, or its state is unknown
});
export type WebElement = z.infer<typeof WebElement>;

/** The visible controls that one scan of a page keeps. */
export const MAX_WEB_SCAN_ELEMENTS = 600;

/** Which slice of a page's controls an element list shows. Positions count from 0 over all scanned controls. */
export const WebPageWindow = z.object({
  mode: z.enum([
    'all',
    'focus', // around the focused control
    'screen', // where most controls are in view
    'from', // from a position that the bot asked for
    'query', // those that match the bot's filter
  ]),
  total: count(),
  shown: count(),
  first: count().nullable(),
  last: count().nullable(),
  next: count().nullable(), // where a follow-up starts; null at the end
  query: z.string().nullable(),
  matched: count().nullable(),
  capped: z.boolean(), // the scan stopped with controls left over
});
export type WebPageWindow = z.infer<typeof WebPageWindow>;

export const MAX_WEB_ELEMENTS = 60;

/** The controls of one page, as a bot reads them and acts on them. */
export const WebPageElements = z.object({
  accountId: z.string(),
  paneId: z.string(),
  finalUrl: text(MAX_WEB_URL),
  title: text(MAX_WEB_PROBE_TITLE),
  elements: z.array(WebElement).max(MAX_WEB_ELEMENTS),
  truncated: z.boolean().default(false),
  window: WebPageWindow.optional(),
  stateToken: z.string().min(1), // an action on a page that has changed since is refused
  actionsAllowed: z.boolean(),
  readAt: epochMs(),
  untrusted: untrusted(),
});
export type WebPageElements = z.infer<typeof WebPageElements>;

export const MAX_WEB_TYPE_TEXT = 2000;
/** Pixels of one scroll action, either way. */
export const MAX_WEB_SCROLL = 4000;

export const WebActionKind = z.enum(['click', 'type', 'submit', 'press', 'scroll']);
export type WebActionKind = z.infer<typeof WebActionKind>;

export const WEB_ACTIONS_NEEDING_ELEMENT: readonly WebActionKind[] = ['click', 'type', 'submit'];
export const webActionNeedsElement = (action: WebActionKind): boolean => WEB_ACTIONS_NEEDING_ELEMENT.includes(action);

/** The only keys that a bot may press. */
export const WebActionKey = z.enum(['Enter', 'Tab', 'Escape', 'Backspace']);
export type WebActionKey = z.infer<typeof WebActionKey>;
