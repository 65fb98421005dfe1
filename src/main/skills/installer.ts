import { realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { isWithin } from '../common/folderWithin.ts';
import type { SkillChoice, SkillInstallResult } from '../mcp/tools/skillPorts.ts';
import { downloadArchive } from '../sources/download.ts';
import { readInside, subfoldersOf, withStaging } from '../sources/folders.ts';
import { fetchRepository, fetchTree } from '../sources/git.ts';
import { withoutCredentials } from '../sources/tool.ts';
import { extractZip } from '../sources/zip.ts';
import { idOfSource, parseGitHub, slug } from './links.ts';
import { type InstallMeta, SKILL_FILE, type SkillStore, SkillTakenError } from './store.ts';

const MAX_DEPTH = 2;
const UPLOAD: InstallMeta = { source: 'upload', origin: 'upload' };

/** Names that fit into a failure's text. */
const MAX_NAMED = 50;

const findSkillDirs = async (folder: string, depth = 0): Promise<string[]> => {
  if ((await readInside(folder, SKILL_FILE, 1)) !== null) return [folder];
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

interface Found {
  folder: string;
  id: string;
}

const choose = (found: Found[], { one, replace }: SkillChoice): Found[] => {
  if (replace) return found.filter(({ id }) => replace.includes(id));
  if (one === undefined || found.length === 1) return found;
  const wanted = one && slug(one);
  const named =
    found.find(({ id }) => id === wanted) ?? found.find(({ folder }) => slug(path.basename(folder)) === wanted);
  if (named) return [named];
  const names = found.slice(0, MAX_NAMED).map(({ id }) => id);
  throw new Error(installFailure('severalSkills', names.join(', ') + (found.length > MAX_NAMED ? ', …' : '')));
};

/** Brings skills into the store from a link or a path. Nothing that is fetched is run. */
export class SkillInstaller {
  readonly #store: SkillStore;

  constructor(store: SkillStore) {
    this.#store = store;
  }

  async installFromLink(given: string, choice?: SkillChoice): Promise<SkillInstallResult> {
    const link = given.trim();
    const github = parseGitHub(link);
    const meta: InstallMeta = github
      ? { source: 'github', origin: github.repository }
      : { source: 'url', origin: withoutCredentials(link) };
    if (!github && !/^(?:https?|file|git|ssh):\/\//i.test(link)) {
      throw new Error(installFailure('unknownLink'));
    }
    const fetch = async (folder: string) => {
      if (!github && /^https?:\/\/.+\.zip$/i.test(link)) {
        await downloadArchive(link, `${folder}.zip`);
        await extractZip(`${folder}.zip`, folder);
      } else if (github?.tree) {
        return subfolderOf(folder, await fetchTree(github.address, folder, github.tree));
      } else {
        await fetchRepository(github?.address ?? link, folder);
      }
      return subfolderOf(folder, github?.subfolder);
    };
    return this.#installStaged(github?.address ?? withoutCredentials(link), fetch, meta, choice);
  }

  async installFromPath(source: string, choice?: SkillChoice): Promise<SkillInstallResult> {
    const status = await stat(source).catch(() => null);
    if (!status) throw new Error(installFailure('noSuchPath', source));
    if (status.isDirectory()) return this.#installTree(source, UPLOAD, choice);
    if (!status.isFile() || !/\.zip$/i.test(source)) {
      throw new Error(installFailure('unknownUpload'));
    }
    return this.#installStaged(source, (folder) => extractZip(source, folder).then(() => folder), UPLOAD, choice);
  }

  /** The folder is named after the source, as a skill without a name takes its id from it. `fetch` gives the root. */
  #installStaged(address: string, fetch: (folder: string) => Promise<string>, meta: InstallMeta, choice?: SkillChoice) {
    return withStaging('evu-skill-', async (staging) =>
      this.#installTree(await fetch(path.join(await realpath(staging), idOfSource(address))), meta, choice),
    );
  }

  async #installTree(root: string, meta: InstallMeta, choice: SkillChoice = {}): Promise<SkillInstallResult> {
    const found: Found[] = [];
    for (const folder of await findSkillDirs(root)) found.push({ folder, id: await this.#store.idFor(folder) });
    const chosen = choose(found, choice);
    if (chosen.length === 0) throw new Error(installFailure('noSkillFound'));
    const result: SkillInstallResult = { installed: [], replaced: [], left: [], skipped: [] };
    for (const { folder, id } of chosen) {
      try {
        if ([...result.installed, ...result.left].some((skill) => skill.id === id)) {
          throw new Error(installFailure('skillTwice', id));
        }
        const older = await this.#store.describe(id);
        result.installed.push(await this.#store.installFolder(folder, meta, choice.replace !== undefined));
        if (older) result.replaced.push(id);
      } catch (error) {
        if (choice.one !== undefined) throw error;
        if (error instanceof SkillTakenError) result.left.push(error.skill);
        else result.skipped.push(`${path.basename(folder)}: ${(error as Error).message}`);
      }
    }
    return result;
  }
}
