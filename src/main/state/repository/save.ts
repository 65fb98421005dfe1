import type { DatabaseSync, StatementSync } from 'node:sqlite';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { Dirty } from '../core/domains.ts';
import { ALL_STATE_DOMAINS } from '../core/domains.ts';
import type { ServiceCredentials } from '../settings/credentials.ts';
import { type Table, TABLES } from './rows.ts';
import { mapSettingsSecrets, type SealedTexts } from './secrets.ts';

/** Writes what is dirty. The caller has opened a transaction. */
export class SnapshotWriter {
  readonly #db: DatabaseSync;
  readonly #texts: SealedTexts;
  readonly #upserts = new Map<Table, StatementSync>();

  constructor(db: DatabaseSync, texts: SealedTexts) {
    this.#db = db;
    this.#texts = texts;
  }

  write(snapshot: AppSnapshot, credentials: ServiceCredentials, dirty: 'all' | Dirty): void {
    for (const domain of ALL_STATE_DOMAINS) {
      const rows = dirty === 'all' ? 'all' : dirty.get(domain);
      if (!rows) continue;
      if (domain === 'meta') this.#writeMeta(snapshot, credentials);
      else for (const table of TABLES[domain]) this.#writeTable(table, snapshot[table.list], rows);
    }
  }

  #writeTable(table: Table, records: readonly object[], rows: 'all' | ReadonlySet<string>): void {
    if (rows === 'all') {
      this.#db.exec(`DELETE FROM ${table.name}`);
      for (const record of records) this.#upsert(table, record);
      return;
    }
    const gone = new Set(rows);
    for (const record of records) {
      if (gone.size === 0) break;
      if (gone.delete((record as { id: string }).id)) this.#upsert(table, record);
    }
    for (const id of gone) this.#db.prepare(`DELETE FROM ${table.name} WHERE id = ?`).run(id);
  }

  #upsert(table: Table, record: object): void {
    const cells = table.cells(table.secrets ? table.secrets(record, this.#texts.seal) : record);
    let statement = this.#upserts.get(table);
    if (!statement) {
      const columns = Object.keys(cells);
      // Unlike a replacement, an update keeps the row's place in the stored order.
      statement = this.#db.prepare(
        `INSERT INTO ${table.name} (${columns.join(', ')}) VALUES (${columns.map((column) => `:${column}`).join(', ')})
         ON CONFLICT (${table.key.join(', ')}) DO UPDATE SET ${columns.map((column) => `${column} = excluded.${column}`).join(', ')}`,
      );
      this.#upserts.set(table, statement);
    }
    statement.run(cells);
  }

  #writeMeta(snapshot: AppSnapshot, credentials: ServiceCredentials): void {
    const values = {
      settings: mapSettingsSecrets(snapshot.settings, this.#texts.seal),
      activeWorkspaceId: snapshot.activeWorkspaceId,
      onboarded: snapshot.onboarded,
      closedPanes: snapshot.closedPanes,
      serviceCredentials: { ...credentials, key: this.#texts.seal(credentials.key, 'serviceCredentials') },
    };
    const put = this.#db.prepare(
      'INSERT INTO meta (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value',
    );
    for (const [key, value] of Object.entries(values)) put.run(key, JSON.stringify(value));
  }
}
