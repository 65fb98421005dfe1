/**
 * A `git stash -u` takes the memory away with all else that is not committed, and brings nothing back once the app has
 * written another file in its place. So until the user takes their stash back, the memory goes on in git's folder.
 */
import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { parseObject } from '../../common/jsonFields.ts';
import { lookWithGit } from '../git.ts';
import { writeSections } from './edit.ts';
import { MAX_FILE_BYTES, MEMORY_PATH, parseSections, sectionOf, type Sections } from './format.ts';

/** Whoever has not taken it back by then has forgotten it, and is to find the memory's file in its place again. */
const MOST_MS = 30 * 24 * 60 * 60 * 1000;
const NOTED = 'memory.json';

/** The memory as it goes on, and as it was when the stash took it. */
const Aside = z.object({ text: z.string(), stashed: z.string() });
type Aside = z.infer<typeof Aside>;

const Noted = z.object({
  /** When the file was last seen in its place. An older stash has not taken it away since: the user may have deleted it. */
  seenAt: z.number(),
  aside: Aside.nullable(),
});
type Noted = z.infer<typeof Noted>;

const asInGit = (text: string) => text.replaceAll('\r\n', '\n');

/** What a stash since then has taken from a project whose memory file now says `text`; null when that is no stash's doing. */
const takenFrom = async (workspace: string, text: string, since: number): Promise<string | null> => {
  const look = (args: string[], input = '') =>
    lookWithGit(workspace, args, { maxOutput: MAX_FILE_BYTES, input }).catch(() => ''); // there is no stash, or no file
  const read = async (blob: string) => (blob ? asInGit(await look(['cat-file', 'blob', blob])) : '');
  const seconds = Math.floor(Math.max(since, Date.now() - MOST_MS) / 1000);
  const stashes = await look(['log', '-g', `--since=${seconds}`, '--format=%H %P', 'refs/stash', '--']);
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
const catchUp = (text: string, { text: other, stashed: before }: Aside): string => {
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
  #place: Promise<string> | undefined;

  constructor(workspace: string) {
    this.#workspace = workspace;
  }

  /**
   * The whole memory, for what its file says. With `stashed`, that has to stay as it is; otherwise `isBack` tells whether
   * it lacks what was written aside.
   */
  async complete(text: string): Promise<{ text: string; stashed: string | null; isBack: boolean }> {
    const { seenAt, aside } = await this.#read();
    const stashed = seenAt > 0 ? await takenFrom(this.#workspace, text, seenAt) : null;
    const current = stashed ?? text;
    return { text: aside ? catchUp(current, aside) : current, stashed, isBack: aside !== null && stashed === null };
  }

  async keep(aside: Aside): Promise<void> {
    const { seenAt } = await this.#read();
    await this.#save({ seenAt, aside });
  }

  /** The file lies in its place, and lacks nothing. */
  async seen(): Promise<void> {
    await this.#save({ seenAt: Date.now(), aside: null }).catch(() => {}); // where git can't write, it can't stash either
  }

  async #read(): Promise<Noted> {
    const file = this.#folder().then((folder) => readFile(join(folder, NOTED), 'utf8'));
    const text = await file.catch(() => ''); // there may be no git
    // One that a power cut has damaged must not keep anybody from the memory itself.
    return Noted.safeParse(parseObject(text)).data ?? { seenAt: 0, aside: null };
  }

  async #save(noted: Noted): Promise<void> {
    const folder = await this.#folder();
    await mkdir(folder, { recursive: true });
    await writeFile(join(folder, 'new.json'), JSON.stringify(noted), { flush: noted.aside !== null }); // the only copy
    await rename(join(folder, 'new.json'), join(folder, NOTED));
  }

  /** In git's own. A repository can hold several projects. */
  #folder(): Promise<string> {
    const ask = async (what: string) => (await lookWithGit(this.#workspace, ['rev-parse', what])).slice(0, -1);
    this.#place ??= Promise.all([ask('--absolute-git-dir'), ask('--show-prefix')]).then(([gitFolder, prefix]) =>
      join(gitFolder, 'evu-memory', prefix),
    );
    return this.#place;
  }
}
