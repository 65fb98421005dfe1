/**
 * All texts as trees, for code that builds keys from values which may have no text, such as the codes of errors. Nothing
 * that loads before the first screen may import this.
 */
import { bots } from './en/bots.ts';
import { contextEngine } from './en/contextEngine.ts';
import { evolution } from './en/evolution.ts';
import { halvek } from './en/halvek.ts';
import { marketplace } from './en/marketplace.ts';
import { skills } from './en/skills.ts';
import { en } from './en/index.ts';
import type { Locale } from './locale.ts';
import { bots as botsPt } from './pt/bots.ts';
import { contextEngine as contextEnginePt } from './pt/contextEngine.ts';
import { evolution as evolutionPt } from './pt/evolution.ts';
import { halvek as halvekPt } from './pt/halvek.ts';
import { marketplace as marketplacePt } from './pt/marketplace.ts';
import { skills as skillsPt } from './pt/skills.ts';
import { pt } from './pt/index.ts';

export const BUNDLES: Readonly<Record<Locale, object>> = {
  en: { ...en, bots, contextEngine, evolution, halvek, marketplace, skills },
  'pt-BR': {
    ...pt,
    bots: botsPt,
    contextEngine: contextEnginePt,
    evolution: evolutionPt,
    halvek: halvekPt,
    marketplace: marketplacePt,
    skills: skillsPt,
  },
};

/** The text at the end of a path, if there is one. */
export const leaf = (locale: Locale, path: readonly string[]): string | undefined => {
  let node: unknown = Object.hasOwn(BUNDLES, locale) ? BUNDLES[locale] : undefined;
  for (const name of path) {
    if (typeof node !== 'object' || node === null || !Object.hasOwn(node, name)) return undefined;
    node = (node as Record<string, unknown>)[name];
  }
  return typeof node === 'string' ? node : undefined;
};
