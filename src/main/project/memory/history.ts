/** The earlier versions of a project's memory, from the project's own git history. */
import { setImmediate as pause } from 'node:timers/promises';
import type { ProjectMemoryCommit, ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { lookWithGit } from '../git.ts';
import { isTooLarge, MAX_FILE_BYTES, MEMORY_PATH, toTree } from './format.ts';

/** Commits and merges among which the versions are searched: the whole of a long history would take minutes. */
const LOOKED_THROUGH = 2000;

/** Characters: more than the default number of versions have together. */
const MAX_OUTPUT = 50 * MAX_FILE_BYTES;

const treeOf = (text = ''): ProjectMemoryTree => toTree(isTooLarge(text) ? '' : text);

export class ProjectMemoryHistoryService {
  readonly #workspace: string;

  constructor(workspace: string) {
    this.#workspace = workspace;
  }

  /** Newest first; empty when there is no history to read. */
  async history(limit = 50): Promise<ProjectMemoryCommit[]> {
    const shown = [`-${LOOKED_THROUGH}`, '--follow', '-c', '--raw', '--no-abbrev', '--format=%x00%H|%cI|%s'];
    const log = await this.#git('log', ...shown, '--', MEMORY_PATH);
    const versions = log.split('\0').flatMap((entry) => {
      const [, hash, date, message] = /^([^|]+)\|([^|]+)\|(.*)/.exec(entry) ?? [];
      const blob = /^:.* (?!0+ )([\da-f]+) [A-Z]+\d*\t/m.exec(entry)?.[1]; // all zeros once the file is deleted
      const isOfTheFile = /^:/m.test(entry); // git lists every merge, also of work that has left the file alone
      return hash && date && message !== undefined && isOfTheFile ? [{ blob, commit: { hash, date, message } }] : [];
    });
    versions.splice(limit);
    const texts = await this.#read(versions.flatMap(({ blob, commit }) => (blob ? [[blob, commit.hash]] : [])));
    const commits: ProjectMemoryCommit[] = [];
    for (const { blob, commit } of versions) {
      const { sections } = treeOf(texts.get(blob ?? ''));
      const itemsCount = sections.reduce((sum, { items, archived }) => sum + items.length + archived.length, 0);
      commits.push({ ...commit, sectionsCount: sections.length, itemsCount });
      await pause(); // all of them at once could take half a second
    }
    return commits;
  }

  async readAt(hash: string): Promise<ProjectMemoryTree> {
    if (hash.startsWith('-')) return toTree(''); // git would take it for an option
    // "./" counts from the workspace, which may be a subfolder of the repository.
    return treeOf(await this.#git('show', `${hash}:./${MEMORY_PATH}`));
  }

  /** All in one run of git: 50 runs take seconds on a busy machine. Behind each blob its commit is shown, as a NUL. */
  async #read(blobs: string[][]): Promise<Map<string, string>> {
    if (blobs.length === 0) return new Map();
    const texts = await this.#git('show', '-s', '--format=%x00', ...blobs.flat());
    if (texts) return new Map(texts.split('\0\n').map((text, place) => [blobs[place]?.[0] ?? '', text]));
    const apart = new Map<string, string>(); // one that is far too large must not cost the others
    for (const [blob = ''] of blobs) apart.set(blob, await this.#git('show', blob));
    return apart;
  }

  #git(...args: string[]): Promise<string> {
    return lookWithGit(this.#workspace, args, { maxOutput: MAX_OUTPUT }).catch(() => '');
  }
}
