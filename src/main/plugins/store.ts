import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { type InstalledPlugin, KEBAB_CASE, type PluginManifest, type PluginOrigin } from '@halvek/shared/domain/plugin';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { inTurn } from '../common/inTurn.ts';
import { entriesOf } from '../sources/folders.ts';
import { replaceFolder } from '../sources/replaceFolder.ts';
import { risksInFiles } from '../sources/risky.ts';
import { PluginError } from '../state/core/errors.ts';
import type { PluginRecordStore } from '../state/pluginHost/records.ts';
import { readManifest, validateViews } from './manifest.ts';

const SCANNED = /\.(?:sh|js|cjs|mjs|py|json)$/i;

const scan = async (folder: string) =>
  risksInFiles(
    folder,
    (await entriesOf(folder)).map(({ name }) => name).filter((name) => SCANNED.test(name)),
  );

type Source = Pick<InstalledPlugin, 'manifest' | 'origin'>;

/** The same package or repository at any version. Anybody's files can come to lie at a path, such as that of a download. */
const sourceOf = ({ origin: { kind, value }, manifest: { author = '' } }: Source): string => {
  if (kind === 'npm') return `npm ${value.replace(/(?<=.)@.*/, '')}`;
  if (kind === 'git') return `git ${value.replace(/(\.git)?\/*$/, '')}`;
  return `${kind} ${path.resolve(value)} ${author}`;
};

/** Outlives the plug-in, so it holds no address: there may be a password in one. */
const ownerOf = (plugin: Source): string => hash('sha256', sourceOf(plugin));

/** The origin comes first: the rest is as its maker has named it, and could be long enough to hide what follows. */
const describe = ({ origin, manifest: { name, version, author } }: Source): string =>
  `${origin.value} (${name} ${version}${author ? `, ${author}` : ''})`;

/** The installed plug-ins: a folder each, and a record in the state. */
export class PluginStore {
  readonly #folder: string;
  readonly #dataFolder: string;
  readonly #records: PluginRecordStore;

  /** `dataFolder`: where the programs of the plug-ins keep theirs. */
  constructor(folder: string, dataFolder: string, records: PluginRecordStore) {
    this.#folder = folder;
    this.#dataFolder = dataFolder;
    this.#records = records;
  }

  list(): readonly InstalledPlugin[] {
    return this.#records.list();
  }

  get(id: string): InstalledPlugin | undefined {
    return this.list().find(({ pluginId }) => pluginId === id);
  }

  require(id: string): InstalledPlugin {
    const plugin = this.get(id);
    if (!plugin) throw new PluginError('PLUGIN_NOT_FOUND', `plugin ${id} is not installed`);
    return plugin;
  }

  /**
   * Takes the place of another version, with its settings and data. These may be keys, and anybody can give a plug-in any
   * id: one from elsewhere comes only once the person has seen both. They have `confirmed` the very words they were asked
   * with, so nothing else can come in its place meanwhile.
   */
  install(
    source: string,
    manifest: PluginManifest,
    origin: PluginOrigin,
    { enabled, confirmed }: { enabled: boolean; confirmed?: string | undefined },
  ): Promise<InstalledPlugin> {
    const installPath = path.join(this.#folder, manifest.id);
    return inTurn(installPath, async () => {
      const present = this.get(manifest.id);
      const isItself = source === installPath; // after a change by the person's own hand
      const newcomer = { manifest, origin };
      if (present && !isItself && sourceOf(present) !== sourceOf(newcomer)) {
        const question = installFailure('idTaken', describe(present)) + installFailure('newcomer', describe(newcomer));
        if (confirmed !== question) throw new PluginError('PLUGIN_ID_TAKEN', question);
      }
      await validateViews(manifest, source);
      const warnings = await replaceFolder(source, installPath, scan);
      if (!present) await this.#setDataAside(manifest.id, ownerOf(newcomer));
      return this.#records.upsert({
        pluginId: manifest.id,
        manifest,
        installPath,
        origin: (isItself && present?.origin) || origin,
        enabled,
        installedAt: new Date().toISOString(),
        warnings,
        settings: this.get(manifest.id)?.settings ?? {}, // as they are now: the person may have saved some meanwhile
      });
    });
  }

  setEnabled(id: string, enabled: boolean): InstalledPlugin {
    return this.#records.upsert({ ...this.#records.require(id), enabled });
  }

  /** What its programs have stored stays, for when it comes back. */
  async remove(id: string): Promise<boolean> {
    if (!KEBAB_CASE.test(id)) return false;
    const folder = path.join(this.#folder, id);
    return inTurn(folder, async () => {
      const present = this.get(id);
      await rm(folder, { recursive: true, force: true, maxRetries: 3 }); // its program may still be writing there
      if (present && existsSync(this.#dataOf(id))) {
        const note = writeFile(this.#ownerFile(id), ownerOf(present));
        await note.catch((error: Error) => console.warn(`[plugins] ${id} will not find its data: ${error.message}`));
      }
      return this.#records.remove(id);
    });
  }

  #dataOf(id: string): string {
    return path.join(this.#dataFolder, id);
  }

  /** Tells whose data a removed plug-in has left. No id has a dot. */
  #ownerFile(id: string): string {
    return `${this.#dataOf(id)}.owner`;
  }

  /** Data may be keys, and anybody can give a plug-in any id: only one from the same source finds what was left. */
  async #setDataAside(id: string, newcomer: string): Promise<void> {
    const owner = await readFile(this.#ownerFile(id), 'utf8').catch(() => null);
    await rm(this.#ownerFile(id), { force: true });
    if (owner === newcomer || !existsSync(this.#dataOf(id))) return;
    const aside = path.join(`${this.#dataOf(id)}.old`, String(Date.now()));
    await mkdir(path.dirname(aside), { recursive: true });
    await rename(this.#dataOf(id), aside);
    console.warn(`[plugins] ${id} found data that is not known to be its own: it was moved to ${aside}`);
  }

  /** An older version of the app has dropped the keys that it did not know. What cannot be read stays as recorded. */
  async refreshManifests(): Promise<void> {
    for (const { pluginId } of this.list()) {
      const manifest = await readManifest(path.join(this.#folder, pluginId)).catch(() => null);
      const record = this.get(pluginId);
      if (manifest && record && JSON.stringify(manifest) !== JSON.stringify(record.manifest)) {
        this.#records.upsert({ ...record, manifest });
      }
    }
  }
}
