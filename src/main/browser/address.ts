/** What people and agents may mean by an address, and which ones a page may open by itself. */

const SEARCH = 'https://duckduckgo.com/?q=';
/** What runs on this machine is none of a search engine's business. */
const THIS_MACHINE = /^(localhost|127(\.\d{1,3}){3}|0\.0\.0\.0|\[::1\])(:\d+)?([/?#]|$)/i;

/** The address to load: a host gets its scheme, an absolute path becomes a file, and anything else is searched for. */
export const normalizeTarget = (target: string): string => {
  if (/^(https?|file|about):/i.test(target)) return target;
  if (THIS_MACHINE.test(target)) return `http://${target}`;
  if (/^[\w.-]+\.[a-z]{2,}(\/|$)/i.test(target)) return `https://${target}`;
  if (target.startsWith('/')) return `file://${target}`;
  return SEARCH + encodeURIComponent(target);
};

const PAGE_INITIATED_NAV_SCHEMES = ['https:', 'http:', 'about:'];
export const mayPageOpen = (url: string): boolean =>
  PAGE_INITIATED_NAV_SCHEMES.includes(URL.parse(url)?.protocol ?? '');

/** The history of actions leaves this machine: queries and fragments may hold anything. */
export const redactUrlForHistory = (url: string): string => {
  const parsed = URL.parse(url);
  if (!parsed) return url.replace(/[?#].*/s, '');
  return Object.assign(parsed, { search: '', hash: '' }).href;
};

/** Comments belong to a page, whatever part of it is in view. */
export const pageKey = (url: string): string => url.replace(/#.*/s, '');
