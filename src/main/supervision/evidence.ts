/** Takes the files that executors leave in `.evu/evidence` of their folder, and puts them on the cards that they show. */
import { type FSWatcher, watch } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import path from 'node:path';
import { type BoardAttachment, MAX_BOARD_ATTACHMENT_BYTES } from '@halvek/shared/domain/board';
import type { Pane } from '@halvek/shared/domain/pane';
import { isWithin } from '../common/folderWithin.ts';
import { inTurn } from '../common/inTurn.ts';
import { sourceOf } from '../state/board/evidence.ts';
import type { StateView } from '../state/index.ts';
import { evidenceOwner } from './evidenceOwner.ts';
import { say } from './texts.ts';

export const EVIDENCE_EXTENSIONS: readonly string[] =
  '.png .jpg .jpeg .webp .log .txt .json .md .html .zip .webm'.split(' ');
/** After the last change, so that a burst of screenshots is looked at once. */
export const DEBOUNCE_MS = 500;
/** How often a folder is looked for that does not exist yet. */
export const APPEAR_POLL_MS = 2000;
/** The folder itself and three levels below it. */
export const MAX_SCAN_DEPTH = 4;

interface EvidencePorts {
  snapshot(): Pick<StateView, 'panes' | 'boardCards' | 'missions'>;
  attach(cardId: string, file: string, title: string, actor: string): Promise<BoardAttachment>;
  attachToMission(missionId: string, file: string, title: string): Promise<unknown>;
  note(cardId: string, note: string, actor: string): unknown;
}

interface Watch {
  watcher: FSWatcher | null;
  /** Tells the folder from one that was later made in its place; null while there is none. */
  identity: string | null;
  debounce?: NodeJS.Timeout;
}

/** The executors of a mission share one folder, so a folder is watched, not a pane. */
export class EvidenceWatcher {
  readonly #ports: EvidencePorts;
  readonly #watches = new Map<string, Watch>();
  /** The version of each file that was dealt with. */
  readonly #seen = new Map<string, string>();
  #poll: NodeJS.Timeout | undefined;

  constructor(ports: EvidencePorts) {
    this.#ports = ports;
  }

  /** Call it whenever panes may have opened or closed. */
  sync(): void {
    const folders = new Set(this.#panes().map(evidenceFolder));
    for (const folder of this.#watches.keys()) if (!folders.has(folder)) this.#unwatch(folder);
    for (const folder of folders) {
      if (this.#watches.has(folder)) continue;
      this.#watches.set(folder, { watcher: null, identity: null });
      void this.#look(folder);
    }
  }

  stop(): void {
    for (const folder of this.#watches.keys()) this.#unwatch(folder);
    clearInterval(this.#poll);
    this.#poll = undefined;
  }

  #panes(): Readonly<Pane>[] {
    return this.#ports
      .snapshot()
      .panes.filter(
        ({ closedAt, cwd, engine }) => closedAt === null && cwd && engine !== 'maestro' && engine !== 'halvek',
      );
  }

  #unwatch(folder: string): void {
    const { watcher, debounce } = this.#watches.get(folder)!;
    clearTimeout(debounce);
    watcher?.close();
    this.#watches.delete(folder);
  }

  /** Deals with what is new in the folder, and sees to it that the next change is heard of. */
  async #look(folder: string): Promise<void> {
    try {
      await inTurn(folder, async () => {
        const identity = await identityOf(folder);
        const watched = this.#watches.get(folder);
        if (!watched) return;
        // A deleted folder ends its watch without a word, also when another one has taken its place.
        if (watched.identity !== identity || !watched.watcher) this.#listen(folder, watched, identity);
        if (identity) for (const file of await filesIn(folder)) await this.#consider(folder, file);
      });
    } catch (error) {
      console.error(`[evidence] ${folder}:`, error);
    }
    this.#pollMissing();
  }

  #listen(folder: string, watched: Watch, identity: string | null): void {
    watched.watcher?.close();
    Object.assign(watched, { watcher: null, identity });
    if (!identity) return;
    try {
      const watcher = watch(folder, { recursive: true, persistent: false }, () => this.#changed(folder));
      watcher.on('error', () => {
        if (watched.watcher !== watcher) return;
        watcher.close();
        watched.watcher = null;
        this.#pollMissing();
      });
      watched.watcher = watcher;
      console.info(`[evidence] watching ${folder}`);
    } catch {} // out of watches, perhaps: the folder is then looked through with each poll
  }

  #changed(folder: string): void {
    const watched = this.#watches.get(folder);
    if (!watched) return;
    clearTimeout(watched.debounce);
    watched.debounce = setTimeout(() => void this.#look(folder), DEBOUNCE_MS).unref();
  }

  /** Runs only while a folder has no watch. */
  #pollMissing(): void {
    const missing = () => [...this.#watches].filter(([, { watcher }]) => !watcher);
    if (missing().length === 0) {
      clearInterval(this.#poll);
      this.#poll = undefined;
    } else {
      this.#poll ??= setInterval(() => {
        for (const [folder] of missing()) void this.#look(folder);
      }, APPEAR_POLL_MS).unref();
    }
  }

  async #consider(folder: string, file: string): Promise<void> {
    if (!EVIDENCE_EXTENSIONS.includes(path.extname(file).toLowerCase())) return;
    const info = await stat(file).catch(() => null);
    if (!info?.isFile() || info.size === 0) return;
    if (info.size > MAX_BOARD_ATTACHMENT_BYTES) {
      console.warn(`[evidence] skipped ${file}: ${info.size} bytes is above the attachment cap`);
      return;
    }
    const version = sourceOf(file, info);
    if (this.#seen.get(file) === version) return;

    const isFirst = !this.#seen.has(file);
    this.#seen.set(file, version);
    const { boardCards, missions } = this.#ports.snapshot();
    const has = (files: readonly BoardAttachment[]) => files.some(({ source }) => source === version);
    const kept = [...boardCards.flatMap(({ attachments }) => attachments), ...missions.flatMap((one) => one.evidence)];
    // Since before a restart, or by its agent itself.
    if (isFirst && (has(kept) || (await isWithoutSource(kept, path.basename(file), info.size)))) return;
    const panes = this.#panes().filter((pane) => evidenceFolder(pane) === folder);
    const owner = evidenceOwner(path.relative(folder, file), panes, boardCards);
    if (!owner) return;
    const known = new Set(kept.map(({ id }) => id));
    if ('missionId' in owner) return this.#attach(file, folder, [owner.missionId], known);
    const cards = owner.cards.filter(({ attachments }) => !has(attachments)).map(({ id }) => id);
    return this.#attach(file, folder, cards, known, owner.actor);
  }

  /** Without an `actor`, the file is the mission's. A copy that is `known` has only grown: its card has heard of it. */
  async #attach(
    file: string,
    folder: string,
    ownerIds: readonly string[],
    known: ReadonlySet<string>,
    actor?: string,
  ): Promise<void> {
    const name = path.basename(file);
    const title = say('evidenceTitle', { file: name });
    const place = path.relative(folder, file).replaceAll(path.sep, '/');
    for (const id of ownerIds) {
      try {
        if (actor === undefined) await this.#ports.attachToMission(id, file, title);
        else {
          const copy = await this.#ports.attach(id, file, title, actor);
          if (!known.has(copy.id)) this.#ports.note(id, say('evidenceNote', { file: place }), actor);
        }
        console.info(`[evidence] attached ${name} to ${actor ? `cards of ${actor}` : `mission ${id}`}`);
      } catch (error) {
        this.#seen.set(file, ''); // tried again with the next change; the cards that have it are left out then
        console.error(`[evidence] ${file}: ${error instanceof Error ? error.message : String(error)}`);
      }
    }
  }
}

/** Earlier versions did not write down where a copy came from: its name and size tell it. */
const isWithoutSource = async (kept: readonly BoardAttachment[], name: string, size: number): Promise<boolean> => {
  const alike = kept.filter(({ source, title }) => source === undefined && title.endsWith(`: ${name}`));
  const copies = await Promise.all(alike.map((copy) => stat(copy.path).catch(() => null)));
  return copies.some((copy) => copy?.size === size);
};

const evidenceFolder = ({ cwd }: Pick<Pane, 'cwd'>): string => path.join(cwd, '.evu', 'evidence');

/** The number of a deleted folder is soon given to another, so its birth counts, too. */
const identityOf = async (folder: string): Promise<string | null> => {
  const info = await stat(folder).catch(() => null);
  // A cloned project may hold a link to the person's own files in its place.
  if (!info || !(await isWithin(path.resolve(folder, '../..'), folder))) return null;
  return info.isDirectory() ? `${info.ino}:${info.birthtimeMs}` : null;
};

/** Links are left out: they may lead anywhere. What can't be read holds no files. */
const filesIn = async (folder: string, depth = MAX_SCAN_DEPTH): Promise<string[]> => {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const within = (kind: 'isFile' | 'isDirectory') =>
    entries.filter((entry) => entry[kind]()).map(({ name }) => path.join(folder, name));
  if (depth === 1) return within('isFile');
  const deeper = await Promise.all(within('isDirectory').map((inner) => filesIn(inner, depth - 1)));
  return [...within('isFile'), ...deeper.flat()];
};
