/** Makes data fit to leave this machine: without secrets, and without what tells who the person is. */
import { cutText } from '@halvek/shared/values';
import { scrubUrlsAndPaths, type StripOptions } from './urls.ts';

export type SecretShape = readonly [shape: RegExp, replacement: string | typeof whenComplete];

export interface OvixRedactOptions extends StripOptions {
  /** Removed wherever they stand. One of less than 8 characters is ignored: it would be found everywhere. */
  secrets?: readonly string[];
  /** Known to the caller, beside those that are always looked for. */
  shapes?: readonly SecretShape[];
  maxStringLength?: number;
}

export const REDACTED = '[redacted]';

/**
 * For a shape whose end is an optional group. A beginning without its end is passed over in one step; were it tried
 * again from each later beginning, 200,000 characters of a hostile page would take 4.7 s.
 */
const whenComplete = (found: string, end: string | undefined) => (end === undefined ? found : REDACTED);

const SECRET_PATTERNS: readonly SecretShape[] = [
  [/(?<!\w)apikey_[A-Za-z\d][\w-]{7,}/g, REDACTED],
  [/(?<!\w)sk-[\w-]{16,}/g, REDACTED], // model vendors
  [/(?<!\w)gh[pousr]_[A-Za-z\d]{20,}/g, REDACTED], // GitHub
  [/(?<!\w)AKIA[A-Z\d]{16}(?!\w)/g, REDACTED], // AWS
  [/(?<!\w)xox[baprs]-[A-Za-z\d-]{10,}/g, REDACTED], // Slack
  [/(?<!\w)eyJ[\w-]{8,}(\.[\w-]{8,}\.[\w-]{4,})?/g, whenComplete], // JSON Web Token
  [/(?<!\w)Bearer\s+[\w.~+/=-]{12,}/gi, `Bearer ${REDACTED}`],
  [/-----BEGIN [A-Z ]*PRIVATE KEY-----[\s\S]*?(?:(-----END [A-Z ]*PRIVATE KEY-----)|$)/g, whenComplete],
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
export const isSensitiveOvixKey = (name: string): boolean =>
  SENSITIVE_NAME.test(
    name
      .replace(/([a-z\d])([A-Z])/g, '$1_$2')
      .replace(/([A-Z])([A-Z][a-z])/g, '$1_$2')
      .replace(/[-\s.]+/g, '_')
      .toLowerCase(),
  );

const withoutShapes = (text: string, shapes: readonly SecretShape[]) =>
  shapes.reduce((rest, [shape, replacement]) => rest.replace(shape, replacement as string), text);

/** Takes out the given secrets and those of a known shape, and nothing else. */
export const scrubOvixSecrets = (text: string, secrets: readonly string[] = []): string =>
  withoutShapes(
    secrets.reduce((rest, secret) => (secret.length >= 8 ? rest.replaceAll(secret, REDACTED) : rest), text),
    SECRET_PATTERNS,
  );

const scrub = (text: string, options: OvixRedactOptions) =>
  withoutShapes(scrubOvixSecrets(scrubUrlsAndPaths(text, options), options.secrets), options.shapes ?? []);

export const redactOvixText = (text: string, options: OvixRedactOptions = {}): string => {
  const { maxStringLength = 200_000 } = options;
  const scrubbed = scrub(text, options);
  return scrubbed.length > maxStringLength ? `${cutText(scrubbed, maxStringLength)}…[truncated]` : scrubbed;
};

/** Keeps apart names that scrubbing has made equal: "name", "name #2", … */
export const freeNames = (reserved: readonly string[] = []): ((name: string) => string) => {
  const taken = new Set(reserved);
  const numbers = new Map<string, number>();
  return (name) => {
    let free = name;
    for (let number = numbers.get(name) ?? 2; taken.has(free); number++) {
      free = `${name} #${number}`;
      numbers.set(name, number + 1);
    }
    taken.add(free);
    return free;
  };
};

/** A scrubbed copy of any value. What is held twice is copied once; functions and binary data are dropped. */
export const redactOvixState = (value: unknown, options: OvixRedactOptions = {}): unknown => {
  const copies = new Map<object, unknown>();
  const enclosing = new Set<object>();
  const copyOf = (given: unknown): unknown => {
    if (typeof given === 'string' || given instanceof String) return redactOvixText(String(given), options);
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
    const free = freeNames();
    for (const [name, field] of Object.entries(given)) {
      const copy = isSensitiveOvixKey(name) ? REDACTED : copyOf(field);
      if (copy !== undefined) fields.set(free(scrub(name, options)), copy);
    }
    return Object.fromEntries(fields);
  };
  return copyOf(value);
};
