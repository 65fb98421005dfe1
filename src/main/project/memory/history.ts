/** The earlier versions of a project's memory, from the project's own git history. */
import type { ProjectMemoryCommit, ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { git } from '../git.ts';
import { MEMORY_PATH, toTree } from './format.ts';

export class ProjectMemoryHistoryService {
  readonly #workspace: string;

  constructor(workspace: string) {
    this.#workspace = workspace;
  }

  /** Newest first; empty when there is no history to read. */
  async history(limit = 50): Promise<ProjectMemoryCommit[]> {
    const log = await git(this.#workspace, 'log', '--follow', '--format=%H|%cI|%s', '--', MEMORY_PATH).catch(() => '');
    const commits: ProjectMemoryCommit[] = [];
    for (const line of log.split('\n').slice(0, limit)) {
      const [, hash, date, message] = /^([^|]+)\|([^|]+)\|(.*)$/.exec(line.trim()) ?? [];
      if (!hash || !date || message === undefined) continue;
      const { sections } = await this.readAt(hash);
      const itemsCount = sections.reduce((sum, { items, archived }) => sum + items.length + archived.length, 0);
      commits.push({ hash, date, message, sectionsCount: sections.length, itemsCount });
    }
    return commits;
  }

  async readAt(hash: string): Promise<ProjectMemoryTree> {
    if (hash.startsWith('-')) return toTree(''); // git would take it for an option
    // "./" counts from the workspace, which may be a subfolder of the repository.
    return toTree(await git(this.#workspace, 'show', `${hash}:./${MEMORY_PATH}`).catch(() => ''));
  }
}
