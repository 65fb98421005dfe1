import { InstalledPlugin } from '@halvek/shared/domain/plugin';
import { mapPluginSecrets } from '@halvek/shared/domain/secrets';
import type { Settings } from '@halvek/shared/ipc/settings';
import type { Secrets } from '../../../runtime/secrets.ts';

/** Marks a sealed text; older files hold their secrets in the clear. */
const SEALED = 'sealed:1:';

/** Seals secrets on their way into the file and opens them on their way back. */
export class SealedTexts {
  readonly #secrets: Pick<Secrets, 'seal' | 'open'> | null;
  /** Every save writes the settings, so each secret is sealed once only. */
  readonly #sealed = new Map<string, string>();
  /** By place: what cannot be opened this time. It goes back into the file until the user enters a new value. */
  readonly #unopened = new Map<string, string>();
  /** The places of new secrets that are in memory only. */
  readonly #unkept = new Set<string>();
  /** Whether `open` has met a secret in the clear that can be sealed now. */
  metClear = false;

  /** null: the keyring is not available this time. */
  constructor(secrets: Pick<Secrets, 'seal' | 'open'> | null) {
    this.#secrets = secrets;
  }

  /** Whether secrets that the user has entered are lost when the app ends. */
  get losesSecrets(): boolean {
    return this.#unkept.size > 0;
  }

  /** What the file holds at this place. Never a new secret that cannot be sealed. */
  seal = (clear: string, place: string): string => {
    const sealed = this.sealText(clear);
    if (sealed) {
      this.#unopened.delete(place);
      return sealed;
    }
    const kept = this.#unopened.get(place) ?? '';
    if (clear === '' || clear === kept) this.#unkept.delete(place);
    else this.#unkept.add(place);
    return kept;
  };

  open = (stored: string, place: string): string => {
    if (!stored.startsWith(SEALED)) {
      if (stored && this.#secrets) this.metClear = true;
      else if (stored) this.#unopened.set(place, stored); // it stays as it is until it can be sealed
      return stored;
    }
    try {
      if (!this.#secrets) throw new Error('The keyring is not available');
      const clear = this.#secrets.open(Buffer.from(stored.slice(SEALED.length), 'base64'));
      this.#sealed.set(clear, stored);
      return clear;
    } catch (error) {
      console.error(`[state] the secret ${place} stays closed this time:`, error);
      this.#unopened.set(place, stored);
      return '';
    }
  };

  /** "" when there is nothing to seal, or no keyring. */
  sealText(clear: string): string {
    if (!clear || !this.#secrets) return '';
    const sealed = this.#sealed.get(clear) ?? SEALED + this.#secrets.seal(clear).toString('base64');
    this.#sealed.set(clear, sealed);
    return sealed;
  }
}

const SECRET_SETTINGS = ['groqApiKey', 'openaiApiKey', 'geminiApiKey'] as const satisfies (keyof Settings)[];

export const mapSettingsSecrets = (
  settings: Settings,
  change: (secret: string, place: string) => string,
): Settings => ({
  ...settings,
  ...Object.fromEntries(SECRET_SETTINGS.map((key) => [key, change(settings[key], `settings/${key}`)])),
});

const SECRET_FIELDS = new Set<string>([...SECRET_SETTINGS, 'personalAccessToken', 'accessToken']);

/** A whole stored state, of any version and damaged or not, with its clear secrets sealed; null when it has none. */
export const sealClearSecrets = (state: unknown, texts: SealedTexts): string | null => {
  let found = false;
  const seal = (value: string) => {
    const sealed = value.startsWith(SEALED) ? '' : texts.sealText(value);
    found ||= sealed !== '';
    return sealed || value;
  };
  const text = JSON.stringify(
    state,
    function (this: object, key, value) {
      if (typeof value === 'string') return SECRET_FIELDS.has(key) ? seal(value) : value;
      if (key !== 'settings' || !('pluginId' in this)) return value;
      const { data: plugin } = InstalledPlugin.safeParse(this);
      if (plugin) return mapPluginSecrets(plugin, seal).settings;
      return (
        value &&
        Object.fromEntries(
          Object.entries(value).map(([name, entry]) => [name, typeof entry === 'string' ? seal(entry) : entry]),
        )
      );
    },
    2,
  );
  return found ? text : null;
};
