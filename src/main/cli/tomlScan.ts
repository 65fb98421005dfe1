/** Reads just enough TOML to find tables and keys in a file of the user without touching the rest of it. */

interface TomlScan {
  /** A copy of the text, as long as it, with blanks for comments and for the contents of multi-line strings. */
  masked: string;
  lines: TomlLine[];
}

interface TomlLine {
  /** The line begins inside a multi-line string. */
  inString: boolean;
  /** The line is the header of a table. */
  header: boolean;
  /** The line begins a statement: no string, array or inline table is open. */
  top: boolean;
}

type Quote = '"' | "'";

export const tomlScan = (text: string): TomlScan => {
  const masked = text.split('');
  const lines: TomlLine[] = [];
  let state: 'code' | 'comment' | 'string' | 'multiline' = 'code';
  let quote: Quote = '"';
  let depth = 0;
  let atLineStart = true;

  const hide = (index: number) => {
    if (text[index] !== '\n' && text[index] !== '\r' && index < text.length) masked[index] = ' ';
  };
  const startLine = () => {
    const inString = state === 'multiline';
    lines.push({ inString, header: false, top: !inString && depth === 0 });
    atLineStart = true;
  };

  startLine();
  for (let i = 0; i < text.length; i++) {
    const char = text[i]!;
    if (char === '\n') {
      if (state !== 'multiline') state = 'code'; // ends comments and unfinished one-line strings
      startLine();
    } else if (state === 'comment') {
      hide(i);
    } else if (state === 'string') {
      if (char === '\\' && quote === '"' && text[i + 1] !== '\n') i++;
      else if (char === quote) state = 'code';
    } else if (state === 'multiline') {
      if (text.startsWith(quote.repeat(3), i)) {
        // Up to two quotes before the closing three belong to the content.
        let run = 3;
        while (run < 5 && text[i + run] === quote) run++;
        for (let inside = 0; inside < run - 3; inside++) hide(i + inside);
        i += run - 1;
        state = 'code';
      } else {
        hide(i);
        if (char === '\\' && quote === '"' && text[i + 1] !== '\n') hide(++i);
      }
    } else if (char === '#') {
      hide(i);
      state = 'comment';
    } else if (char === '"' || char === "'") {
      quote = char;
      const isMultiline = text.startsWith(char.repeat(3), i);
      state = isMultiline ? 'multiline' : 'string';
      if (isMultiline) i += 2;
      atLineStart = false;
    } else {
      const line = lines.at(-1)!;
      if (char === '[' && atLineStart && depth === 0) line.header = true;
      else if ((char === '[' || char === '{') && !line.header) depth++;
      else if ((char === ']' || char === '}') && !line.header) depth = Math.max(0, depth - 1);
      if (!isBlank(char)) atLineStart = false;
    }
  }
  return { masked: masked.join(''), lines };
};

const isBlank = (char: string | undefined) => char === ' ' || char === '\t' || char === '\r' || char === '\ufeff';

const ESCAPES: Record<string, string> = { b: '\b', t: '\t', n: '\n', f: '\f', r: '\r', '"': '"', '\\': '\\' };

/** Reads a dotted key such as `mcp_servers."my server".env`; null when there is none at `from`. */
export const tomlKeyPath = (line: string, from: number): { path: string[]; end: number } | null => {
  const path: string[] = [];
  let at = from;
  const skipBlanks = () => {
    while (line[at] === ' ' || line[at] === '\t') at++;
  };
  for (;;) {
    skipBlanks();
    const segment = keySegment(line, at);
    if (!segment) return null;
    path.push(segment.name);
    at = segment.end;
    skipBlanks();
    if (line[at] !== '.') return { path, end: at };
    at++;
  }
};

const keySegment = (line: string, from: number): { name: string; end: number } | null => {
  const quote = line[from];
  if (quote !== '"' && quote !== "'") {
    const name = /^[\w-]+/.exec(line.slice(from))?.[0];
    return name === undefined ? null : { name, end: from + name.length };
  }
  if (line.startsWith(quote.repeat(3), from)) return null;
  let name = '';
  for (let at = from + 1; at < line.length; at++) {
    const char = line[at]!;
    if (char === quote) return { name, end: at + 1 };
    if (char !== '\\' || quote === "'") {
      name += char;
      continue;
    }
    const escape = line[++at] ?? '';
    if (Object.hasOwn(ESCAPES, escape)) {
      name += ESCAPES[escape];
      continue;
    }
    const length = escape === 'u' ? 4 : escape === 'U' ? 8 : 0;
    const digits = line.slice(at + 1, at + 1 + length);
    const code = length && digits.length === length && /^[\da-f]+$/i.test(digits) ? Number.parseInt(digits, 16) : -1;
    if (code < 0 || code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff)) return null;
    name += String.fromCodePoint(code);
    at += length;
  }
  return null; // no closing quote
};

type TomlStatement = { type: 'header'; path: string[]; isArray: boolean } | { type: 'key'; path: string[] };

/** Reads one line of the masked text that begins a statement; null when it is none that we know. */
export const tomlStatement = (maskedLine: string, isHeader: boolean): TomlStatement | null => {
  let at = 0;
  while (isBlank(maskedLine[at])) at++;
  if (!isHeader) {
    const key = tomlKeyPath(maskedLine, at);
    return key && maskedLine[key.end] === '=' ? { type: 'key', path: key.path } : null;
  }
  const isArray = maskedLine.startsWith('[[', at);
  const key = tomlKeyPath(maskedLine, at + (isArray ? 2 : 1));
  const close = isArray ? ']]' : ']';
  if (!key || !maskedLine.startsWith(close, key.end)) return null;
  return maskedLine.slice(key.end + close.length).trim() ? null : { type: 'header', path: key.path, isArray };
};

/**
 * Whether a table stands in the text, however its name is written; "unclear" when the text can't be followed, or when an
 * inline table may hold it. Adding a table is safe only when it is absent: a second one of its name spoils the file.
 */
export const findTomlTable = (text: string, path: readonly string[]): 'present' | 'absent' | 'unclear' => {
  const { masked, lines } = tomlScan(`${text}\n`);
  if (lines.at(-1)!.inString) return 'unclear';
  let table: string[] = [];
  for (const [index, line] of masked.split('\n').entries()) {
    if (!lines[index]!.top || !line.trim()) continue;
    const statement = tomlStatement(line, lines[index]!.header);
    if (!statement) return 'unclear';
    const found = statement.type === 'header' ? statement.path : [...table, ...statement.path];
    if (statement.type === 'header') table = statement.path;
    if (path.every((name, depth) => found[depth] === name)) return 'present';
    const isPrefix = found.every((name, depth) => path[depth] === name);
    if (isPrefix && (statement.type === 'key' || statement.isArray)) return 'unclear';
  }
  return 'absent';
};
