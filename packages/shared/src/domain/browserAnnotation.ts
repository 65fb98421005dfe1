/** Comments that a person pins to a web page in a browser pane, and sends to a mission. */
import { z } from 'zod';
import { count, epochMs, text } from '../schema.ts';
import { PageDownload } from './pageDownload.ts';

export const MAX_ANNOTATIONS_PER_PANE = 100;
export const MAX_BROWSER_ANNOTATION_COMMENT = 2000;
export const MAX_BROWSER_ANNOTATE_NOTE = 4000;

const Point = z.object({ x: z.number(), y: z.number() });

export const BrowserRect = z.object({
  x: z.number(),
  y: z.number(),
  width: z.number().min(0),
  height: z.number().min(0),
});
export type BrowserRect = z.infer<typeof BrowserRect>;

export const BrowserAnnotationKind = z.enum(['element', 'region']);
export type BrowserAnnotationKind = z.infer<typeof BrowserAnnotationKind>;

/** The picked element, its secrets masked. */
export const BrowserAnnotationElement = z.object({
  selector: text(1000),
  tag: text(32),
  text: text(200),
  html: text(2000),
  styles: z.record(z.string(), text(200)),
});
export type BrowserAnnotationElement = z.infer<typeof BrowserAnnotationElement>;

/** One pin. Coordinates are those of the viewport when it was saved. */
export const BrowserAnnotation = z.object({
  id: z.string(),
  paneId: z.string(),
  index: z.int().min(1), // the pin's number; without gaps in a pane
  kind: BrowserAnnotationKind,
  comment: text(MAX_BROWSER_ANNOTATION_COMMENT),
  pageUrl: text(2048),
  pageTitle: text(300),
  point: Point,
  rect: BrowserRect,
  scroll: Point,
  viewport: z.object({ width: z.number(), height: z.number(), dpr: z.number() }),
  element: BrowserAnnotationElement.nullable(), // null for a region
  screenshotPath: z.string().nullable(),
  createdAt: epochMs(),
});
export type BrowserAnnotation = z.infer<typeof BrowserAnnotation>;

/**
 * What a page asks by `alert`, `confirm` or `prompt`; whether it may be left with text that is not saved; or whether the
 * form that led to it may be sent again.
 */
export const PageQuestion = z.object({
  id: z.int(),
  kind: z.enum(['alert', 'confirm', 'prompt', 'leave', 'resend']),
  url: z.string(), // of the page, or of a frame in it
  text: z.string(),
  suggestion: z.string(), // of a prompt
});
export type PageQuestion = z.infer<typeof PageQuestion>;

/** What the UI shows of a browser pane. */
export const BrowserAnnotateState = z.object({
  paneId: z.string(),
  enabled: z.boolean(), // comment mode is on
  url: z.string(),
  title: z.string(),
  canGoBack: z.boolean(),
  canGoForward: z.boolean(),
  question: PageQuestion.nullable(), // the page stands still until the person answers it
  downloads: z.array(PageDownload), // the oldest first
  annotations: z.array(BrowserAnnotation), // in the order of their numbers
});
export type BrowserAnnotateState = z.infer<typeof BrowserAnnotateState>;

export const BrowserAnnotateTarget = z.discriminatedUnion('kind', [
  z.object({ kind: z.literal('mission'), missionId: z.string().min(1) }),
  z.object({ kind: z.literal('newMission') }),
]);
export type BrowserAnnotateTarget = z.infer<typeof BrowserAnnotateTarget>;

export const BrowserAnnotateSendResult = z.object({
  delivered: z.enum(['mission', 'newMission']),
  missionId: z.string(),
  count: count(),
});
export type BrowserAnnotateSendResult = z.infer<typeof BrowserAnnotateSendResult>;
