import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import { resolveForWriting } from '../../project/files/confine.ts';
import { listFolder, readText } from '../../project/files/read.ts';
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

export const activeRoot = ({ workspaces, activeWorkspaceId }: StateView): string | null =>
  workspaces.find(({ id }) => id === activeWorkspaceId)?.path ?? null;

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
