import type { DatabaseSync, SQLInputValue, StatementSync } from 'node:sqlite';
import { transaction } from '../../state/repository/schema.ts';
import { ContextDegradedError } from './contract.ts';

/** The one way to the file: it prepares each statement once, and knows what a failure means for each kind of call. */
export class Connection {
  readonly path: string | null;
  readonly now: () => number;
  /** Why there is no file to work on; null while there is one. */
  reason: string | null;
  #db: DatabaseSync | null;
  readonly #statements = new Map<string, StatementSync>();

  constructor(opened: DatabaseSync | { reason: string }, path: string | null, now: () => number) {
    this.#db = 'reason' in opened ? null : opened;
    this.reason = 'reason' in opened ? opened.reason : null;
    this.path = path;
    this.now = now;
  }

  get db(): DatabaseSync {
    if (!this.#db) throw new ContextDegradedError(this.reason);
    return this.#db;
  }

  #statement(sql: string): StatementSync {
    let statement = this.#statements.get(sql);
    if (!statement) this.#statements.set(sql, (statement = this.db.prepare(sql)));
    return statement;
  }

  /** The columns are to be named as the fields of `Row`. */
  all<Row>(sql: string, ...values: SQLInputValue[]): Row[] {
    return this.#statement(sql)
      .all(...values)
      .map((row) => ({ ...row }) as Row);
  }

  /** The first column of the first row. */
  value<T = number>(sql: string, ...values: SQLInputValue[]): T | null {
    return (Object.values(this.#statement(sql).get(...values) ?? {})[0] ?? null) as T | null;
  }

  /** Gives the number of rows changed. */
  run(sql: string, ...values: SQLInputValue[]): number {
    return Number(this.#statement(sql).run(...values).changes);
  }

  /** With a key, the row that has it takes the other cells. */
  insert(table: string, cells: Record<string, SQLInputValue>, key?: string[]): void {
    const names = Object.keys(cells);
    const others = names.filter((name) => !key?.includes(name)).map((name) => `"${name}" = excluded."${name}"`);
    this.run(
      `INSERT INTO ${table} ("${names.join('", "')}") VALUES (${names.map(() => '?').join(', ')})
       ${key ? `ON CONFLICT (${key.join(', ')}) DO UPDATE SET ${others.join(', ')}` : ''}`,
      ...Object.values(cells),
    );
  }

  read<T>(empty: NoInfer<T>, query: () => T): T {
    try {
      return this.#db ? query() : empty;
    } catch {
      return empty; // an agent works on without memory; the status tells what is wrong
    }
  }

  transaction<T>(change: () => T): T {
    return transaction(this.db, change);
  }

  /** For counters and logs, whose loss must not fail what they count. */
  quietly(change: () => unknown): void {
    this.read(undefined, change);
  }

  close(): void {
    this.quietly(() => this.db.close());
    this.#db = null;
    this.#statements.clear();
    this.reason ??= 'closed';
  }
}

/** A list as one bound value, for `IN ${LIST}`. Undefined when it is empty, so that it narrows nothing. */
export const listOf = (items: readonly string[] | undefined) => (items?.length ? JSON.stringify(items) : undefined);
export const LIST = '(SELECT value FROM json_each(?))';

/** The conditions whose value is given and not empty, each with one "?"; one whose value is `true` has none. */
export const where = (conditions: Record<string, string | boolean | null | undefined>) => {
  const given = Object.entries(conditions).filter(([, value]) => value);
  return {
    sql: given.length ? `WHERE ${given.map(([condition]) => condition).join(' AND ')}` : '',
    values: given.flatMap(([, value]) => (typeof value === 'string' ? [value] : [])),
  };
};

/** The select list for a record's fields, from the columns that have their names in snake case. */
export const columnsOf = (fields: string): string =>
  fields
    .trim()
    .split(/\s+/)
    .map((field) => `"${field.replace(/[A-Z]/g, (capital) => `_${capital.toLowerCase()}`)}" AS "${field}"`)
    .join(', ');
