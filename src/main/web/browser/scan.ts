import { MAX_WEB_URL } from '@halvek/shared/domain/web/account';
import { isWebCredentialField } from '@halvek/shared/domain/web/credentialText';
import { MAX_WEB_ELEMENT_NAME, MAX_WEB_PROBE_TITLE, WebElement } from '@halvek/shared/domain/web/page';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import type { View } from '../../../runtime/view.ts';
import type { BrowserPane } from '../../browser/pane.ts';
import { scanScript } from './scripts.ts';
import { type Limits, runPatiently, type RunScript, settleAndSample, stillLoads } from './settle.ts';

const isHttps = (url: string | null): url is string =>
  url !== null && url.length <= MAX_WEB_URL && /^https:\/\//i.test(url);

const Media = z.object({
  index: z.int().min(0),
  imageUrl: z.string(),
  linkUrl: z
    .string()
    .nullable()
    .transform((url) => (isHttps(url) ? url : null)),
  blurb: z.string(),
});

/** What a document tells of itself is checked again here. */
const Scan = z.object({
  /** Whole, however long: the origin is tested and the token made with it. */
  url: z.string(),
  /** Whose page it is: a window that a page has drawn itself has no address. */
  origin: z.string(),
  /** When it was loaded: another document can look just the same. */
  document: z.number(),
  title: z.string().transform((title) => cutText(title, MAX_WEB_PROBE_TITLE)),
  /** Numbered by their positions in the page. */
  elements: z.array(WebElement.transform((element) => ({ ...element, credential: isWebCredentialField(element) }))),
  /** Digests of the names that were too long, without their prices. */
  cutNames: z.array(z.object({ index: z.int(), text: z.string() })),
  /** What stands above days of a calendar. */
  months: z.array(z.object({ index: z.int(), month: z.string() })),
  /** Pages within the page, each with the position of the control that follows it. */
  frames: z.array(
    z.object({
      next: z.int(),
      name: z.string(),
      /** Of this site; empty where the browser does not let us in. */
      url: z.string().transform((url) => (/^https?:/.test(url) ? url : '')),
      /** The person types there. No bot can. */
      isEditor: z.boolean(),
    }),
  ),
  /** The words beside controls that nothing names, or that have a name in common. */
  captions: z.array(z.object({ index: z.int(), text: z.string().max(MAX_WEB_ELEMENT_NAME) })),
  /** What the page calls the pictures on controls without a name. */
  icons: z.array(z.object({ index: z.int(), text: z.string().max(MAX_WEB_ELEMENT_NAME) })),
  /** The positions of those that send or reset a form. */
  submitters: z.array(z.int()),
  /** By position: controls with the same number belong to one form. */
  forms: z.array(z.int()),
  /** What the text boxes hold. Only the bot that has typed it may see it. */
  fields: z.array(
    z.object({
      index: z.int(),
      isEmpty: z.boolean(),
      /** Or it holds what the page writes into a new line, such as "1". */
      isFresh: z.boolean(),
      by: z.string().nullable(),
      text: z.string(),
    }),
  ),
  /** Quantities and amounts that the page has put into fields, and nobody has typed. */
  numbers: z.array(z.object({ index: z.int(), text: z.string() })),
  /** What stands in fields that nobody can type into. */
  fixed: z.array(z.object({ index: z.int(), text: z.string() })),
  /** What can be chosen in lists, and what is. */
  lists: z.array(
    z.object({ index: z.int(), options: z.array(z.string()), chosen: z.array(z.string()), isMultiple: z.boolean() }),
  ),
  /** The fields for which the browser sends no form. It tells the person why in a bubble. */
  refused: z.array(z.object({ index: z.int(), isMissing: z.boolean() })),
  /** The fields whose lists the page shows now, of those that it draws itself. Some are always open, as to search the site. */
  openLists: z.array(z.int()),
  /** The keyboard is in such a list, or in its field: Escape closes it. */
  isInList: z.boolean(),
  /** What can be chosen in such lists. */
  options: z.array(z.int()),
  /** Where links lead that stay on the site. */
  links: z.array(z.object({ index: z.int(), url: z.string() })),
  /** For taught skills: what tells controls of one name apart. */
  places: z.array(
    z.object({
      same: z.int(),
      around: z.string(),
      detail: z.string().optional(),
      furtherDown: z.string().optional(),
      beside: z.string().optional(),
      typedBeside: z.boolean().optional(),
      records: z.array(z.int()),
    }),
  ),
  /** What is said in the rows, cards and dialogs around them. */
  said: z.array(z.array(z.object({ place: z.string(), text: z.string() }))),
  /** For them, too: of all pages within the page, however small. */
  frameNames: z.array(z.string()),
  truncated: z.boolean(),
  focusedIndex: z.int().transform((index) => (index < 0 ? null : index)),
  media: z.array(Media).transform((media) => media.filter(({ imageUrl }) => isHttps(imageUrl))),
  /** Whether `media` are numbered as `elements`, or are the results of the page, with numbers of their own. */
  mediaByNode: z.boolean(),
  gallery: z.array(z.string()).transform((urls) => urls.filter(isHttps)),
  pictureDiag: z.record(z.string(), z.number()),
});
export type WebPageScan = z.infer<typeof Scan> & {
  paneId: string;
  /** How often the person has clicked or pressed Enter in this window, or led it elsewhere, when the look began. */
  personSteps: number;
  /** The same when it ended. */
  personStepsAfter: number;
  /** It may show more than it did. */
  stillLoads: boolean;
  /** The site has not answered yet what the page has sent for the last act. */
  awaitsAnswer: boolean;
  /** What a person sees there, without what they have typed. */
  text: string;
  /** What it said in dialogs of its own after an act. The person would have seen them. */
  alerts?: string[];
};

/** One operation on the page in an account's window. */
export interface Visit {
  pane: BrowserPane;
  run: RunScript;
  limits: Limits;
  /** Fires at the deadline. It is looked at last before anything is sent to the page. */
  signal: AbortSignal;
  /** For acts: asked together with it, see `ActsBy`. */
  mayAct?: () => unknown;
}

/** Whose controls were listed last, by pane. */
const listed = new WeakMap<BrowserPane, View>();
/** A window can close itself at any time, and the page behind it has a list of its own, from before. */
export const showsListed = (pane: BrowserPane): boolean => pane.page() === listed.get(pane);

/** The one place where a list of elements is made. */
export const scanPage = async (
  { pane, run, limits, signal }: Visit,
  { gallery = 0, places = false, afterAct = false } = {},
): Promise<WebPageScan> => {
  const { personSteps } = pane; // first: what they open while the page settles is not what was asked for
  let awaitsAnswer = false;
  const look = () => (awaitsAnswer = pane.page().awaitsAnswer);
  const sample = await settleAndSample(run, limits, signal, afterAct ? look : undefined);
  if (!afterAct) look(); // after a step, what the page asks for once it is still is no part of that
  listed.set(pane, pane.page());
  const scan = Scan.parse(await runPatiently(run, scanScript(gallery, places), signal));
  const { text } = sample;
  const [paneId, personStepsAfter] = [pane.id, pane.personSteps];
  const more = { stillLoads: stillLoads(sample), awaitsAnswer, text };
  return { ...scan, paneId, personSteps, personStepsAfter, ...more };
};
