/** What agents have learned about a project, in a file of the project. */
import { readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { folderWithin, isWithin } from '../../common/folderWithin.ts';
import { inTurn } from '../../common/inTurn.ts';
import { writeSections } from './edit.ts';
import {
  factKey,
  isListItem,
  isTooLarge,
  MAX_FILE_BYTES,
  MAX_LINES,
  MEMORY_PATH,
  parseSections,
  sectionOf,
  summarizeSections,
  toItems,
  toTree,
  type Sections,
} from './format.ts';
import { type KnownFacts, replaceRecent } from './known.ts';
import { MemoryBesideStash } from './stash.ts';
import { say } from './texts.ts';

export const MAX_RECENT_SECTION_CHARS = 20_000;

type Listener = (tree: ProjectMemoryTree) => void;
type Entry = { section: string; content: string };

export class ProjectMemoryService {
  readonly #workspace: string;
  readonly #file: string;
  readonly #besideStash: MemoryBesideStash;
  readonly #listeners = new Set<Listener>();

  constructor(workspace: string) {
    this.#workspace = workspace;
    this.#file = join(workspace, MEMORY_PATH);
    this.#besideStash = new MemoryBesideStash(workspace);
  }

  /** Empty without a file. Fails when it cannot be read: nobody may take a project for new that only seems so. */
  async read(): Promise<string> {
    return inTurn(this.#file, async () => (await this.#load()).text);
  }

  async readTree(): Promise<ProjectMemoryTree> {
    return toTree(await this.read());
  }

  async summary(maxCharsPerSection = 500): Promise<string> {
    return summarizeSections(parseSections(await this.read()), maxCharsPerSection);
  }

  /** Told of each change that this service makes, and by `announce`. Gives back how to stop. */
  onChange(listener: Listener): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Tells what the file says now: a person, or a pull, may have changed it. Fails when it cannot be read. */
  announce(): Promise<void> {
    return inTurn(this.#file, async () => {
      const { text, stashed, isBack } = await this.#load();
      if (isBack) return this.#write(text, null);
      if (text && stashed === null) await this.#besideStash.seen();
      this.#tell(text);
    });
  }

  /**
   * Adds recent learnings, or puts them in place of the others. The oldest make way when there are too many. With `known`,
   * what is new to their author stays as it is, and they are told.
   */
  async note({ section, content, replace = false, known }: Entry & { replace?: boolean; known?: KnownFacts }) {
    let gone: string[] = [];
    const result = await this.#change((sections) => {
      const target = sectionOf(sections, section);
      const items = toItems(content);
      const all = [...sections.values()].flatMap(({ recent, archived }) => [...recent, ...archived]);
      const { lines, unread, removed } = replace
        ? replaceRecent(target.recent, items, { known, all })
        : { lines: [...target.recent, ...items], unread: [], removed: [] };
      let length = lines.join('\n').length;
      const truncated = length > MAX_RECENT_SECTION_CHARS;
      const recent = lines.filter((line, place) => {
        const isKept = length <= MAX_RECENT_SECTION_CHARS || place === lines.length - 1 || !isListItem(line);
        if (!isKept) length -= line.length + 1;
        return isKept;
      });
      const kept = new Set(recent.map(factKey));
      const stands = (line: string) => kept.has(factKey(line));
      gone = [...target.recent, ...items].filter((line) => !stands(line));
      target.recent = recent;
      const toTell = known && { unread: unread.filter(stands), removedSince: removed };
      return { ok: true, truncated, ...toTell } as const;
    });
    known?.add([content, ...(result.unread ?? [])].join('\n'));
    known?.drop(gone); // who writes one of these again, means it
    return result;
  }

  /** Keeps facts until somebody forgets them. Recent lines that say the same move. */
  async archive({ section, content }: Entry) {
    return this.#change((sections) => {
      const target = sectionOf(sections, section);
      const archived = new Set(target.archived.map(factKey));
      const items = toItems(content);
      const moved = new Set(items.map(factKey));
      target.recent = target.recent.filter((line) => !moved.has(factKey(line)));
      for (const item of items) {
        const key = factKey(item);
        if (!archived.has(key)) target.archived.push(item);
        archived.add(key);
      }
      return { ok: true } as const;
    });
  }

  async forget({ section, content }: Entry) {
    return this.#change((sections) => {
      const target = sections.get(section);
      const keys = new Set(toItems(content).map(factKey));
      const kept = target?.archived.filter((line) => !keys.has(factKey(line))) ?? [];
      const removed = (target?.archived.length ?? 0) - kept.length;
      if (target) target.archived = kept;
      return { ok: true, removed } as const;
    });
  }

  async #load() {
    return this.#besideStash.complete(await this.#readFile());
  }

  async #readFile(): Promise<string> {
    try {
      const info = await stat(this.#file);
      if (!info.isFile() || !(await isWithin(this.#workspace, this.#file))) {
        throw new Error(say('notOfProject', { file: this.#file }));
      }
      if (info.size > MAX_FILE_BYTES) throw this.#tooLarge();
      const text = await readFile(this.#file, 'utf8');
      if (isTooLarge(text)) throw this.#tooLarge();
      return text;
    } catch (error) {
      // Any other failure must not look like an empty memory: the next write would replace the file.
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
      throw error;
    }
  }

  #tooLarge(): Error {
    return new Error(say('tooLarge', { file: this.#file, kilobytes: MAX_FILE_BYTES / 1024, lines: MAX_LINES }));
  }

  #change<Result extends { ok: true; removed?: number }>(change: (sections: Sections) => Result): Promise<Result> {
    return inTurn(this.#file, async () => {
      const { text, stashed } = await this.#load();
      const sections = parseSections(text);
      const result = change(sections);
      if (result.removed !== 0) await this.#write(writeSections(text, sections, new Date()), stashed);
      return result;
    });
  }

  async #write(text: string, stashed: string | null): Promise<void> {
    if (isTooLarge(text)) throw this.#tooLarge(); // or it could not be read any more
    if (stashed === null) await this.#writeFile(text);
    else await this.#besideStash.keep({ text, stashed });
    this.#tell(text);
  }

  async #writeFile(text: string): Promise<void> {
    const temporary = join(await folderWithin(this.#workspace, '.evu', 'memory'), 'PROJECT.md.tmp');
    await rm(temporary, { force: true });
    await writeFile(temporary, text, { flag: 'wx' }); // never through a link that lies there
    await rename(temporary, this.#file);
    await this.#besideStash.seen();
  }

  #tell(text: string): void {
    const tree = toTree(text);
    for (const listener of this.#listeners) {
      try {
        listener(tree);
      } catch (error) {
        console.error('[projectMemory] a listener failed:', error);
      }
    }
  }
}
