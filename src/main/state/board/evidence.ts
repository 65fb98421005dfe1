import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { access, copyFile, mkdir, readFile, realpath, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { type BoardAttachment, MAX_BOARD_ATTACHMENT_BYTES } from '@halvek/shared/domain/board';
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

/** Where a card's files are. */
export const evidenceFolder = ({ boardAttachments }: StateFolders, missionId: string, cardId: string): string | null =>
  boardAttachments && path.join(boardAttachments, missionId, cardId);

const keptExtension = (file: string) => {
  const extension = path.extname(file).toLowerCase();
  return /^\.[a-z0-9]{1,16}$/.test(extension) ? extension : '';
};

const inMb = (bytes: number) => (bytes / (1024 * 1024)).toFixed(1);

export const boardEvidence = (ctx: StateContext<'attachments' | 'board' | 'observers'>): BoardEvidence => {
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
    const { size } = await readableFile(sourcePath);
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
    return { realPath, size };
  };

  return {
    async boardCardAttach(cardId, sourcePath, title, actor) {
      const { missionId } = state.board.requireBoardCard(cardId);
      const folder = evidenceFolder(folders, missionId, cardId);
      if (!folder) throw new BoardError('ATTACH_NO_DIR', 'Attachment storage is not configured.');
      const { realPath, size } = await checkSource(sourcePath);

      const id = randomUUID();
      const extension = keptExtension(sourcePath);
      const copy = path.join(folder, id + extension);
      let card;
      try {
        await mkdir(folder, { recursive: true });
        await copyFile(realPath, copy);
        card = state.board.requireBoardCard(cardId); // it may have been deleted during the copy
      } catch (error) {
        await rm(copy, { force: true }).catch(() => {});
        throw error;
      }

      const attachment: BoardAttachment = {
        id,
        title: title?.trim() || path.basename(sourcePath),
        path: copy,
        mimeType: BOARD_MIME_BY_EXT[extension] ?? 'application/octet-stream',
        addedBy: actor,
        at: now(),
      };
      card.attachments.push(attachment);
      card.activity.push({ at: attachment.at, actor, message: `attached evidence "${attachment.title}"` });
      card.updatedAt = attachment.at;
      state.board.pushBoard([cardId]);
      store.push('board:evidence', { cardId, missionId, attachment, size });
      state.observers.evidenceAttached(card, attachment);
      return attachment;
    },

    async boardAttachmentRead(cardId, attachmentId) {
      const attachment = state.board.requireBoardCard(cardId).attachments.find(({ id }) => id === attachmentId);
      if (!attachment) {
        throw new BoardError('ATTACH_NOT_FOUND', `Attachment "${attachmentId}" does not exist on card "${cardId}".`);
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
