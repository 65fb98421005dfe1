import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { foldAskGrantRows } from '@halvek/shared/domain/bot/grant';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { z } from 'zod';
import type { StateRepository } from '../core/repository.ts';
import { completeCredentials, type ServiceCredentials } from '../settings/credentials.ts';
import { defaultSnapshot } from '../settings/defaults.ts';
import { mergeSettings } from '../settings/merge.ts';
import type { Damaged } from './damaged.ts';
import { ALL_TABLES, parseStored, type Table } from './rows.ts';
import { mapSettingsSecrets, type SealedTexts } from './secrets.ts';

export const JSON_FILE = 'state.json';

/** The state in a parsed file of any version. Entries that are no valid records are left out and reported. */
export const readState = (stored: unknown, texts: SealedTexts): { snapshot: AppSnapshot; damaged: Damaged[] } => {
  const state = z.record(z.string(), z.unknown()).safeParse(stored).data ?? {};
  const damaged: Damaged[] = [];
  const setAside = (table: string, key: string, value: unknown, reason: string) =>
    damaged.push({ table, key, text: JSON.stringify(value), reason });

  const listOf = (name: string): unknown[] => {
    const value = state[name] ?? [];
    if (Array.isArray(value)) return value;
    setAside(name, '', value, 'not a list');
    return [];
  };
  const fold = foldAskGrantRows(listOf('bots'), listOf('botGrants'));
  const entriesOf = ({ list }: Table) =>
    list === 'bots' ? fold.bots : list === 'botGrants' ? fold.grants : listOf(list);
  const parse = (table: Table) =>
    entriesOf(table).flatMap((entry, index) => {
      const { success, data, error } = table.record.safeParse(entry);
      if (success) return [table.secrets ? table.secrets(data, texts.open) : data];
      setAside(table.name, String(index), entry, z.prettifyError(error));
      return [];
    });

  const invalid: string[] = [];
  const settings = mergeSettings(state.settings, (key) => invalid.push(key));
  if (invalid.length > 0) setAside('meta', 'settings', state.settings, `invalid: ${invalid.join(', ')}`);
  return {
    snapshot: {
      ...defaultSnapshot(),
      ...Object.fromEntries(ALL_TABLES.map((table) => [table.list, parse(table)])),
      settings: mapSettingsSecrets(settings, texts.open),
      activeWorkspaceId: typeof state.activeWorkspaceId === 'string' ? state.activeWorkspaceId : null,
      onboarded: state.onboarded === true,
    },
    damaged,
  };
};

/** What a state that was cut short says up to its last whole record. */
export const parseBeginning = (text: string): unknown => {
  const open: string[] = [];
  let [isQuoted, end, closing] = [false, 0, ''];
  for (const { 0: mark, index } of text.matchAll(/\\.|["{}[\],]/gs)) {
    if (mark === '"') isQuoted = !isQuoted;
    if (isQuoted) continue;
    if (mark === '{') open.unshift('}');
    else if (mark === '[') open.unshift(']');
    const isClosed = mark === '}' || mark === ']';
    if (isClosed) open.shift();
    if (!isClosed && mark !== ',') continue;
    if (open.length <= 2) [end, closing] = [index + Number(isClosed), open.join('')]; // further in, it is part of a record
    if (open.length === 0) break; // what follows is the rest of a longer file
  }
  return parseStored(text.slice(0, end) + closing);
};

/** Undefined when there is no such file. Any other failure is passed on: the file must not count as empty. */
export const readIfPresent = (file: string): string | undefined => {
  try {
    return readFileSync(file, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
};

/** A crash leaves the old file or the new one, never half of it. Only its owner can read it. */
export const writeWhole = (file: string, text: string): void => {
  writeFileSync(`${file}.tmp`, text, { mode: 0o600, flush: true });
  renameSync(`${file}.tmp`, file);
};

/** The whole state in one readable file, for development. It keeps no bot messages, harnesses or journeys. */
export class JsonFileRepository implements StateRepository {
  readonly #file: string;
  readonly #texts: SealedTexts;
  serviceCredentials: ServiceCredentials = completeCredentials(null);

  constructor(folder: string, texts: SealedTexts) {
    this.#file = path.join(folder, JSON_FILE);
    this.#texts = texts;
  }

  async load(): Promise<AppSnapshot> {
    const text = readIfPresent(this.#file);
    if (text === undefined) return defaultSnapshot();
    const stored = parseStored(text);
    const { snapshot, damaged } = readState(stored ?? parseBeginning(text), this.#texts);
    if (stored === undefined || damaged.length > 0) {
      const copy = `${this.#file}.damaged`;
      console.error(`[state] some of ${this.#file} could not be read; a copy is kept as ${copy}`);
      writeWhole(copy, text);
    }
    return snapshot;
  }

  save(snapshot: AppSnapshot): void {
    const sealed = ALL_TABLES.flatMap((table) =>
      table.secrets ? [[table.list, snapshot[table.list].map((row) => table.secrets?.(row, this.#texts.seal))]] : [],
    );
    const settings = mapSettingsSecrets(snapshot.settings, this.#texts.seal);
    mkdirSync(path.dirname(this.#file), { recursive: true, mode: 0o700 });
    writeWhole(this.#file, JSON.stringify({ ...snapshot, ...Object.fromEntries(sealed), settings }, null, 2));
  }
}
