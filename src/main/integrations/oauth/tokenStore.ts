import { mkdir, readFile } from 'node:fs/promises';
import path from 'node:path';
import type { IntegrationOAuthToken } from '@halvek/shared/domain/integrations';
import type { Secrets } from '../../../runtime/secrets.ts';
import { moveAside, writeSecretFileAtomic } from '../../common/secretFile.ts';
import { inTurn } from '../../common/inTurn.ts';
import { parseObject } from '../../common/jsonFields.ts';

type Records = Record<string, IntegrationOAuthToken>;

let hasWarned = false;

/** Sealed bytes have no mark, and an early version wrote plain JSON. null: neither. */
const recordsIn = (bytes: Buffer, secrets: Secrets | null) => {
  try {
    if (secrets) return parseObject(secrets.open(bytes));
  } catch {
    // not sealed, or not by us
  }
  return parseObject(bytes.toString());
};

/** The granted tokens by the id of their source or connection, in one sealed file. No change ever fails. */
export class OAuthTokenStore {
  readonly #file: string;
  readonly #secrets: Secrets | null;
  readonly #records: Map<string, IntegrationOAuthToken>;
  #isDamaged: boolean;
  #isUnsaved = false;

  /** Without `secrets`, as when the keyring is locked, changes stay in memory and the file stays as it is. */
  static async open(file: string, secrets: Secrets | null): Promise<OAuthTokenStore> {
    const records = await inTurn(file, () => readFile(file)).then(
      (bytes) => recordsIn(bytes, secrets),
      (error: NodeJS.ErrnoException) => (error.code === 'ENOENT' ? {} : null),
    );
    return new OAuthTokenStore(file, secrets, records as Records | null);
  }

  private constructor(file: string, secrets: Secrets | null, records: Records | null) {
    this.#file = file;
    this.#secrets = secrets;
    this.#records = new Map(Object.entries(records ?? {}));
    this.#isDamaged = records === null;
  }

  readonly get = (id: string): IntegrationOAuthToken | null => this.#records.get(id) ?? null;

  /** Holds at once; settles when it is written. */
  set(id: string, record: IntegrationOAuthToken): Promise<void> {
    this.#records.set(id, record);
    return this.#write();
  }

  async delete(id: string): Promise<void> {
    if (this.#records.delete(id)) await this.#write();
  }

  /** Writes what could not be written, as on a full disk: the refresh token in the file may be used up by now. */
  async saveRest(): Promise<void> {
    if (this.#isUnsaved) await this.#write();
  }

  async #write(): Promise<void> {
    const [file, secrets] = [this.#file, this.#secrets];
    if (!secrets) return;
    if (!secrets.inKeyring && !hasWarned) {
      console.warn('[oauth] this system has no keyring: only the rights of the data folder protect the tokens');
      hasWarned = true;
    }
    await inTurn(file, async () => {
      this.#isUnsaved = true;
      await mkdir(path.dirname(file), { recursive: true });
      if (this.#isDamaged) await moveAside(file);
      this.#isDamaged = false;
      await writeSecretFileAtomic(file, secrets.seal(JSON.stringify(Object.fromEntries(this.#records))));
      this.#isUnsaved = false;
    }).catch((error: Error) => console.warn(`[oauth] could not write ${path.basename(file)}: ${error.message}`));
  }
}
