import { type FSWatcher, watch } from 'node:fs';
import path from 'node:path';
import { segmentsOf, SKIPPED_DIRS } from '../../project/files/confine.ts';

/** From the first change; later ones do not extend it. */
const FS_DEBOUNCE_MS = 300;

const isSkipped = (relPath: string) => segmentsOf(relPath).some((name) => SKIPPED_DIRS.includes(name));

/** Tells which files of one project have changed, many at a time. */
export class WorkspaceWatcher {
  readonly #onChanged: (paths: string[]) => void;
  readonly #waiting = new Set<string>();
  #root: string | null = null;
  #watcher: FSWatcher | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(onChanged: (paths: string[]) => void) {
    this.#onChanged = onChanged;
  }

  /** null ends the watch. */
  aim(root: string | null): void {
    if (root === this.#root) return;
    this.#root = root;
    this.#watcher?.close();
    this.#take(); // paths of another project
    if (root === null) return;
    try {
      // Without `ignore`, the app stands still while node_modules is walked: 304 ms against 28 ms on this project.
      const watcher = watch(root, { recursive: true, persistent: false, ignore: isSkipped }, (_event, file) => {
        if (file && !isSkipped(file)) this.#note(file.replaceAll(path.sep, '/'));
      });
      this.#watcher = watcher.on('error', () => {
        watcher.close();
        if (this.#watcher === watcher) this.#root = null; // the next aim starts a new one
      });
    } catch (error) {
      console.warn(`[saas-bridge] changes in ${root} are not announced:`, error);
    }
  }

  #note(file: string): void {
    this.#waiting.add(file);
    this.#timer ??= setTimeout(() => this.#onChanged(this.#take()), FS_DEBOUNCE_MS).unref();
  }

  #take(): string[] {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const paths = [...this.#waiting].sort();
    this.#waiting.clear();
    return paths;
  }
}
