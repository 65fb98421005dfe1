/** Which file imports which. Only relative imports count, and only those of files that git tracks. */
import { join, posix } from 'node:path';
import type { GraphEdge } from '../store/contract.ts';
import { readStart } from './readStart.ts';

const EXTENSIONS = {
  typescript: '.ts .tsx .mts .cts',
  javascript: '.js .jsx .mjs .cjs',
  python: '.py',
  json: '.json',
  markdown: '.md',
  css: '.css .scss',
  html: '.html',
  yaml: '.yml .yaml',
  shell: '.sh',
  sql: '.sql',
};
const LANGUAGE_BY_EXT = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, all]) => all.split(' ').map((extension) => [extension, language])),
);

export const languageFor = (path: string): string | null =>
  LANGUAGE_BY_EXT.get(posix.extname(path).toLowerCase()) ?? null;

const JS_IMPORT = /\b(?:(?:from|import)\s*|(?:import|require)\s*\(\s*)(['"])(?<specifier>[^'"\n]+)\1/g;
const IMPORTS = new Map<string | null, RegExp>([
  ['typescript', JS_IMPORT],
  ['javascript', JS_IMPORT],
  ['python', /^[ \t]*from[ \t]+(?<specifier>\.[\w.]*)[ \t]+import\b/gm],
]);

export const extractSpecifiers = (source: string, language: string | null): string[] => {
  const pattern = IMPORTS.get(language);
  return pattern ? Array.from(source.matchAll(pattern), ({ groups }) => groups!.specifier!) : [];
};

const JS_ENDINGS = ['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', '.json'];
const JS_INDEXES = ['index.ts', 'index.tsx', 'index.js'];

export const resolveJsImport = (fromPath: string, specifier: string, known: ReadonlySet<string>): string | null => {
  if (!specifier.startsWith('.')) return null;
  const joined = posix.join(posix.dirname(fromPath), specifier);
  const isKnown = (path: string) => known.has(path);
  return (
    [joined, joined.replace(/\.([mc]?)js(x?)$/, '.$1ts$2'), ...JS_ENDINGS.map((ending) => joined + ending)].find(
      isKnown,
    ) ??
    JS_INDEXES.map((index) => posix.join(joined, index)).find(isKnown) ??
    null
  );
};

export const resolvePyImport = (fromPath: string, specifier: string, known: ReadonlySet<string>): string | null => {
  const module = specifier.replace(/^\.+/, '');
  const dots = specifier.length - module.length;
  if (dots === 0) return null;
  const joined = posix.join(posix.dirname(fromPath), '../'.repeat(dots - 1), module.replaceAll('.', '/'), '.');
  return [`${joined}.py`, posix.join(joined, '__init__.py')].find((path) => known.has(path)) ?? null;
};

/** All at once stop the event loop for 2.5 s in a project of 17,000 files. */
const FILES_AT_A_TIME = 8;
/** A longer source is a bundle. */
const MAX_SOURCE_BYTES = 2 * 1024 * 1024;

export const collectImportEdges = async (workspacePath: string, known: ReadonlySet<string>, signal?: AbortSignal) => {
  const edges: GraphEdge[] = [];
  const waiting = known.values();
  const scan = async () => {
    for (const src of waiting) {
      const language = languageFor(src);
      if (!IMPORTS.has(language)) continue;
      const source = await readStart(join(workspacePath, src), MAX_SOURCE_BYTES);
      signal?.throwIfAborted();
      const resolve = language === 'python' ? resolvePyImport : resolveJsImport;
      const counts = new Map<string, number>();
      for (const specifier of extractSpecifiers(source, language)) {
        const dst = resolve(src, specifier, known);
        if (dst && dst !== src) counts.set(dst, (counts.get(dst) ?? 0) + 1);
      }
      for (const [dst, weight] of counts) edges.push({ src, dst, kind: 'import', weight });
    }
  };
  await Promise.all(Array.from({ length: FILES_AT_A_TIME }, scan));
  return edges;
};
