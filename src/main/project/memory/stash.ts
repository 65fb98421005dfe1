/**
 * A `git stash -u` takes the memory away with all else that is not committed, and brings nothing back once the app has
 * written another file in its place. So until the user takes their stash back, the memory goes on in git's folder.
 */
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { lookWithGit } from '../git.ts';
import { writeSections } from './edit.ts';
import { MAX_FILE_BYTES, MEMORY_PATH, parseSections, sectionOf, type Sections } from './format.ts';

/** Whoever has not taken it back by then has forgotten it, and is to find the memory's file in its place again. */
const MOST_DAYS = 30;
const LOOKED_THROUGH = 10;

/** The memory as it goes on, and as it was when the stash took it. */
interface Aside {
  text: string;
  stashed: string;
}

const asInGit = (text: string) => text.replaceAll('\r\n', '\n');

/** What a stash has taken from a project whose memory file now says `text`; null when that is no stash's doing. */
const takenFrom = async (workspace: string, text: string): Promise<string | null> => {
  const look = (args: string[], input = '') =>
    lookWithGit(workspace, args, { maxOutput: MAX_FILE_BYTES, input }).catch(() => ''); // there is no stash, or no file
  const read = async (blob: string) => (blob ? asInGit(await look(['cat-file', 'blob', blob])) : '');
  const since = `--since=${MOST_DAYS}.days.ago`;
  const stashes = await look(['log', '-g', `-${LOOKED_THROUGH}`, since, '--format=%H %P', 'refs/stash', '--']);
  if (!stashes) return null;
  // Each has the commit that it was made on, and, as its last parent, one with the files that were not tracked.
  const commits = stashes
    .trimEnd()
    .split('\n')
    .map((entry) => entry.split(' '))
    .flatMap(([stash, base, , untracked = stash]) => [base, stash, untracked]);
  const wanted = commits.map((commit) => `${commit}:./${MEMORY_PATH}\n`).join('');
  const found = (await look(['cat-file', '--batch-check=%(objectname)'], wanted)).split('\n');
  const blobs = found.map((blob) => (blob.endsWith(' missing') ? '' : blob));
  for (let at = 0; at < commits.length; at += 3) {
    const [before = '', tracked = '', untracked = ''] = blobs.slice(at, at + 3);
    const taken = untracked || tracked;
    if (taken && taken !== before && (await read(before)) === asInGit(text)) return read(taken);
  }
  return null;
};

/** Brings into a memory what has become of another one since both were the same. */
export const catchUp = (text: string, { text: other, stashed: before }: Aside): string => {
  if (!text.trim() || text === before) return other;
  const [sections, then, now] = [text, before, other].map(parseSections) as [Sections, Sections, Sections];
  for (const name of new Set([...then.keys(), ...now.keys()])) {
    const target = sectionOf(sections, name);
    for (const tier of ['recent', 'archived'] as const) {
      const [had, has] = [then, now].map((one) => new Set(one.get(name)?.[tier]));
      const kept = target[tier].filter((line) => has!.has(line) || !had!.has(line));
      target[tier] = [...kept, ...[...has!].filter((line) => !had!.has(line) && !kept.includes(line))];
    }
  }
  return writeSections(text, sections, new Date());
};

/** Lives for one call; git's folder and the stash are its only state. */
export class MemoryBesideStash {
  readonly #workspace: string;

  constructor(workspace: string) {
    this.#workspace = workspace;
  }

  /**
   * The whole memory, for what its file says. With `stashed`, that has to stay as it is; otherwise `isBack` tells whether
   * it lacks what was written aside.
   */
  async complete(text: string): Promise<{ text: string; stashed: string | null; isBack: boolean }> {
    const [stashed, aside] = await Promise.all([takenFrom(this.#workspace, text), this.#read()]);
    const current = stashed ?? text;
    return { text: aside ? catchUp(current, aside) : current, stashed, isBack: aside !== null && stashed === null };
  }

  async keep({ text, stashed }: Aside): Promise<void> {
    const folder = await this.#folder();
    if (!folder) throw new Error(`${this.#workspace} is no git repository any more.`);
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'new.json'), JSON.stringify({ text, stashed } satisfies Aside));
    await rename(join(folder, 'new.json'), join(folder, 'memory.json'));
  }

  async end(): Promise<void> {
    const folder = await this.#folder();
    if (folder) await rm(join(folder, 'memory.json'), { force: true });
  }

  async #read(): Promise<Aside | null> {
    const folder = await this.#folder();
    if (!folder) return null;
    const text = await readFile(join(folder, 'memory.json'), 'utf8').catch(() => '');
    return text ? (JSON.parse(text) as Aside) : null;
  }

  /** A repository can hold several projects. */
  async #folder(): Promise<string | null> {
    const places = await lookWithGit(this.#workspace, ['rev-parse', '--absolute-git-dir', '--show-prefix']).catch(
      () => '',
    );
    const [gitFolder, prefix = ''] = places.split('\n');
    return gitFolder ? join(gitFolder, 'evu-memory', prefix) : null;
  }
}
