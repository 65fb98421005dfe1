/** How the assistant reads the project on a CLI that has no tools for that. */
import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import type { ToolFamily } from '../../mcp/catalog.ts';
import { ToolRefusal } from '../../mcp/kit/refusal.ts';
import { defineTool, fail } from '../../mcp/tool.ts';
import { liesWithin, resolveForReading } from '../../project/files/confine.ts';
import { listFolder, readText } from '../../project/files/read.ts';
import { GitError, lookWithGit } from '../../project/git.ts';
import { WorktreeService } from '../../project/worktrees.ts';
import { IGNORED_DIRS } from '../../state/workspaces/inspect.ts';
import { isSecretFile, SECRET_WORDS } from './secretFiles.ts';

/** Of one answer. Codex itself cuts what is much longer. */
const MOST_CHARS = 20_000;
const MOST_ENTRIES = 500;
const MOST_MATCHES = 100;
const MOST_LINE_CHARS = 1000;
const MOST_FOUND_CHARS = 1024 * 1024;
const SEARCH_MS = 20_000;

const cutLine = (line: string) => (line.length > MOST_LINE_CHARS ? `${cutText(line, MOST_LINE_CHARS)}…` : line);

const moreThan = (told: number, { length }: readonly unknown[]) => (length > told ? { more: length - told } : {});

/** Git ends so where it has found nothing. */
const unlessEmpty = (error: Error): string => {
  if (error instanceof GitError && error.exitCode === 1) return '';
  throw error;
};

/** Whether git tells which files are the project's. Fails where it should, and does not. */
const hasGit = async (root: string): Promise<boolean> => {
  const git = new WorktreeService(root);
  const refusal = await git.refusal();
  if (refusal) throw new Error(`What git ignores is not for you, and here it does not tell what that is: ${refusal}`);
  return git.isRepo();
};

/** Asked in their own folder, which may be that of a submodule. */
const askGit = async (folder: string, names: readonly string[]): Promise<Set<string>> => {
  const ask = ['--no-literal-pathspecs', 'check-ignore', '-z', '--stdin'];
  const input = names.map((name) => `./${name}`).join('\0'); // a name that begins with a colon would be a pattern
  const listed = await lookWithGit(folder, ask, { input }).catch(unlessEmpty);
  return new Set(listed.split('\0').map((name) => name.slice(2)));
};

/** Of the files that git tracks, those that may sound like secrets. What it keeps encrypted has a filter. */
const trackedIn = async (project: string): Promise<Set<string>> => {
  const ask = [
    '--no-literal-pathspecs',
    'ls-files',
    '-z',
    '--',
    ...SECRET_WORDS.map((word) => `:(icase,attr:!filter)*${word}*`),
  ];
  return new Set((await lookWithGit(project, ask).catch(() => '')).split('\0')); // there may be no git
};

const isIgnored = async (file: string): Promise<boolean> => {
  const { dir, base } = path.parse(file);
  return (await askGit(dir, [base])).has(base);
};

/** Whether a build has made the folder, or npm installed it: git then ignores it as a whole, but not what it lies in. */
const isMade = async (root: string, folder: string): Promise<boolean> => {
  const names = path.relative(root, folder).split(path.sep);
  const at = names.findIndex((name) => IGNORED_DIRS.has(name));
  const around = path.join(root, ...names.slice(0, at));
  return at >= 0 && (await isIgnored(path.join(around, names[at]!))) && (at === 0 || !(await isIgnored(around)));
};

/** What else git ignores may be the person's own, such as local settings with keys. */
const ignoredIn = async (root: string, folder: string, given: readonly string[]): Promise<Set<string>> => {
  const names = given.filter((name) => !IGNORED_DIRS.has(name));
  if (names.length === 0 || !(await hasGit(root)) || (await isMade(root, folder))) return new Set();
  return askGit(folder, names);
};

/** `root`: the folder of the project in which the assistant works; null when its CLI reads that by itself. */
export const projectFileTools =
  (root: () => string | null): ToolFamily =>
  () => {
    /** The file or folder behind all links, as a path in the project's own folder. */
    const locate = async (given: string) => {
      const folder = root()!;
      const project = await realpath(folder);
      const tracked = await trackedIn(project);
      const isSecret = (name: string) => isSecretFile(name, tracked);
      // It knows where that lies, perhaps behind links.
      const inFolder = path.isAbsolute(given)
        ? path.relative(liesWithin(project, given) ? project : folder, given)
        : given;
      if (isSecret(inFolder)) throw new ToolRefusal('SECRET', `"${given}" may hold secrets, so it is not for you.`);
      const place = await resolveForReading(project, inFolder, isSecret);
      const file = path.relative(project, place);
      const { dir, base } = path.parse(place);
      if (file && (await ignoredIn(project, dir, [base])).has(base))
        throw new ToolRefusal('IGNORED', `Git ignores "${given}", so it is not for you.`);
      return { project, place, file, isSecret };
    };

    const readFolder = async (project: string, folder: string, isSecret: (file: string) => boolean) => {
      const entries = await listFolder(project, folder, isSecret);
      const first = entries.slice(0, MOST_ENTRIES); // of 20,000 names, git takes 10 s to tell which it ignores
      const names = first.map(({ name }) => name);
      const ignored = await ignoredIn(project, path.join(project, folder), names);
      const shown = first.filter(({ name }) => !ignored.has(name));
      const listed = shown.map(({ name, type }) => (type === 'dir' ? `${name}/` : name));
      return { ok: true, entries: listed, ...moreThan(MOST_ENTRIES, entries) };
    };

    return [
      defineTool({
        name: 'project_read',
        title: 'Read the project',
        description:
          'Reads a text file of the project in whose folder you work, or lists a folder of it. `nextLine` in the answer tells where to go on with a long file.',
        input: z.object({
          path: z.string().default('').describe("Counts from the project's folder; empty for that folder itself"),
          fromLine: z.int().min(1).default(1),
        }),
        callers: 'halvek',
        halvek: true,
        available: () => root() !== null,
        async handler({ path: given, fromLine }) {
          const { project, place, file, isSecret } = await locate(given);
          if ((await stat(place)).isDirectory()) return readFolder(project, file, isSecret);
          const { content } = await readText(project, file, isSecret);
          if (content.includes('\0')) return fail('NO_TEXT', `"${given}" is not a text file.`);
          const lines = content
            .split('\n')
            .slice(fromLine - 1)
            .map(cutLine);
          let length = 0;
          const end = lines.findIndex((line) => (length += line.length + 1) > MOST_CHARS);
          if (end < 0) return { ok: true, text: lines.join('\n') };
          return { ok: true, text: lines.slice(0, end).join('\n'), nextLine: fromLine + end };
        },
      }),

      defineTool({
        name: 'project_search',
        title: 'Search the project',
        description:
          'Finds the lines in the text files of that project that hold a text, in capitals or not. When they are too much to tell, it names the `files` with such lines.',
        input: z.object({
          text: z.string().min(1).describe('Word for word: no pattern'),
          path: z.string().default('').describe('Only in this file or folder'),
        }),
        callers: 'halvek',
        halvek: true,
        available: () => root() !== null,
        async handler({ text, path: given }) {
          const { project, place, file, isSecret } = await locate(given);
          const ask = ['--no-literal-pathspecs', 'grep', '--no-index', '--no-color', '--no-column', '--no-full-name'];
          if ((await hasGit(project)) && !(await isMade(project, place))) ask.push('--exclude-standard');
          const where = ['-I', '-i', '-z', '-F', '-e', text, '--', file ? `:(literal)${file}` : '.'];
          if (!file.split(path.sep).includes('node_modules')) where.push(':(exclude,glob)**/node_modules/**');
          const limits = { signal: AbortSignal.timeout(SEARCH_MS), maxOutput: MOST_FOUND_CHARS };
          const search = (how: string) => lookWithGit(project, [...ask, how, ...where], limits).catch(unlessEmpty);
          const output = await search('-n').catch(() => null);
          if (output === null) {
            const found = await search('-l').catch(({ message }: Error) => {
              throw new ToolRefusal('NOT_SEARCHED', `${message}. Search for a longer text, or in one folder.`);
            });
            const files = found.split('\0').filter((name) => name && !isSecret(name));
            return { ok: true, files: files.slice(0, MOST_MATCHES), ...moreThan(MOST_MATCHES, files) };
          }
          const lines = [...output.matchAll(/([^\0]+)\0(\d+)\0([^\n]*)\n/g)].filter(([, name]) => !isSecret(name!));
          const matches = lines
            .slice(0, MOST_MATCHES)
            .map(([, name, line, content]) => `${name}:${line}: ${cutText(content!.trim(), 200)}`);
          return { ok: true, matches, ...moreThan(MOST_MATCHES, lines) };
        },
      }),
    ];
  };
