/** The controls of a window, as every platform's script prints them, in one form. */
import { cutText } from '@halvek/shared/values';
import type { DesktopControls, DesktopElement } from './contract.ts';

export const MAX_DESKTOP_ELEMENTS = 200;

const ROLE_WORDS = Object.entries({
  button: /^((push|toggle|split|menu) ?button|button|ax(popup|menu)?button)$/,
  menuitem: /^(((check|radio) ?)?menu ?item|axmenuitem|(ax)?menubaritem)$/,
  tab: /^(page ?tab|tab ?item|(ax)?tab)$/,
  link: /^(hyper|ax)?link$/,
  listitem: /^((list|data) ?item|table ?cell|axrow|axcell)$/,
  treeitem: /^(tree ?item|axoutlinerow|axdisclosuretriangle)$/,
  checkbox: /^(check ?box|axcheckbox)$/,
  radio: /^(radio ?button|axradiobutton)$/,
  textfield: /^(text|entry|edit|password ?text|terminal|document|spin ?button|ax(secure|combo)?textfield|axtextarea)$/,
  combobox: /^(combo ?box|axcombobox)$/,
  menu: /^(menu( ?bar)?|axmenu(bar)?)$/,
  text: /^(label|static|(ax)?statictext|(ax)?heading)$/,
});

export const normalizeRole = (raw: string): string => {
  const word = raw
    .trim()
    .toLowerCase()
    .replace(/^controltype\./, '')
    .replace(/[\s_-]+/g, ' ');
  return ROLE_WORDS.find(([, words]) => words.test(word))?.[0] ?? 'other';
};

const whole = (value: unknown) => (Number.isFinite(value) ? Math.round(value as number) : 0);
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

const elementOf = (item: Record<string, unknown>): DesktopElement => ({
  role: normalizeRole(textOf(item.role)),
  name: cutText(textOf(item.name).replace(/\s+/g, ' ').trim(), 200),
  x: whole(item.x),
  y: whole(item.y),
  w: whole(item.w),
  h: whole(item.h),
  enabled: item.enabled !== false,
  credential: item.password === true || /password|secure/i.test(textOf(item.role)),
});

export const parseRawElements = (json: string): DesktopControls => {
  try {
    return controlsFrom(JSON.parse(json));
  } catch {
    return { elements: [], isCut: false };
  }
};

/** From a list of them, or from one with the mark that it is not complete. */
export const controlsFrom = (raw: any): DesktopControls => {
  const items: unknown[] = [raw?.elements ?? raw].flat();
  const elements = items
    .map((item) => elementOf(Object(item)))
    .filter(({ x, y, w, h }) => w > 0 && h > 0 && x + w > 0 && y + h > 0)
    .slice(0, MAX_DESKTOP_ELEMENTS);
  return { elements, isCut: raw?.isCut === true || items.length >= MAX_DESKTOP_ELEMENTS };
};
