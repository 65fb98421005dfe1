/** The process of `rebuildApart`, with its own connection to the file. It stops when told to, or when the app has gone. */
import { Connection } from '../store/connection.ts';
import { episodeStore } from '../store/episodes.ts';
import { factStore } from '../store/facts.ts';
import { fileGraphStore } from '../store/fileGraph.ts';
import { openContextFile } from '../store/open.ts';
import { defaultGit } from './gitPaths.ts';
import { rebuildHere, type Rebuilt } from './rebuild.ts';

const [dbPath, workspaceId, workspacePath] = process.argv.slice(2) as [string, string, string];
const stopped = new AbortController();
process.once('message', () => stopped.abort());
process.once('disconnect', () => stopped.abort());

const rebuild = async (): Promise<Rebuilt> => {
  const file = new Connection(openContextFile(dbPath), dbPath, Date.now);
  try {
    const task = { workspaceId, workspacePath };
    const store = { ...fileGraphStore(file), ...factStore(file), ...episodeStore(file) };
    return { head: await rebuildHere(store, defaultGit)(task, stopped.signal) };
  } catch (error) {
    return { failure: (error as Error).message };
  } finally {
    file.close();
  }
};

const rebuilt = await rebuild();
if (process.connected) process.send!(rebuilt, () => process.disconnect?.());
