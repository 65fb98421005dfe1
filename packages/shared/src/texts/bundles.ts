/** The texts as trees, for code that builds keys from values which may have no text, such as the codes of errors. */
import { en } from './en/index.ts';
import type { Locale } from './locale.ts';
import { pt } from './pt/index.ts';

export const BUNDLES: Readonly<Record<Locale, object>> = { en, 'pt-BR': pt };

/** The text at the end of a path, if there is one. */
export const leaf = (locale: Locale, path: readonly string[]): string | undefined => {
  let node: unknown = Object.hasOwn(BUNDLES, locale) ? BUNDLES[locale] : undefined;
  for (const name of path) {
    if (typeof node !== 'object' || node === null || !Object.hasOwn(node, name)) return undefined;
    node = (node as Record<string, unknown>)[name];
  }
  return typeof node === 'string' ? node : undefined;
};

/** Fills `{{name}}`; what has no value stays as it is written. */
export const interpolate = (template: string, values: Readonly<Record<string, unknown>>): string =>
  // A function, since "$&" in a value would be read as a pattern in a replacing text.
  template.replace(/\{\{(\w+)\}\}/g, (all, name: string) => (Object.hasOwn(values, name) ? String(values[name]) : all));
