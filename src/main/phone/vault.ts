import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { z } from 'zod';
import type { Secrets } from '../../runtime/secrets.ts';
import { moveAside, writeSecretFileAtomic } from '../common/secretFile.ts';
import { inTurn } from '../common/inTurn.ts';
import { RemoteError } from './remoteError.ts';
import { base64urlDecode, base64urlEncode, REMOTE_KEY_BYTES } from './wire/box.ts';

const TrustedDevice = z.object({
  mobileDeviceId: z.string(),
  deviceName: z.string(),
  platform: z.string(),
  phonePublicKey: z.string(), // as at its pairing: what the relay says later never replaces it
  qn: z.string(),
  appVersion: z.string().optional(),
  replay: z.unknown().optional(), // its guard checks it
  pairedAt: z.number(),
  lastSeenAt: z.number().nullable(),
});
export type TrustedDevice = z.infer<typeof TrustedDevice>;

const RemoteVaultRecord = z.object({
  v: z.literal(1),
  secretKey: z.string().refine((key) => base64urlDecode(key, REMOTE_KEY_BYTES)),
  desktopId: z.string().nullable(),
  desktopToken: z.string().nullable(),
  registeredFor: z.object({ deviceId: z.string(), serverUrl: z.string() }).nullable(),
  devices: z.array(TrustedDevice),
  /** The ids of phones that the person has removed, and that the relay may still list. */
  removed: z.array(z.string()).default([]),
});
type RemoteVaultRecord = z.infer<typeof RemoteVaultRecord>;

type Keyring = Pick<Secrets, 'seal' | 'open'>;

const newIdentity = (): RemoteVaultRecord => ({
  v: 1,
  secretKey: base64urlEncode(randomBytes(REMOTE_KEY_BYTES)),
  desktopId: null,
  desktopToken: null,
  registeredFor: null,
  devices: [],
  removed: [],
});

/** null: damaged, or sealed with another key. */
const readRecord = (bytes: Buffer, keyring: Keyring): RemoteVaultRecord | null => {
  try {
    return RemoteVaultRecord.parse(JSON.parse(keyring.open(bytes)));
  } catch {
    console.warn('[remote] remote link vault unreadable — starting with a fresh identity.');
    return null;
  }
};

/** The one sealed file that holds the desktop's key, its registration with the relay, and its phones. */
export class RemoteVault {
  /** Changed in place, and then saved. */
  readonly record: RemoteVaultRecord;
  readonly #file: string;
  readonly #keyring: Keyring;
  /** The file holds what could not be read. */
  #isUnread: boolean;

  /**
   * A locked keyring or a failed read is no first start: a new key would overwrite the good one, and make the relay
   * revoke every phone.
   */
  static async open(file: string, keyring: Keyring | null): Promise<RemoteVault> {
    try {
      if (!keyring) throw new Error('the keyring is locked');
      keyring.seal(''); // fails when the keyring has handed out no key
      const bytes = await readFile(file).catch((error: NodeJS.ErrnoException) => {
        if (error.code !== 'ENOENT') throw error;
      });
      const record = bytes && readRecord(bytes, keyring);
      return new RemoteVault(file, keyring, record ?? newIdentity(), record === null);
    } catch (cause) {
      const message = `The saved phones cannot be read at present: ${(cause as Error).message}.`;
      throw new RemoteError('REMOTE_VAULT_LOCKED', message, { cause });
    }
  }

  private constructor(file: string, keyring: Keyring, record: RemoteVaultRecord, isUnread: boolean) {
    this.#file = file;
    this.#keyring = keyring;
    this.record = record;
    this.#isUnread = isUnread;
  }

  save(): Promise<void> {
    return inTurn(this.#file, async () => {
      if (this.#isUnread) await moveAside(this.#file);
      this.#isUnread = false;
      await writeSecretFileAtomic(this.#file, this.#keyring.seal(JSON.stringify(this.record)));
    });
  }
}
