/**
 * Gemini CLI reads only what lies in its workspace, or in a folder of its own. So it gets copies there of the files that it
 * is told of, and nothing else of the app's data.
 */
import { cpSync, existsSync, readdirSync, statSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { objectOf, parseObject, textOf } from '../common/jsonFields.ts';
import { readRegularFile } from './homes/files.ts';
import { realFolder } from './sessionFiles.ts';
import { userGeminiHome } from './userHomes.ts';

/** The text, with a copy in `folder` for each file that it names of these `stores`. */
export const withCopies = (text: string, stores: readonly string[], folder: string): string => {
  const named = stores
    .filter((store) => text.includes(store) && existsSync(store))
    .flatMap((store) =>
      readdirSync(store, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map((entry) => ({ file: join(entry.parentPath, entry.name), store }))
        .filter(({ file }) => text.includes(file))
        // The list goes on behind links to folders.
        .filter(({ file }) => realFolder(file) === join(realFolder(store), relative(store, file))),
    )
    .toSorted((a, b) => b.file.length - a.file.length); // one name may begin with another
  return named.reduce((told, { file, store }) => {
    if (!told.includes(file)) return told;
    const copy = join(folder, relative(store, file));
    const copied = statSync(copy, { throwIfNoEntry: false });
    if (!copied || copied.mtimeMs < statSync(file).mtimeMs) cpSync(file, copy);
    return told.replaceAll(file, copy);
  }, text);
};

/** The copies for panes, where the CLI keeps what belongs to a project. */
const COPIES = 'evu-files';

/** For a CLI that runs with this environment. null: it has not begun in the project yet. */
export const paneCopiesFolder = async (project: string, env: NodeJS.ProcessEnv): Promise<string | null> => {
  const home = join(userGeminiHome(env), '.gemini');
  const { projects } = parseObject(await readRegularFile(join(home, 'projects.json'))) ?? {};
  const name = textOf(objectOf(projects)[realFolder(project)]);
  return name ? join(realFolder(join(home, 'tmp')), name, COPIES) : null; // a private home has a link to the user's
};

/** `folder`: where the originals lie in their store. */
export const removePaneCopies = async (folder: string): Promise<void> => {
  const projects = join(userGeminiHome(), '.gemini', 'tmp');
  for (const name of await readdir(projects).catch((): string[] => []))
    await rm(join(projects, name, COPIES, folder), { recursive: true, force: true });
};
