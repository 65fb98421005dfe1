/**
 * Which links may be followed for an agent that has not chosen them itself. First net: only a plain link, as a click
 * would run whatever the page has attached. Second net: nothing in its label or address tells of an irreversible act.
 */
import { decodeOrRaw } from '../common/decodeOrRaw.ts';
import { labelRefusal } from './folding.ts';
import { paymentActOnIdentified } from './payment.ts';
import { matchesDestructiveLabel, matchesInUrl } from './terms.ts';

/** What the browser knows of an element, whatever the page has written into it. */
export interface LinkFacts {
  tag: string;
  href: string;
  disabled?: boolean;
  formaction?: boolean;
  submitter?: boolean;
  inlineHandler?: boolean;
  download?: boolean;
}

export const ACTIVATION_REASONS = [
  'submit',
  'formaction',
  'inline_handler',
  'non_http_scheme',
  'unparseable_url',
  'download',
  'disabled',
  'not_a_link',
] as const;

type Activation = 'navigation' | 'submit' | 'script' | 'unknown';

const classifyActivation = (facts: LinkFacts): [Activation, refusal: (typeof ACTIVATION_REASONS)[number] | null] => {
  if (facts.disabled) return ['unknown', 'disabled'];
  if (facts.formaction) return ['submit', 'formaction'];
  if (facts.submitter) return ['submit', 'submit'];
  if (facts.inlineHandler) return ['script', 'inline_handler'];
  if (facts.tag !== 'a' || !facts.href) return ['unknown', 'not_a_link'];
  if (/^(javascript|data|blob|vbscript):/i.test(facts.href)) return ['script', 'non_http_scheme'];
  if (!/^https?:\/\//i.test(facts.href)) return ['unknown', 'non_http_scheme'];
  if (!URL.canParse(facts.href)) return ['unknown', 'unparseable_url'];
  return facts.download ? ['unknown', 'download'] : ['navigation', null];
};

/** Never in the host. The path does not count for a link that only moves within its page. */
const termInAddress = (href: string, pageUrl: string): string | undefined => {
  const url = URL.parse(href);
  if (!url) return matchesInUrl(decodeOrRaw(href));
  const { origin, pathname, search, hash } = url;
  const page = URL.parse(pageUrl);
  const path = page?.origin === origin && page.pathname === pathname && !search ? '' : pathname;
  return matchesInUrl([path, search, hash].map(decodeOrRaw).join(' ')) ?? paymentActOnIdentified(path, search, hash);
};

/** Why a label alone keeps its control from being pressed, if so. */
export const vetLabel = (label: string) => labelRefusal(label) ?? destructive(matchesDestructiveLabel(label));
const destructive = (term: string | undefined) => (term ? ({ refusal: 'destructive_term', term } as const) : undefined);

interface Vet {
  autoActivatable: boolean;
  activation: Activation;
  refusal: string | null;
  term?: string;
  /** Where to go; empty with a refusal. */
  href: string;
}

export const vetActivation = (label: string, facts: LinkFacts, pageUrl = ''): Vet => {
  const [activation, refusal] = classifyActivation(facts);
  const verdict = vetLabel(label) ?? destructive(termInAddress(facts.href, pageUrl)) ?? { refusal };
  const autoActivatable = verdict.refusal === null;
  return { autoActivatable, activation, ...verdict, href: autoActivatable ? facts.href : '' };
};

export const vetRedirectHop = (url: string) => {
  const { autoActivatable, refusal, term } = vetActivation('', { tag: 'a', href: url });
  return { allowed: autoActivatable, refusal, ...(term && { term }) };
};
