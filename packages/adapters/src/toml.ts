/** TOML literals, for command-line overrides and generated configuration files. */

const SHORT_ESCAPES: Record<string, string> = { '\\': '\\\\', '"': '\\"', '\n': '\\n', '\r': '\\r', '\t': '\\t' };

export const tomlString = (text: string): string =>
  // eslint-disable-next-line no-control-regex
  `"${text.replace(/[\\"\u0000-\u001f\u007f]/g, (char) => SHORT_ESCAPES[char] ?? unicodeEscape(char))}"`;

const unicodeEscape = (char: string) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`;

export const tomlKey = (name: string): string => (/^[\w-]+$/.test(name) ? name : tomlString(name));

/** `gap` is the blank that some callers want after each comma, and around "=" in tables. */
export const tomlArray = (texts: readonly string[], gap = ''): string => `[${texts.map(tomlString).join(`,${gap}`)}]`;

export const tomlTable = (map: Readonly<Record<string, string>>, gap = ''): string =>
  `{${Object.entries(map)
    .map(([name, value]) => `${tomlKey(name)}${gap}=${gap}${tomlString(value)}`)
    .join(`,${gap}`)}}`;
