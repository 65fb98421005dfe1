/** The thread of `rebuildOnThread`, with its own connection to the file. Whatever it is told, it stops. */
import { parentPort, workerData } from 'node:worker_threads';
import { Connection } from '../store/connection.ts';
import { fileGraphStore } from '../store/fileGraph.ts';
import { openContextFile } from '../store/open.ts';
import { defaultGit } from './gitPaths.ts';
import { rebuildHere } from './rebuild.ts';

const { dbPath, ...task } = workerData;
const stopped = new AbortController();
parentPort!.once('message', () => stopped.abort());

const file = new Connection(openContextFile(dbPath), dbPath, Date.now);
try {
  const rebuild = rebuildHere(fileGraphStore(file), defaultGit);
  parentPort!.postMessage(await rebuild(task, stopped.signal));
} finally {
  file.close();
  parentPort!.close();
}
