/** TOML literals, for command-line overrides and generated configuration files. */

const SHORT_ESCAPES: Record<string, string> = { '\\': '\\\\', '"': '\\"', '\n': '\\n', '\r': '\\r', '\t': '\\t' };

export const tomlString = (text: string): string =>
  // eslint-disable-next-line no-control-regex
  `"${text.replace(/[\\"\u0000-\u001f\u007f]/g, (char) => SHORT_ESCAPES[char] ?? unicodeEscape(char))}"`;

const unicodeEscape = (char: string) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`;

export const tomlKey = (name: string): string => (/^[\w-]+$/.test(name) ? name : tomlString(name));

/** `gap` is the blank that some callers want after each comma, and around "=" in tables. */
export const tomlValue = (value: unknown, gap = ''): string => {
  if (typeof value === 'string') return tomlString(value);
  if (typeof value !== 'object' || value === null) return String(value);
  if (Array.isArray(value)) return `[${value.map((item) => tomlValue(item, gap)).join(`,${gap}`)}]`;
  const entries = Object.entries(value).map(([name, item]) => `${tomlKey(name)}${gap}=${gap}${tomlValue(item, gap)}`);
  return `{${entries.join(`,${gap}`)}}`;
};
