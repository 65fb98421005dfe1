/** Makes data fit to leave this machine: without secrets, and without what tells who the person is. */
import { cutText } from '@halvek/shared/values';
import { scrubUrlsAndPaths } from './urls.ts';

export type SecretShape = readonly [shape: RegExp, replacement: string];

export interface RedactOptions {
  /** Removed wherever they stand. One of less than 8 characters is ignored: it would be found everywhere. */
  secrets?: readonly string[];
  /** Known to the caller, beside those that are always looked for. */
  shapes?: readonly SecretShape[];
  maxStringLength?: number;
}

export const REDACTED = '[redacted]';

const SECRET_PATTERNS: readonly SecretShape[] = [
  [/(?<!\w)apikey_[A-Za-z\d][\w-]{7,}/g, REDACTED],
  [/(?<!\w)sk-[\w-]{16,}/g, REDACTED], // model vendors
  [/(?<!\w)gh[pousr]_[A-Za-z\d]{20,}/g, REDACTED], // GitHub
  [/(?<!\w)AKIA[A-Z\d]{16}(?!\w)/g, REDACTED], // AWS
  [/(?<!\w)xox[baprs]-[A-Za-z\d-]{10,}/g, REDACTED], // Slack
  [/(?<!\w)eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]{4,}/g, REDACTED], // JSON Web Token
  [/(?<!\w)Bearer\s+[\w.~+/=-]{12,}/gi, `Bearer ${REDACTED}`],
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?-----END [A-Z ]*PRIVATE KEY-----/g, REDACTED],
  // Our own agent's: it is accepted with blanks anywhere.
  [/(?<![A-Za-z\d])E\s*V\s*U(?:\s*-(?:\s*[A-Za-z\d]){4}){4,8}/gi, REDACTED],
  [/(?<!\w)aact_(?:prod|test)_[A-Za-z\d]{10,}/g, REDACTED], // a payment gateway
];

const SENSITIVE_NAME = new RegExp(
  '(?:^|_)(?:passwords?|passwd|pwd|secrets?|tokens?|authorization|auth|cookies?|sessions?|session_id|credentials?|' +
    'apikeys?|jwt|bearer|otp|totp|device_id|' +
    '(?:api|access|private|secret|license|signing|encryption|client|auth|refresh)_keys?)$',
);

/** Whether a field of this name holds a secret, in any of the usual spellings. */
export const isSensitiveKey = (name: string): boolean =>
  SENSITIVE_NAME.test(
    name
      .replace(/([a-z\d])([A-Z])/g, '$1_$2')
      .replace(/([A-Z])([A-Z][a-z])/g, '$1_$2')
      .replace(/[-\s.]+/g, '_')
      .toLowerCase(),
  );

/** A scrubbed copy of any value. What is held twice is copied once; functions and binary data are dropped. */
export const redactOvixState = (value: unknown, options: RedactOptions = {}): unknown => {
  const { secrets = [], shapes = [], maxStringLength = 200_000 } = options;
  const values = secrets.filter((secret) => secret.length >= 8);
  const allShapes = [...SECRET_PATTERNS, ...shapes];
  const scrub = (text: string) => {
    const known = values.reduce((rest, secret) => rest.replaceAll(secret, REDACTED), scrubUrlsAndPaths(text));
    return allShapes.reduce((rest, [shape, replacement]) => rest.replace(shape, replacement), known);
  };
  const scrubAndCut = (text: string) => {
    const scrubbed = scrub(text);
    return scrubbed.length > maxStringLength ? `${cutText(scrubbed, maxStringLength)}…[truncated]` : scrubbed;
  };

  const copies = new Map<object, unknown>();
  const enclosing = new Set<object>();
  const copyOf = (given: unknown): unknown => {
    if (typeof given === 'string' || given instanceof String) return scrubAndCut(String(given));
    if (typeof given === 'function' || ArrayBuffer.isView(given)) return undefined;
    if (typeof given !== 'object' || given === null) return given;
    if (enclosing.has(given)) return '[circular]';
    if (copies.has(given)) return copies.get(given);
    enclosing.add(given);
    const copy = Array.isArray(given) ? given.map(copyOf) : recordOf(given);
    enclosing.delete(given);
    copies.set(given, copy);
    return copy;
  };
  const recordOf = (given: object) => {
    const fields = new Map<string, unknown>();
    const numbers = new Map<string, number>();
    for (const [name, field] of Object.entries(given)) {
      const copy = isSensitiveKey(name) ? REDACTED : copyOf(field);
      if (copy === undefined) continue;
      const scrubbed = scrub(name);
      let free = scrubbed;
      for (let number = numbers.get(scrubbed) ?? 2; fields.has(free); number++) {
        free = `${scrubbed} #${number}`;
        numbers.set(scrubbed, number + 1);
      }
      fields.set(free, copy);
    }
    return Object.fromEntries(fields);
  };
  return copyOf(value);
};
