import { open, stat } from 'node:fs/promises';
import path from 'node:path';
import { entriesOf } from '../sources/folders.ts';

const SHEBANG_HEAD_BYTES = 64;
const SCRIPT_EXTENSIONS = new Set('.sh .bash .zsh .py .rb .js .mjs .cjs .ts .pl .ps1'.split(' '));
const EXCLUDED_FILE_NAMES = new Set(['.evu-meta.json']);
const EXCLUDED_DIR_NAMES = new Set(['.git', '.hg', '.svn', 'node_modules']);

const hasShebang = async (file: string): Promise<boolean> => {
  const handle = await open(file).catch(() => null);
  try {
    const head = await handle?.read({ buffer: Buffer.alloc(SHEBANG_HEAD_BYTES) });
    return head?.buffer.toString().startsWith('#!') ?? false;
  } finally {
    await handle?.close();
  }
};

const isExecutable = async (file: string): Promise<boolean> => {
  const status = await stat(file).catch(() => null);
  if (!status) return false;
  return (status.mode & 0o111) !== 0 || SCRIPT_EXTENSIONS.has(path.extname(file).toLowerCase()) || hasShebang(file);
};

/** What could be run, by its path inside the folder. Links are not followed. */
export async function* findExecutableFiles(folder: string, below = ''): AsyncGenerator<string> {
  for (const entry of await entriesOf(path.join(folder, below))) {
    const name = path.join(below, entry.name);
    if (entry.isDirectory()) {
      if (!EXCLUDED_DIR_NAMES.has(entry.name)) yield* findExecutableFiles(folder, name);
    } else if (entry.isFile() && !EXCLUDED_FILE_NAMES.has(entry.name)) {
      if (await isExecutable(path.join(folder, name))) yield name;
    }
  }
}
