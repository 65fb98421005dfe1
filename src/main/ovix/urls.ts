/** Takes out of text what addresses and paths tell of a person: logins, queries, and what lies in the home folder. */

/** The "//" of an address, also as it stands in JSON text. */
const SLASHES = String.raw`(?:\\*/|\\u002f){2}`;
/** A markdown image ends inside the link around it. */
const TAIL = String.raw`(?:(?!\)\][([])[^\s"<>])*`;
const HOST = String.raw`[a-z\d-]+(?:\.[a-z\d-]+)+`;
const URLS = new RegExp(
  [
    String.raw`[a-z][a-z\d+.-]{0,31}:${SLASHES}${TAIL}`,
    `mailto:${TAIL}`,
    String.raw`(?<![\w:/.\\-])//(?:[^\s/?#\\"<>@]*@)?${HOST}${TAIL}`,
  ].join('|'),
  'gi',
);
const AUTHORITY_START = new RegExp(String.raw`^(?:([a-z][a-z\d+.-]*):)?${SLASHES}`, 'i');

const HOME_PATHS = /(?:\/(?:home|Users)\/|[A-Za-z]:\\Users\\)[^\s"'<>]+/g;

const NAME = String.raw`[\w.~%\[\]\-]+`;
const VALUE = String.raw`[\p{L}\p{N}_%~+/\-]`;
/** The query of an address without a scheme: a name with a value, or further names after an empty one. */
const BARE_QUERIES = new RegExp(
  String.raw`(?<=[^\s?#])[?#]${NAME}=(?:${VALUE}|[^\s"<>]{0,200}?[&;]${NAME}=${VALUE})[^\s"<>]*`,
  'gu',
);

/** Queries and home folders go unless that is switched off. A login always goes. */
export interface StripOptions {
  stripUrlQuery?: boolean;
  stripHomePaths?: boolean;
}

export const scrubUrlsAndPaths = (text: string, options: StripOptions = {}): string => {
  let scrubbed = '';
  let end = 0;
  for (const { 0: url, index } of text.matchAll(URLS)) {
    scrubbed += scrubPlainText(text.slice(end, index), options) + scrubUrl(url, options);
    end = index + url.length;
  }
  return scrubbed + scrubPlainText(text.slice(end), options);
};

const withoutHomePaths = (text: string) => text.replace(HOME_PATHS, '[path]');
const scrubPlainText = (text: string, { stripUrlQuery = true, stripHomePaths = true }: StripOptions) => {
  const rest = stripHomePaths ? withoutHomePaths(text) : text;
  return stripUrlQuery ? rest.replace(BARE_QUERIES, closingPunctuation) : rest;
};

/** What at the end of a removed text belongs to the sentence around it. */
const closingPunctuation = (text: string) => {
  let start = text.length;
  while (start > 0 && ")]}'`.,;:!\\".includes(text[start - 1]!)) start--;
  return text.slice(start);
};

const scrubUrl = (given: string, { stripUrlQuery = true, stripHomePaths = true }: StripOptions) => {
  const url = stripUrlUserinfo(given);
  const queryAt = url.search(/[?#]/);
  const head = queryAt < 0 ? url : url.slice(0, queryAt);
  const pathAt = stripHomePaths ? localPathAt(head) : -1;
  const scrubbed = pathAt < 0 ? head : head.slice(0, pathAt) + withoutHomePaths(head.slice(pathAt));
  const query = url.slice(head.length);
  if (stripUrlQuery) return scrubbed + closingPunctuation(query);
  return scrubbed + (stripHomePaths ? withoutHomePaths(query) : query);
};

interface Authority {
  scheme: string | undefined;
  start: number;
  end: number;
}

const authorityOf = (url: string): Authority | null => {
  const found = AUTHORITY_START.exec(url);
  if (!found) return null;
  const start = found[0].length;
  const length = url.slice(start).search(/[/?#\\]/);
  return { scheme: found[1]?.toLowerCase(), start, end: length < 0 ? url.length : start + length };
};

const ofBrowsers = (scheme: string | undefined) => /^(?:https?|wss?)$/.test(scheme ?? 'https');

/** Removes the login. That of a database can hold a slash, so there the last "@" of all ends it. */
export const stripUrlUserinfo = (url: string): string => {
  const authority = authorityOf(url);
  if (!authority) return url;
  const { scheme, start, end } = authority;
  const at = url.slice(0, ofBrowsers(scheme) ? end : url.length).lastIndexOf('@');
  return at < start ? url : url.slice(0, start) + url.slice(at + 1);
};

/** Where the part of an address begins that names files of this machine; -1 when it is all of another one. */
const localPathAt = (head: string): number => {
  if (/^file:/i.test(head)) return 0;
  const authority = authorityOf(head);
  if (authority && authority.start === authority.end) return authority.start;
  if (authority && !ofBrowsers(authority.scheme)) return authority.end; // of an editor, for instance
  const glued = gluedPathAt(head);
  if (glued >= 0 || !authority || !isLoopback(head.slice(authority.start, authority.end))) return glued;
  return head.search(/\/(?:home|Users)\/[^\s/]+\/\S/);
};

const isLoopback = (authority: string) =>
  /^(?:(?:.*\.)?localhost|127(?:\.\d{1,3}){1,3}|0\.0\.0\.0|\[::1?\]|\[::ffff:127(?:\.\d{1,3}){3}\])(?::\d*)?$/i.test(
    authority,
  );

const OPENER: Record<string, string> = { ')': '(', ']': '[', '}': '{' };

/** A home path that was written right after an address, as in "https://a.b,/home/me", is no part of its route. */
const gluedPathAt = (head: string): number => {
  const open: Record<string, number> = { '(': 0, '[': 0, '{': 0 };
  let read = 0;
  for (const { 0: start, index } of head.matchAll(/\/(?:home|Users)\/|[A-Za-z]:\\Users\\/g)) {
    if (!start.startsWith('/')) return index;
    let closesNothing = false;
    for (; read < index; read++) {
      const character = head[read]!;
      const opener = OPENER[character];
      closesNothing = opener !== undefined && open[opener] === 0;
      if (character in open) open[character]!++;
      else if (opener && open[opener]) open[opener]--;
    }
    const before = head.slice(Math.max(0, index - 2), index);
    const isBracket = before.slice(-1) in OPENER;
    if (isBracket ? closesNothing : !/[\p{L}\p{N}\p{M}_\-.~%+@$/]$/u.test(before)) return index;
  }
  return -1;
};
