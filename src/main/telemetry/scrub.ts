import { isObject } from '../common/jsonFields.ts';
import { REDACTED, redactOvixState, type SecretShape } from '../ovix/redact.ts';

type Fields = Record<string, unknown>;

const SHAPES: readonly SecretShape[] = [
  // An e-mail address, and not a package at its version.
  [/(?<![\p{L}\d._%+-])[\p{L}\d._%+-]+@[\p{L}\d-]+(?:\.[\p{L}\d-]+)*\.\p{L}{2,}/gu, REDACTED],
  // On a command line, as that of an agent's relay to the tools: "--token 1f0c", or "--token","1f0c" in a list.
  [/(?<![\w-])(--[\w-]*(?:token|key|secret|password)["',\s=]+)[^\s"',]+/gi, `$1${REDACTED}`],
  [/(?<!\w)fig(?:d|o|u|oh|or|uh|ur)_[\w-]{8,}/gi, REDACTED], // Figma
  [
    // Also behind an underscore, as in OPENAI_API_KEY; and a login follows the name of its kind: "Basic bWU6cHc=".
    /(?<![A-Za-z\d])(api[-_]?key|(?:access|refresh|auth)[-_]?token|secret|password|passwd|pwd|bearer|authorization|agent[-_]?key)(["']?\s*[=:]\s*)(?:"[^"\r\n]*"|'[^'\r\n]*'|(?:(?:basic|bearer|digest|token)\s+)?[^\s,;&"']+)/gi,
    `$1$2${REDACTED}`,
  ],
];

const without = (record: unknown, ...names: string[]) =>
  isObject(record) ? Object.fromEntries(Object.entries(record).filter(([name]) => !names.includes(name))) : record;

const withoutVariables = (thrown: unknown) => {
  if (!isObject(thrown) || !Array.isArray(thrown.values)) return thrown;
  const values = (thrown.values as unknown[]).map((value) => {
    const stack = isObject(value) ? value.stacktrace : undefined;
    if (!isObject(stack) || !Array.isArray(stack.frames)) return value;
    return {
      ...(value as Fields),
      stacktrace: { ...stack, frames: stack.frames.map((frame) => without(frame, 'vars')) },
    };
  });
  return { ...thrown, values };
};

/** What may leave this machine of an event: not the person, not what they typed, and no secret. */
export const scrubSentryEvent = (event: object, secrets: readonly string[]): Fields => {
  const open = without(event, 'user', 'server_name') as Fields;
  if (open.request) open.request = without(open.request, 'cookies', 'headers', 'data', 'env');
  if (Array.isArray(open.breadcrumbs)) {
    open.breadcrumbs = open.breadcrumbs.filter((crumb) => !isObject(crumb) || crumb.category !== 'console');
  }
  if (open.exception) open.exception = withoutVariables(open.exception);
  if (open.threads) open.threads = withoutVariables(open.threads);
  return redactOvixState(open, { secrets, shapes: SHAPES, maxStringLength: 20_000 }) as Fields;
};
