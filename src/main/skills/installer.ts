import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { isWithin } from '../common/folderWithin.ts';
import type { SkillInstallResult } from '../mcp/tools/skillPorts.ts';
import { downloadArchive } from '../sources/download.ts';
import { readInside, subfoldersOf, withStaging } from '../sources/folders.ts';
import { fetchRepository } from '../sources/git.ts';
import { withoutCredentials } from '../sources/tool.ts';
import { extractZip } from '../sources/zip.ts';
import { idOfSource, parseGitHub } from './links.ts';
import { type InstallMeta, SKILL_FILE, type SkillStore } from './store.ts';

const MAX_DEPTH = 2;
const UPLOAD: InstallMeta = { source: 'upload', origin: 'upload' };

const findSkillDirs = async (folder: string, depth = 0): Promise<string[]> => {
  if ((await readInside(folder, SKILL_FILE)) !== null) return [folder];
  const found: string[] = [];
  if (depth < MAX_DEPTH)
    for (const sub of await subfoldersOf(folder)) found.push(...(await findSkillDirs(sub, depth + 1)));
  return found;
};

const subfolderOf = async (clone: string, subfolder = '.'): Promise<string> => {
  const folder = path.resolve(clone, subfolder);
  if (folder === clone) return folder;
  // One that is missing holds no skill, which the search will say.
  if (folder.startsWith(clone + path.sep) && (await isWithin(clone, folder).catch(() => true))) return folder;
  throw new Error(installFailure('subfolderOutside', subfolder));
};

/** Brings skills into the store from a link or a path. Nothing that is fetched is run. */
export class SkillInstaller {
  readonly #store: SkillStore;

  constructor(store: SkillStore) {
    this.#store = store;
  }

  async installFromLink(given: string): Promise<SkillInstallResult> {
    const link = given.trim();
    const github = parseGitHub(link);
    const meta: InstallMeta = github
      ? { source: 'github', origin: github.repository }
      : { source: 'url', origin: withoutCredentials(link) };
    if (!github && !/^(?:https?|file|git|ssh):\/\//i.test(link)) {
      throw new Error(installFailure('unknownLink'));
    }
    return this.#installStaged(github?.address ?? withoutCredentials(link), meta, async (folder) => {
      if (!github && /^https?:\/\/.+\.zip$/i.test(link)) {
        await downloadArchive(link, `${folder}.zip`);
        await extractZip(`${folder}.zip`, folder);
      } else {
        await fetchRepository(github?.address ?? link, folder);
      }
      return subfolderOf(folder, github?.subfolder);
    });
  }

  async installFromPath(source: string): Promise<SkillInstallResult> {
    const status = await stat(source).catch(() => null);
    if (!status) throw new Error(installFailure('noSuchPath', source));
    if (status.isDirectory()) return this.#installTree(source, UPLOAD);
    if (!status.isFile() || !/\.zip$/i.test(source)) {
      throw new Error(installFailure('unknownUpload'));
    }
    return this.#installStaged(source, UPLOAD, (folder) => extractZip(source, folder).then(() => folder));
  }

  /** The folder is named after the source, as a skill without a name takes its id from it. `fetch` gives the root. */
  #installStaged(address: string, meta: InstallMeta, fetch: (folder: string) => Promise<string>) {
    return withStaging('evu-skill-', async (staging) =>
      this.#installTree(await fetch(path.join(await realpath(staging), idOfSource(address))), meta),
    );
  }

  async #installTree(root: string, meta: InstallMeta): Promise<SkillInstallResult> {
    const folders = await findSkillDirs(root);
    if (folders.length === 0) throw new Error(installFailure('noSkillFound'));
    const result: SkillInstallResult = { installed: [], skipped: [] };
    for (const folder of folders) {
      try {
        result.installed.push(await this.#store.installFolder(folder, meta));
      } catch (error) {
        result.skipped.push(`${path.basename(folder)}: ${(error as Error).message}`);
      }
    }
    return result;
  }
}
