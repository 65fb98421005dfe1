/** What goes in and out of the functions of this folder, which run in web pages. */

/** What the main process calls with plain values. */
export interface PageCalls {
  showCursor(x: number, y: number, press: boolean): void;
}

export interface Rect {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface OverlayConfig {
  /** Begins every message of the overlay. The page must not learn it. */
  prefix: string;
  styleKeys: readonly string[];
  /** The key of the symbol under which the overlay's functions are found. */
  apiKey: string;
  /** A pattern of the names that fields for secrets have. */
  credentialField: { source: string; flags: string };
}

export interface OverlayPin {
  index: number;
  /** The element's selector; null for a region. */
  selector: string | null;
  /** Where it was, in the document. */
  docRect: Rect;
}

/** Whether the box that has the focus takes one line or many. Of some, as frames, nobody can tell. */
export type BoxInFocus = 'line' | 'lines' | 'unknown';

/** What the browser itself knows of a clickable element, whatever the page has written into it. */
export interface ActivationFacts {
  tag: string;
  type: string;
  role: string;
  /** The absolute address of a link, or empty. */
  href: string;
  download: boolean;
  target: string;
  inForm: boolean;
  formMethod: string;
  submitter: boolean;
  formaction: boolean;
  /** The element or something around it has a script for clicks. */
  inlineHandler: boolean;
  disabled: boolean;
}

export interface Clickable {
  label: string;
  x: number;
  y: number;
  facts: ActivationFacts;
  /** Changes with whatever a click depends on. */
  fp: string;
}

export interface PageProbe {
  title: string;
  url: string;
  text: string;
  clickables: Clickable[];
}

/** A clickable of an earlier probe. */
export interface ActivationTarget {
  index: number;
  x: number;
  y: number;
  fp: string;
  href: string | null;
}

export type TargetVerdict =
  | { ok: true; label: string; facts: ActivationFacts; fp: string; pageUrl: string }
  | { ok: false; reason: 'gone' | 'changed' | 'moved' | 'no_hit_test' | 'no_hit' | 'covered' };
