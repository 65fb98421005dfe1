import { readFile, rm } from 'node:fs/promises';
import type { Secrets } from '../../runtime/secrets.ts';
import { writeSecretFileAtomic } from '../common/secretFile.ts';

/** Keeps the access key of our own agent CLI, encrypted, in one file. Each look reads the file anew. */
export class EvuKeychain {
  readonly #file: string;
  readonly #secrets: Secrets | null;
  readonly #log: (line: string) => void;
  #hasWarned = false;

  /** `secrets` is null when the machine's keyring does not answer. */
  constructor(file: string, secrets: Secrets | null, log: (line: string) => void = () => {}) {
    this.#file = file;
    this.#secrets = secrets;
    this.#log = log;
  }

  /** null when there is none, or none that can be read. */
  async get(): Promise<string | null> {
    const secrets = this.#openSecrets();
    if (!secrets) return null;
    try {
      const key = secrets.open(await readFile(this.#file));
      return key.trim() ? key : null;
    } catch {
      return null;
    }
  }

  async set(agentKey: string): Promise<void> {
    const secrets = this.#openSecrets();
    if (!secrets) throw new Error('No usable credential store on this machine — cannot persist the agent key.');
    await writeSecretFileAtomic(this.#file, secrets.seal(agentKey));
  }

  async clear(): Promise<void> {
    await rm(this.#file, { force: true }).catch(() => {});
  }

  #openSecrets(): Secrets | null {
    if (this.#secrets?.inKeyring === false && !this.#hasWarned) {
      this.#hasWarned = true;
      this.#log(
        '[evu-agent] this machine has no keychain of the operating system: the agent key is encrypted with a key of the app that lies in a file, not protected by the system',
      );
    }
    return this.#secrets;
  }
}
