import { artifactStore } from './artifacts.ts';
import { blockStore } from './blocks.ts';
import { briefingStore, type OnSaved } from './briefings.ts';
import { Connection } from './connection.ts';
import type { ContextStore } from './contract.ts';
import { episodeStore } from './episodes.ts';
import { eventStore } from './events.ts';
import { factStore } from './facts.ts';
import { fileGraphStore } from './fileGraph.ts';
import { fullTextStore } from './fullText.ts';
import { openContextFile } from './open.ts';
import { retrievalStore } from './retrieval.ts';
import { statisticsStore } from './statistics.ts';
import { upkeepStore } from './upkeep.ts';

const storeOn = (file: Connection, onSaved: OnSaved = () => {}) => {
  const store = {
    ...factStore(file),
    ...episodeStore(file),
    ...artifactStore(file),
    ...blockStore(file),
    ...fileGraphStore(file),
    ...fullTextStore(file),
    ...briefingStore(file, onSaved),
    ...eventStore(file),
    ...statisticsStore(file),
    ...retrievalStore(file),
    ...upkeepStore(file),
    /** There is no file to work on, and will be none. */
    get degraded() {
      return file.reason !== null;
    },
    close: () => file.close(),
  };
  store satisfies ContextStore;
  return store;
};

/** The store on `context.db`. */
export type SqliteContextStore = ReturnType<typeof storeOn>;

export const SqliteContextStore = {
  /** Never fails: a store that cannot open its file is degraded, and its status says why. */
  open(path: string, now: () => number = Date.now, onSaved?: OnSaved): SqliteContextStore {
    try {
      return storeOn(new Connection(openContextFile(path), path, now), onSaved);
    } catch (error) {
      return storeOn(new Connection({ reason: (error as Error).message }, path, now));
    }
  },

  /** A store that opens no file. */
  degraded: (reason: string): SqliteContextStore => storeOn(new Connection({ reason }, null, Date.now)),
};
