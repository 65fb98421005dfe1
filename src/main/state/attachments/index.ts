import { copyFile, mkdir, open, rm, stat, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { type Attachment, MAX_ATTACHMENT_BYTES } from '@halvek/shared/domain/attachment';
import { removePaneCopies } from '../../cli/geminiFiles.ts';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';
import { isDeniedAttachmentSource } from './denied.ts';
import { mimeOf, sanitize, sanitizeFileName } from './fileName.ts';

/**
 * Files that the user gives to a mission or a pane. They are copied, and agents read the copies by their paths. A file
 * that is given before there is a mission stays where all such files are.
 */
export interface Attachments {
  /** Empty when the user cancels, and without a window. */
  pickFiles(window: FileDialog | null, missionId?: string): Promise<Attachment[]>;
  saveData(missionId: string | undefined, name: string, base64: string): Promise<Attachment>;
  /** Deletes the mission's copies, never the user's own files. */
  removeMissionDir(missionId: string): Promise<void>;
  /** Whether the file looks like one that holds credentials. `file` is its real path. */
  isDeniedAttachmentSource(file: string): boolean;
}

interface FileDialog {
  chooseFiles(): Promise<string[]>;
}

/** Holds the files of all missions that did not exist yet when the files were given. */
const UNASSIGNED = 'unassigned';

const checkSize = (name: string, bytes: number) => {
  if (bytes <= MAX_ATTACHMENT_BYTES) return;
  throw new Error(say('attachmentTooLarge', { name, size: (bytes / 1048576).toFixed(1) }));
};

/** Told from the text alone, before its bytes take any memory. */
const decodedSize = (base64: string) =>
  Math.floor((base64.length * 3) / 4) - (base64.endsWith('==') ? 2 : base64.endsWith('=') ? 1 : 0);

export const createAttachments = ({ folders }: StateContext): Attachments => {
  const missionFolder = (missionId: string | undefined) => {
    if (!folders.attachments) throw new Error('There is no folder for attached files.');
    return path.join(folders.attachments, missionId ? sanitize(missionId) : UNASSIGNED);
  };

  /** Makes an empty file under the first free name, so that two files of one name never meet. */
  const reservePath = async (missionId: string | undefined, rawName: string) => {
    const folder = missionFolder(missionId);
    await mkdir(folder, { recursive: true });
    const { name: stem, ext } = path.parse(sanitizeFileName(rawName));
    for (let count = 1; ; count++) {
      const name = count === 1 ? stem + ext : `${stem} (${count})${ext}`;
      const file = path.join(folder, name);
      try {
        await (await open(file, 'wx')).close();
        return { path: file, name, mime: mimeOf(ext) };
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
      }
    }
  };

  const store = async (
    missionId: string | undefined,
    { name, size }: { name: string; size: number },
    write: (file: string) => Promise<void>,
  ): Promise<Attachment> => {
    const reserved = await reservePath(missionId, name);
    try {
      await write(reserved.path);
    } catch (error) {
      await rm(reserved.path, { force: true }).catch(() => {}); // the first failure says more
      throw error;
    }
    return { ...reserved, size };
  };

  return {
    async pickFiles(window, missionId) {
      const files: Attachment[] = [];
      for (const source of (await window?.chooseFiles()) ?? []) {
        const name = path.basename(source);
        const { size } = await stat(source);
        checkSize(name, size);
        files.push(await store(missionId, { name, size }, (file) => copyFile(source, file)));
      }
      return files;
    },

    async saveData(missionId, name, base64) {
      checkSize(name, decodedSize(base64));
      const bytes = Buffer.from(base64, 'base64');
      checkSize(name, bytes.length);
      return store(missionId, { name, size: bytes.length }, (file) => writeFile(file, bytes));
    },

    async removeMissionDir(missionId) {
      // The id may name no mission at all.
      if (!folders.attachments || missionFolder(missionId) === missionFolder(undefined)) return;
      try {
        await rm(missionFolder(missionId), { recursive: true, force: true });
        await removePaneCopies(path.basename(missionFolder(missionId)));
      } catch (error) {
        console.error(`[attachments] the files of mission ${missionId} stay:`, error); // the mission itself is gone
      }
    },

    isDeniedAttachmentSource,
  };
};
