import { createHash } from 'node:crypto';
import { lstat, mkdir, realpath, rm, stat, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { InstalledSkill } from '@halvek/shared/domain/installedSkill';
import { TaughtSkillFile } from '@halvek/shared/domain/teach/skill';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { writeSecretFilesAtomic } from '../common/secretFile.ts';
import { isWithin } from '../common/folderWithin.ts';
import { inTurn } from '../common/inTurn.ts';
import { parseObject } from '../common/jsonFields.ts';
import { entriesOf, readInside, readStart } from '../sources/folders.ts';
import { replaceFolder } from '../sources/replaceFolder.ts';
import { risksInFiles } from '../sources/risky.ts';
import { findExecutableFiles } from './executables.ts';
import { slug } from './links.ts';

export const SKILL_FILE = 'SKILL.md';
const META_FILE = '.evu-meta.json';
const TEACH_FILE = 'teach.json';
const MAX_TAUGHT_NAMESAKES = 999;
/** Enough for the longest front matter that is read. */
const HEAD_BYTES = 64 * 1024;
/** A `SKILL.md` of 250 MB took the page down that showed it, and no agent could read on from there. */
const MAX_VIEWED_BYTES = 1024 * 1024;

const Meta = InstalledSkill.pick({ source: true, origin: true, installedAt: true, warnings: true });
export type InstallMeta = Pick<InstalledSkill, 'source' | 'origin'>;

/** There is another skill with this id. */
export class SkillTakenError extends Error {
  readonly skill: Pick<InstalledSkill, 'id' | 'name'>;

  constructor(skill: Pick<InstalledSkill, 'id' | 'name'>) {
    super(installFailure('skillTaken', skill.name));
    this.skill = skill;
  }
}

/** What comes from the same place again is an update. What the person wrote, taught or uploaded comes from none. */
const isUpdate = (older: InstallMeta, { source, origin }: InstallMeta) =>
  source !== 'upload' && older.source === source && older.origin === origin;

/** Gives the `SKILL.md` of a taught skill with this id. */
type RenderSkill = (skillId: string) => string;

const pretty = (value: unknown) => JSON.stringify(value, null, 2);
const readJson = async (folder: string, name: string) => parseObject((await readInside(folder, name)) ?? '');
const readMeta = async (folder: string) =>
  Meta.safeParse(await readJson(folder, META_FILE)).data ??
  ({ source: 'upload', origin: null, installedAt: 0, warnings: [] } satisfies Partial<InstalledSkill>);

/** The YAML parser is loaded only when a skill is read: a start of the app reads none. */
const frontMatterOf = async (text: string) => (await import('./frontMatter.ts')).parseFrontMatter(text);

const scan = async (folder: string): Promise<string[]> => {
  const scripts = (await entriesOf(path.join(folder, 'scripts'))).map(({ name }) => path.join('scripts', name));
  const warnings = await risksInFiles(folder, [SKILL_FILE, ...scripts]);
  for await (const file of findExecutableFiles(folder)) warnings.push(`executable code: ${file}`);
  return warnings;
};

const writeMeta = async (folder: string, { source, origin }: InstallMeta) =>
  writeFile(
    path.join(folder, META_FILE),
    pretty({ source, origin, installedAt: Date.now(), warnings: await scan(folder) }),
  );

const writeTaughtFiles = (folder: string, file: TaughtSkillFile, instructions: string) =>
  writeSecretFilesAtomic([
    [path.join(folder, TEACH_FILE), pretty(file)],
    [path.join(folder, SKILL_FILE), instructions],
  ]);

/** The person's skills, a folder each, for all workspaces. It never runs anything of theirs. */
export class SkillStore {
  readonly #folder: string;

  constructor(folder = path.join(homedir(), '.evu', 'skills')) {
    this.#folder = folder;
  }

  /** Fails for an id that leads out of the store. */
  pathOf(id: string): string {
    if (/[/\\]/.test(id)) throw new Error(`skill id "${id}" must not contain a path separator`);
    const folder = path.resolve(this.#folder, id);
    const relative = path.relative(this.#folder, folder);
    if (!relative || relative.startsWith('..') || path.isAbsolute(relative)) {
      throw new Error(`skill id "${id}" resolves outside the skills store`);
    }
    return folder;
  }

  async list(): Promise<InstalledSkill[]> {
    const entries = await entriesOf(this.#folder);
    const skills = await Promise.all(entries.map(({ name }) => this.describe(name).catch(() => null)));
    return skills.filter((skill) => skill !== null).sort((a, b) => a.name.localeCompare(b.name));
  }

  async describe(id: string): Promise<InstalledSkill | null> {
    const folder = this.pathOf(id);
    const text = await readStart(path.join(folder, SKILL_FILE), HEAD_BYTES);
    if (text === null) return null;
    const { name = id, description = '', version = null, tags = [] } = await frontMatterOf(text);
    const meta = await readMeta(folder);
    const hasScripts = !(await findExecutableFiles(folder).next()).done;
    return {
      id,
      name,
      description,
      version,
      tags,
      ...meta,
      path: folder,
      hasScripts,
      taught: meta.source === 'taught',
    };
  }

  /**
   * A file of the skill, by default its instructions; only the start of a very long one. A link may lead into another
   * skill, but not out of the store.
   */
  async view(id: string, file?: string): Promise<string | null> {
    try {
      const folder = this.pathOf(id);
      const target = path.resolve(folder, file || SKILL_FILE);
      if (!target.startsWith(folder + path.sep)) return null;
      const text = await readInside(this.#folder, path.relative(this.#folder, target), MAX_VIEWED_BYTES + 1);
      const isCut = text !== null && Buffer.byteLength(text) > MAX_VIEWED_BYTES;
      return isCut ? `${text}\n\n[Cut here, as it is very long. The whole file: ${target}]` : text;
    } catch {
      return null;
    }
  }

  /** The id that the skill in this folder gets. */
  async idFor(source: string): Promise<string> {
    const text = (await readInside(source, SKILL_FILE, HEAD_BYTES)) ?? '';
    const name = (await frontMatterOf(text)).name ?? path.basename(source);
    // Of a name in another script nothing is left, and all such skills would be one.
    const isForeign = /\p{L}/u.test(name) && !/[a-z\d]/i.test(name);
    return isForeign ? `skill-${createHash('sha256').update(name).digest('hex').slice(0, 8)}` : slug(name);
  }

  /** Takes the place of an older copy from the same source; of any other skill with its id only with `replace`. */
  async installFolder(source: string, meta: InstallMeta, replace = false): Promise<InstalledSkill> {
    if (!(await readInside(source, SKILL_FILE, 1))) throw new Error(installFailure('noSkillFile'));
    const id = await this.idFor(source);
    const folder = this.pathOf(id);
    return inTurn(folder, async () => {
      const isThere = await lstat(folder).catch(() => null);
      if (isThere && !replace && !isUpdate(await readMeta(folder), meta)) {
        throw new SkillTakenError((await this.describe(id)) ?? { id, name: id });
      }
      await replaceFolder(source, folder, async (copy) => {
        if (!(await readInside(copy, SKILL_FILE, 1))) throw new Error(installFailure('noSkillFile')); // a link into `.git`
        await writeMeta(copy, meta);
      });
      const skill = await this.describe(id);
      if (!skill) throw new Error(installFailure('skillUnreadable'));
      return skill;
    });
  }

  async remove(id: string): Promise<boolean> {
    const folder = await this.#realFolder(id);
    if (!folder) return false;
    await inTurn(this.pathOf(id), () => rm(folder, { recursive: true, force: true }));
    return true;
  }

  /** Installs those that are not there, so a skill of the person's own under the same id stays. Never fails. */
  async seedBuiltins(source: string): Promise<void> {
    const entries = await entriesOf(source);
    if (entries.length === 0) return console.warn(`[SkillStore] Built-in skills directory not found: ${source}`);
    const seed = async (name: string) => {
      try {
        if (await stat(path.join(this.pathOf(name), SKILL_FILE)).catch(() => null)) return;
        if (!(await stat(path.join(source, name))).isDirectory()) return;
        await this.installFolder(path.join(source, name), { source: 'builtin', origin: 'builtin' });
      } catch (error) {
        console.warn(`[SkillStore] Failed to seed builtin skill '${name}': ${(error as Error).message}`);
      }
    };
    await Promise.all(entries.map(({ name }) => seed(name)));
  }

  /** Never replaces a skill: a namesake gets a number. */
  async saveTaught(given: TaughtSkillFile, render: RenderSkill): Promise<InstalledSkill> {
    const file = TaughtSkillFile.parse(given);
    const id = await this.#claim(slug(file.taughtAs || file.name));
    const folder = this.pathOf(id);
    try {
      await writeTaughtFiles(folder, file, render(id));
      await writeMeta(folder, { source: 'taught', origin: `teach:${file.accountId}` });
    } catch (error) {
      await rm(folder, { recursive: true, force: true }); // half a skill would pass for an uploaded one
      throw error;
    }
    const skill = await this.describe(id);
    if (!skill) throw new Error('falha ao ler a skill ensinada');
    return skill;
  }

  /** The real folder of a skill that was taught here; an installed one never counts, whatever files it brings. */
  async taughtDir(id: string): Promise<string | null> {
    const folder = await this.#realFolder(id);
    if (!folder || path.dirname(folder) !== (await realpath(this.#folder))) return null;
    return (await readMeta(folder)).source === 'taught' ? folder : null;
  }

  async readTaught(id: string): Promise<TaughtSkillFile | null> {
    const folder = await this.taughtDir(id);
    return (folder && TaughtSkillFile.safeParse(await readJson(folder, TEACH_FILE)).data) || null;
  }

  /** False when the id is not that of a taught skill. */
  async writeTaught(id: string, file: TaughtSkillFile, render: RenderSkill): Promise<boolean> {
    const folder = await this.taughtDir(id);
    if (folder) await writeTaughtFiles(folder, TaughtSkillFile.parse(file), render(id));
    return folder !== null;
  }

  /** Making the folder is the claim, so two saves at once get two ids. */
  async #claim(base: string): Promise<string> {
    await mkdir(this.#folder, { recursive: true });
    for (let attempt = 1; attempt <= MAX_TAUGHT_NAMESAKES; attempt++) {
      const id = attempt === 1 ? base : `${base.slice(0, 55)}-${attempt}`;
      try {
        await mkdir(this.pathOf(id));
        return id;
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      }
    }
    throw new Error(`no free skill id for "${base}"`);
  }

  /** null for a folder that is missing or, with its links followed, lies outside the store. */
  async #realFolder(id: string): Promise<string | null> {
    try {
      return (await isWithin(this.#folder, this.pathOf(id))) ? await realpath(this.pathOf(id)) : null;
    } catch {
      return null;
    }
  }
}
