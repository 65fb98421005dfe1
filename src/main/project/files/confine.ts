/** Keeps the paths that a companion or the assistant names inside the project, and away from its secrets. */
import { lstat, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { decodeOrRaw } from '../../common/decodeOrRaw.ts';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';

/** In any letter case: on macOS and Windows ".GIT" is the same folder. */
const DENIED_DIRS = /^\.(?:git|evu)$/i;
const DENIED_FILE_PATTERNS = [/^\.env(?:\.|$)/i, /^id_rsa/i, /\.pem$/i, /\.key$/i];

/** Left out of listings and change events, but readable by their path. */
export const SKIPPED_DIRS = ['node_modules', '.git', 'dist', 'out'];

export const segmentsOf = (relPath: string): string[] => relPath.split(/[/\\]+/).filter(Boolean);

export const isDeniedPath = (relPath: string): boolean => {
  const segments = segmentsOf(relPath);
  const name = segments.at(-1) ?? '';
  return segments.some((one) => DENIED_DIRS.test(one)) || DENIED_FILE_PATTERNS.some((pattern) => pattern.test(name));
};

export const liesWithin = (root: string, file: string): boolean =>
  file === root || file.startsWith(root.endsWith(path.sep) ? root : root + path.sep);

const forbidden = (message: string) => new SaasBridgeError(403, 'FORBIDDEN_PATH', message);
const leadsOut = (relPath: string) => forbidden(`Path "${relPath}" resolves outside the workspace root.`);
export const notRegular = (relPath: string) =>
  new SaasBridgeError(400, 'BAD_REQUEST', `"${relPath}" is not a regular file.`);
export const notFound = (message: string) => new SaasBridgeError(404, 'NOT_FOUND', message);

/** By the text alone, as it is and percent-decoded once and twice. Links are not followed. */
export const resolveWithinRoot = (root: string, relPath: string): string => {
  for (const form of [relPath, decodeOrRaw(relPath), decodeOrRaw(decodeOrRaw(relPath))]) {
    if (form.includes('\0')) throw forbidden('Path contains a null byte.');
    if (path.isAbsolute(form) || /^[a-z]:[/\\]/i.test(form)) {
      throw forbidden('Absolute paths are not allowed — pass a path relative to the workspace root.');
    }
    if (!liesWithin(path.resolve(root), path.resolve(root, form))) {
      throw forbidden(`Path "${relPath}" escapes the workspace root.`);
    }
  }
  return path.resolve(root, relPath);
};

const requireAllowed = (root: string, file: string, relPath: string, isDenied = isDeniedPath): string => {
  if (!liesWithin(root, file)) throw leadsOut(relPath);
  if (!isDenied(path.relative(root, file))) return file;
  throw forbidden(`Path "${relPath}" is not accessible through the bridge.`);
};

const confine = (root: string, relPath: string, isDenied = isDeniedPath) =>
  requireAllowed(path.resolve(root), resolveWithinRoot(root, relPath), relPath, isDenied);

/** null where nothing is, or a link to nothing. */
export const realOrNull = (file: string): Promise<string | null> => realpath(file).catch(() => null);

/** The real place of a file or folder that exists. */
export const resolveForReading = async (root: string, relPath: string, isDenied = isDeniedPath): Promise<string> => {
  const real = await realOrNull(confine(root, relPath, isDenied));
  if (real === null) throw notFound(`"${relPath || '.'}" does not exist.`);
  return requireAllowed(await realpath(root), real, relPath, isDenied);
};

/** The real place of a file that may be written. It and its folders need not exist yet. */
export const resolveForWriting = async (root: string, relPath: string): Promise<string> => {
  const missing: string[] = [];
  let existing = confine(root, relPath);
  while (!(await lstat(existing).catch(() => null))) {
    if (existing === path.dirname(existing)) throw forbidden(`Path "${relPath}" has no valid parent.`);
    missing.unshift(path.basename(existing));
    existing = path.dirname(existing);
  }
  const real = await realOrNull(existing);
  if (real === null) throw leadsOut(relPath); // a link to nothing: writing would make its destination, anywhere
  const target = requireAllowed(await realpath(root), path.join(real, ...missing), relPath);
  if (missing.length === 0 && !(await stat(target)).isFile()) throw notRegular(relPath); // a pipe would block for ever
  return target;
};
