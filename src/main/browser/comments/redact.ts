/** Cleans what a comment carries of a web page: it is kept on disk and sent to an agent. */
import type { BrowserAnnotationElement } from '@halvek/shared/domain/browserAnnotation';
import { cutText } from '@halvek/shared/values';
import type { PageElement } from './message.ts';

export const REDACTED = '[REDACTED]';
const MAX_TEXT = 200;
const MAX_HTML = 2000;

export const ANNOTATION_STYLE_KEYS = (
  'display position box-sizing width height margin padding border border-radius font-family font-size font-weight ' +
  'line-height color background-color flex-direction justify-content align-items gap grid-template-columns text-align ' +
  'overflow opacity z-index'
).split(' ');

/** What fields for passwords, codes and cards are called. The overlay in the page has the same rule. */
export const CREDENTIAL_FIELD = new RegExp(
  [
    'pass(?:word|wd|code|phrase)',
    'secret|token|credential',
    '(?:api|access|private)[-_ ]?key',
    '(?<![a-z])(?:pass|[th]?otp|pin|cv[vc]|csc|ssn|2fa|mfa)(?![a-z])',
    'one[-_ ]?time',
    '(?:verification|security)[-_ ]?code',
    'card[-_ ]?(?:number|num|no)(?![a-z])',
    'cc[-_ ]?(?:number|num|csc|cvc|cvv|exp)',
    'social[-_ ]?security',
  ].join('|'),
  'i',
);

const SECRET_ATTR =
  /pass|secret|token|(?:api|access|private)[-_]?key|auth|credential|session|csrf|xsrf|nonce|signature|^key$/i;
const HARMLESS_ATTRS = new Set(['type', 'class', 'id', 'style', 'role', 'for']);

const SECRET_VALUE_PATTERNS = [
  /eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{8,}/g, // JSON Web Tokens
  /\b(?:sk|pk|rk)[-_](?:(?:live|test|proj|svcacct|admin|ant)[-_]?)?[\w-]{16,}/g, // payment and model vendors
  /\b(?:gh[pousr]_|github_pat_|xox[abprs]-|glpat-|AKIA|ASIA)[\w-]{12,}/g, // code hosts, chat, cloud
  /\bBearer\s+[\w.~+/-]{16,}=*/gi,
  /\b[\da-f]{40,}\b/gi,
];

export const redactSecretsInText = (text: string): string =>
  SECRET_VALUE_PATTERNS.reduce((rest, pattern) => rest.replace(pattern, REDACTED), text);

export const clamp = (text: string, max: number): string => (text.length > max ? `${cutText(text, max - 1)}…` : text);

/** Name, equals sign with the blanks around it, value. */
const ATTRIBUTE = /([^\s"'<>/=]+)(\s*=\s*)("[^"]*"|'[^']*'|[^\s"'=<>`]+)/g;
const OPENING_TAG = /<[a-z](?:"[^"]*"|'[^']*'|[^'">])*>/gi;
const unquoted = (value: string) => value.replace(/^(["'])(.*)\1$/s, '$2');

const attrsOf = (tag: string): Map<string, string> => {
  const attributes = new Map<string, string>();
  for (const [, name, , value] of tag.matchAll(ATTRIBUTE)) {
    const key = name!.toLowerCase();
    if (!attributes.has(key)) attributes.set(key, unquoted(value!));
  }
  return attributes;
};
const typeOf = (attributes: Map<string, string>) => (attributes.get('type') ?? '').trim().toLowerCase();

export const isCredentialFieldTag = (tag: string): boolean => {
  const name = /^<([a-z][\w-]*)/i.exec(tag)?.[1]?.toLowerCase();
  const attributes = attrsOf(tag);
  if (name !== 'input' && name !== 'textarea') return false;
  if (name === 'input' && /^(submit|button|reset|image|checkbox|radio)$/.test(typeOf(attributes))) return false;
  return ['name', 'id', 'autocomplete', 'aria-label'].some((key) =>
    // "userPin" is two words
    CREDENTIAL_FIELD.test((attributes.get(key) ?? '').replace(/([a-z\d])([A-Z])/g, '$1 $2')),
  );
};

const redactTag = (tag: string): string => {
  const isHidden = /^<input\b/i.test(tag) && /^(password|hidden)$/.test(typeOf(attrsOf(tag)));
  const hidesValue = isHidden || isCredentialFieldTag(tag);
  return tag.replace(ATTRIBUTE, (whole, name: string, equals: string, value: string) => {
    const key = name.toLowerCase();
    const isSecret = (!HARMLESS_ATTRS.has(key) && SECRET_ATTR.test(key)) || (key === 'value' && hidesValue);
    const clean = isSecret ? REDACTED : redactSecretsInText(unquoted(value));
    if (clean === unquoted(value)) return whole;
    const quote = /^["']/.exec(value)?.[0] ?? '"';
    return name + equals + quote + clean + quote;
  });
};

export const redactHtml = (html: string, max = MAX_HTML): string => {
  const masked = html
    .replace(/(<script\b(?:"[^"]*"|'[^']*'|[^'">])*>).*?(<\/script\s*>|$)/gis, `$1${REDACTED}$2`)
    .replace(/(<textarea\b(?:"[^"]*"|'[^']*'|[^'">])*>)(.*?)(<\/textarea\s*>|$)/gis, (whole, tag, _, end) =>
      isCredentialFieldTag(tag) ? tag + REDACTED + end : whole,
    )
    .replace(OPENING_TAG, redactTag)
    .replace(/(?<=>)[^<]+/g, redactSecretsInText);
  return clamp(masked, max);
};

export const redactUrl = (url: string): string => {
  const parsed = URL.parse(url);
  const secret = new Set(parsed && [...parsed.searchParams.keys()].filter((name) => SECRET_ATTR.test(name)));
  for (const name of secret) parsed!.searchParams.set(name, REDACTED);
  return redactSecretsInText(secret.size > 0 ? parsed!.href : url);
};

/** The element as it is kept, whatever the page has done to what it reported. */
export const sanitizeElement = ({ selector, tag, text, html, styles }: PageElement): BrowserAnnotationElement => {
  const ownTag = /^\s*(<(?:"[^"]*"|'[^']*'|[^'">])*>)/.exec(html)?.[1] ?? '';
  const clean = isCredentialFieldTag(ownTag) ? REDACTED : redactSecretsInText(text.replace(/\s+/g, ' ').trim());
  return {
    selector: clamp(selector, 1000),
    tag:
      tag
        .toLowerCase()
        .replace(/[^a-z\d-]/g, '')
        .slice(0, 32) || 'unknown',
    text: clamp(clean, MAX_TEXT),
    html: redactHtml(html),
    styles: Object.fromEntries(
      Object.entries(styles)
        .filter(([key]) => ANNOTATION_STYLE_KEYS.includes(key))
        .map(([key, value]) => [key, clamp(value, 200)]),
    ),
  };
};
