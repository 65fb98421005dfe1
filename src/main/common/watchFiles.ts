import { existsSync, type FSWatcher, watch } from 'node:fs';
import { basename, dirname } from 'node:path';

/** Installers and logins write several files in a row. */
const SETTLE_MS = 500;

/** A folder that is there, and the name in it by which the file, or the way to it, would come. */
const nearest = (file: string): { folder: string; name: string } => {
  const folder = dirname(file);
  return existsSync(folder) || folder === file ? { folder, name: basename(file) } : nearest(folder);
};

/**
 * Tells when one of the files comes, changes or goes, also where their folder is yet to be made. The system reports it:
 * until then, nothing is read. Answers how to stop.
 */
export const watchFiles = (files: () => readonly string[], onChange: () => void): (() => void) => {
  let watchers: FSWatcher[] = [];
  let timer: NodeJS.Timeout | undefined;

  const stop = () => {
    clearTimeout(timer);
    timer = undefined;
    for (const watcher of watchers) watcher.close();
    watchers = [];
  };
  const begin = () => {
    stop();
    const places = Map.groupBy(files().map(nearest), ({ folder }) => folder);
    for (const [folder, found] of places) {
      const names = new Set([basename(folder), ...found.map(({ name }) => name)]); // the folder itself can go
      try {
        const watcher = watch(folder, { persistent: false }, (_, name) => {
          if (name === null || names.has(name)) timer ??= setTimeout(heard, SETTLE_MS).unref();
        });
        watchers.push(watcher.on('error', () => {}));
      } catch {
        // Not ours to read, or the system watches too much already: whoever needs to know looks for himself.
      }
    }
  };
  const heard = () => {
    begin(); // first, so that nothing comes unheard while the caller looks
    onChange();
  };
  begin();
  return stop;
};
