import { randomUUID } from 'node:crypto';
import { constants, type Stats } from 'node:fs';
import { access, copyFile, mkdir, readFile, realpath, rename, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { activityKind, type BoardAttachment, MAX_BOARD_ATTACHMENT_BYTES } from '@halvek/shared/domain/board';
import type { StateContext, StateFolders } from '../core/context.ts';
import { BoardError } from '../core/errors.ts';
import type { BoardEvidence } from './index.ts';

/** Others are listed by their title; the UI shows only images. */
export const BOARD_MIME_BY_EXT: Readonly<Record<string, string>> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.webp': 'image/webp',
  '.gif': 'image/gif',
  '.svg': 'image/svg+xml',
};

/** Where a card's files are; without a card, those of the mission itself. */
export const evidenceFolder = ({ boardAttachments }: StateFolders, missionId: string, cardId = ''): string | null =>
  boardAttachments && path.join(boardAttachments, missionId, cardId);

/** The executors of a mission share one folder. In here, a file tells for which card it was made, and by which pane. */
export const dropFolder = (paneLabel: string, cardId: string): string =>
  `.evu/evidence/${paneLabel}-${cardId.slice(0, 8)}`;

export const sourceOf = (file: string, { size, mtimeMs }: Pick<Stats, 'size' | 'mtimeMs'>): string =>
  `${file}:${size}:${mtimeMs}`;

const keptExtension = (file: string) => {
  const extension = path.extname(file).toLowerCase();
  return /^\.[a-z0-9]{1,16}$/.test(extension) ? extension : '';
};

interface Evidence {
  path: string;
  title: string | undefined;
  actor: string;
  /** When its card was moved last: whoever has it now may have looked at what was there before. */
  movedAt?: number | undefined;
}

/** The same agent's last copy of the file, if that has only grown since: a log, say, that was still being written. */
const outgrownBy = async (
  copy: string,
  { path: file, title, actor, movedAt = -1 }: Evidence,
  list: readonly BoardAttachment[],
) => {
  const last = list.findLast(
    (one) => one.title === title && one.addedBy === actor && one.at > movedAt && one.source?.startsWith(`${file}:`),
  );
  if (!last) return undefined;
  const [before, after] = await Promise.all([readFile(last.path).catch(() => null), readFile(copy)]);
  return before && after.subarray(0, before.length).equals(before) ? last.id : undefined;
};

const inMb = (bytes: number) => (bytes / (1024 * 1024)).toFixed(1);

export const boardEvidence = (ctx: StateContext<'attachments' | 'board' | 'missions' | 'observers'>): BoardEvidence => {
  const { state, store, folders, now } = ctx;

  const readableFile = async (sourcePath: string) => {
    try {
      const info = await stat(sourcePath);
      await access(sourcePath, constants.R_OK);
      if (info.isFile()) return info;
    } catch {} // the same answer for all reasons
    throw new BoardError(
      'ATTACH_NOT_FOUND',
      `File "${sourcePath}" does not exist or is not readable — pass the absolute path of an existing file.`,
    );
  };

  /** Fails before anything is written. */
  const checkSource = async (sourcePath: string) => {
    const info = await readableFile(sourcePath);
    const { size } = info;
    const realPath = await realpath(sourcePath).catch(() => path.resolve(sourcePath));
    if (state.attachments.isDeniedAttachmentSource(realPath)) {
      throw new BoardError(
        'ATTACH_DENIED',
        `File "${sourcePath}" looks like a credential or secret store and cannot be attached as evidence.`,
      );
    }
    if (size > MAX_BOARD_ATTACHMENT_BYTES) {
      throw new BoardError(
        'ATTACH_TOO_LARGE',
        `File "${sourcePath}" has ${inMb(size)} MB — the limit per evidence attachment is 10 MB.`,
      );
    }
    return { realPath, size, source: sourceOf(sourcePath, info) };
  };

  /** Copies the file, and only then asks whose list it gets into: the owner may have been deleted meanwhile. */
  const keep = async (folder: string | null, file: Evidence, list: () => BoardAttachment[]) => {
    if (!folder) throw new BoardError('ATTACH_NO_DIR', 'Attachment storage is not configured.');
    const { realPath, size, source } = await checkSource(file.path);
    const id = randomUUID();
    const extension = keptExtension(file.path);
    const copy = path.join(folder, id + extension);
    try {
      await mkdir(folder, { recursive: true });
      await copyFile(realPath, copy);
      const outgrown = await outgrownBy(copy, file, list());
      const earlier = list().find((one) => one.id === outgrown);
      if (earlier) {
        await rename(copy, earlier.path);
        Object.assign(earlier, { at: now(), source });
        return { attachment: earlier, size, isNew: false };
      }
      const attachment: BoardAttachment = {
        id,
        title: file.title?.trim() || path.basename(file.path),
        path: copy,
        mimeType: BOARD_MIME_BY_EXT[extension] ?? 'application/octet-stream',
        addedBy: file.actor,
        at: now(),
        source,
      };
      list().push(attachment);
      return { attachment, size, isNew: true };
    } catch (error) {
      await rm(copy, { force: true }).catch(() => {});
      throw error;
    }
  };

  return {
    async boardCardAttach(cardId, sourcePath, title, actor) {
      const findCard = () => state.board.requireBoardCard(cardId);
      const { missionId, activity } = findCard();
      const folder = evidenceFolder(folders, missionId, cardId);
      const movedAt = activity.findLast((entry) => activityKind(entry) === 'move')?.at;
      const file = { path: sourcePath, title, actor, movedAt };
      const { attachment, size, isNew } = await keep(folder, file, () => findCard().attachments);
      const card = findCard();
      if (isNew) card.activity.push({ at: attachment.at, actor, message: `attached evidence "${attachment.title}"` });
      card.updatedAt = attachment.at;
      state.board.pushBoard([cardId]);
      if (!isNew) return attachment;
      store.push('board:evidence', { cardId, missionId, attachment, size });
      state.observers.evidenceAttached(card, attachment);
      return attachment;
    },

    async missionAttach(missionId, sourcePath, title) {
      const file = { path: sourcePath, title, actor: 'evu' };
      const findMission = () => state.missions.requireMission(missionId);
      const { attachment } = await keep(evidenceFolder(folders, missionId), file, () => findMission().evidence);
      state.missions.missionChanged(findMission());
      return attachment;
    },

    async boardAttachmentRead(ownerId, attachmentId) {
      const files = state.missions.findMission(ownerId)?.evidence ?? state.board.requireBoardCard(ownerId).attachments;
      const attachment = files.find(({ id }) => id === attachmentId);
      if (!attachment) {
        throw new BoardError('ATTACH_NOT_FOUND', `Attachment "${attachmentId}" does not exist on card "${ownerId}".`);
      }
      const { path: file, mimeType, title } = attachment;
      const gone = () => {
        throw new BoardError('ATTACH_GONE', 'The stored attachment file no longer exists on disk.');
      };
      const { size } = await stat(file).catch(gone);
      if (size > MAX_BOARD_ATTACHMENT_BYTES) {
        throw new BoardError('ATTACH_TOO_LARGE', `Stored attachment has ${inMb(size)} MB — above the 10 MB read cap.`);
      }
      const bytes = await readFile(file).catch(gone);
      return { dataUrl: `data:${mimeType};base64,${bytes.toString('base64')}`, mimeType, title };
    },
  };
};
