import type { Dirent } from 'node:fs';
import { mkdir, readdir, readFile, realpath, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import type { StateView } from '../../state/index.ts';
import { servedAttachment } from '../events.ts';
import {
  badRequest,
  type BridgeRoute,
  notFound,
  readJsonBody,
  requireRecord,
  routeTable,
  sendAttachment,
} from '../http.ts';
import {
  isDeniedPath,
  liesWithin,
  notRegular,
  realOrNull,
  resolveForReading,
  resolveForWriting,
  SKIPPED_DIRS,
} from './confine.ts';

const MAX_FILE_BYTES = 1024 * 1024;

export const activeRoot = ({ workspaces, activeWorkspaceId }: StateView): string | null =>
  workspaces.find(({ id }) => id === activeWorkspaceId)?.path ?? null;

/** A link counts as what it leads to, when that lies in the project. null for what is not listed. */
const typeOf = async (entry: Dirent, realRoot: string): Promise<'dir' | 'file' | null> => {
  let found: Pick<Dirent, 'isDirectory' | 'isFile'> | null = entry;
  if (entry.isSymbolicLink()) {
    const real = await realOrNull(path.join(entry.parentPath, entry.name));
    found = real !== null && liesWithin(realRoot, real) ? await stat(real).catch(() => null) : null;
  }
  return found?.isDirectory() ? 'dir' : found?.isFile() ? 'file' : null;
};

const listFolder = async (root: string, relPath: string) => {
  const found = await readdir(await resolveForReading(root, relPath), { withFileTypes: true }).catch(() => {
    throw notFound(`Directory "${relPath || '.'}" does not exist.`);
  });
  const realRoot = await realpath(root);
  const folder = relPath.replace(/(?<!\/)\/+$/, '');
  const entries = [];
  for (const entry of found) {
    const { name } = entry;
    const type = SKIPPED_DIRS.includes(name) || isDeniedPath(name) ? null : await typeOf(entry, realRoot);
    if (type) entries.push({ name, path: folder ? `${folder}/${name}` : name, type });
  }
  return entries.sort((a, b) => (a.type === b.type ? a.name.localeCompare(b.name) : a.type === 'dir' ? -1 : 1));
};

const readText = async (root: string, relPath: string) => {
  const file = await resolveForReading(root, relPath);
  const stats = await stat(file).catch(() => null);
  if (!stats) throw notFound(`File "${relPath}" does not exist.`);
  if (!stats.isFile()) throw notRegular(relPath);
  if (stats.size > MAX_FILE_BYTES) {
    const message = `File "${relPath}" has ${stats.size} bytes — the read cap is ${MAX_FILE_BYTES} bytes.`;
    throw new SaasBridgeError(413, 'TOO_LARGE', message);
  }
  return { path: relPath, content: await readFile(file, 'utf8'), mtimeMs: stats.mtimeMs };
};

/** In place, so that it keeps its mode and its other names. A disk too full for the new text keeps the old one. */
const overwrite = async (file: string, content: string) => {
  const old = await readFile(file).catch(() => null);
  try {
    await writeFile(file, content);
  } catch (error) {
    if (old) await writeFile(file, old).catch(() => {});
    throw error;
  }
};

/** The files of the active workspace, and the evidence on the board's cards. */
export const fileRoutes = (snapshot: () => StateView): BridgeRoute => {
  const requireRoot = () => {
    const root = activeRoot(snapshot());
    if (root === null) throw new SaasBridgeError(409, 'NO_WORKSPACE', 'There is no active workspace.');
    return root;
  };
  /** The project in which each path was read last: the person may turn to another one, while a text from there is edited. */
  const rootsRead = new Map<string, string>();
  const evidenceOf = (cardId: string) => requireRecord('Card', snapshot().boardCards, cardId).attachments;

  return routeTable({
    'GET /api/fs/tree': async ({ query }) => ({ entries: await listFolder(requireRoot(), query.get('path') ?? '') }),
    'GET /api/fs/file': ({ query }) => {
      const root = requireRoot();
      const relPath = query.get('path');
      if (relPath === null) throw badRequest('Query parameter "path" is required.');
      rootsRead.set(relPath, root);
      return readText(root, relPath);
    },
    'PUT /api/fs/file': async ({ request }) => {
      const root = requireRoot();
      const { path: relPath, content } = await readJsonBody(request);
      if (typeof relPath !== 'string' || typeof content !== 'string') {
        throw badRequest('Body must be {"path": "<relative path>", "content": "<string>"}.');
      }
      if ((rootsRead.get(relPath) ?? root) !== root) {
        const message = `Another workspace is active now than when "${relPath}" was read, so nothing was saved. Read it again first.`;
        throw new SaasBridgeError(409, 'OTHER_WORKSPACE', message);
      }
      const file = await resolveForWriting(root, relPath);
      await mkdir(path.dirname(file), { recursive: true });
      await overwrite(file, content);
      return { mtimeMs: (await stat(file)).mtimeMs };
    },

    'GET /api/cards/:id/attachments': async (_call, cardId) => ({
      attachments: await Promise.all(
        evidenceOf(cardId).map(async (attachment) => {
          const stats = await stat(attachment.path).catch(() => null);
          return servedAttachment(cardId, attachment, stats?.size ?? 0);
        }),
      ),
    }),
    'GET /api/attachments/:cardId/:id': ({ response }, cardId, id) => {
      const found = evidenceOf(cardId).find((attachment) => attachment.id === id);
      if (!found) throw notFound(`Attachment "${id}" does not exist on card "${cardId}".`);
      return sendAttachment(response, { ...found, name: path.basename(found.path), mime: found.mimeType });
    },
  });
};
