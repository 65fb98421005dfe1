/** The way from the overlay in a page to us: one line of the console for each comment. */
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import { pageFunction } from '../pageScripts.ts';
import type { OverlayConfig } from '../page/contract.ts';
import { ANNOTATION_STYLE_KEYS, CREDENTIAL_FIELD } from './redact.ts';

const ANNOTATE_API_KEY = 'evu.browserAnnotations.overlay';
const MAX_PAGE_MESSAGE = 200_000;

const coordinate = z.number().min(-10_000_000).max(10_000_000);
const size = z.number().min(0).max(10_000_000);
const Point = z.object({ x: coordinate, y: coordinate });

/** These bounds only keep nonsense out; what is stored is cut shorter. */
const PageElement = z.object({
  selector: text(4000),
  tag: text(64),
  text: text(20_000),
  html: text(60_000),
  styles: z.record(text(64), text(2000)),
});
export type PageElement = z.infer<typeof PageElement>;

const PageAnnotationPayload = z
  .object({
    t: z.literal('annotation'),
    kind: z.enum(['element', 'region']),
    comment: text(20_000),
    pageUrl: text(8192),
    pageTitle: text(2000),
    point: Point,
    rect: Point.extend({ width: size, height: size }),
    scroll: Point,
    viewport: z.object({ width: size, height: size, dpr: z.number().min(0.1).max(16) }),
    element: PageElement.nullable(),
  })
  .refine(({ kind, element }) => (kind === 'element') === (element !== null));
export type PageAnnotationPayload = z.infer<typeof PageAnnotationPayload>;

/** Pages cannot know the nonce, and so cannot write comments themselves. */
export const annotationPrefix = (nonce: string): string => `__EVU_ANNOT__:${nonce}:`;

/** Null when it is not what the overlay sends. */
export const parsePageMessage = (message: string, prefix: string): PageAnnotationPayload | null => {
  if (message.length > MAX_PAGE_MESSAGE) return null;
  try {
    return PageAnnotationPayload.parse(JSON.parse(message.slice(prefix.length)));
  } catch {
    return null;
  }
};

export const buildOverlayScript = (nonce: string): string => {
  const { source, flags } = CREDENTIAL_FIELD;
  const config: OverlayConfig = {
    prefix: annotationPrefix(nonce),
    styleKeys: ANNOTATION_STYLE_KEYS,
    apiKey: ANNOTATE_API_KEY,
    credentialField: { source, flags },
  };
  const parts = ['drawing', 'description', 'picking', 'pins'].map(
    (name) => `${name}: ${pageFunction(`overlay/${name}`, name)}`,
  );
  return `${pageFunction('overlay/overlay', 'overlay')}(${JSON.stringify(config)}, { ${parts.join()} })`;
};

/** Calls the overlay of the page; null when it has none. */
export const overlayApiExpression = (call: string): string =>
  `globalThis[Symbol.for(${JSON.stringify(ANNOTATE_API_KEY)})]?.${call} ?? null`;
