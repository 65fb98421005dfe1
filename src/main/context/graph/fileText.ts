import { lstat, open } from 'node:fs/promises';
import { extname } from 'node:path';
import { CONTEXT_ARTIFACT_MAX_BODY } from '@halvek/shared/domain/contextEngine/knowledge';
import { cutText } from '@halvek/shared/values';

/** The start of a regular file; empty for all else. A cloned project can hold a link to a device, or out of itself. */
export const readStart = async (path: string, maxBytes: number): Promise<string> => {
  try {
    const found = await lstat(path);
    if (!found.isFile()) return '';
    await using file = await open(path);
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.allocUnsafe(Math.min(found.size, maxBytes)) });
    return buffer.toString('utf8', 0, bytesRead);
  } catch {
    return ''; // gone, or not ours to read
  }
};

const TEXT_EXTENSIONS = ['.md', '.txt', '.log', '.json'];

/** What can be searched of a piece of evidence. */
export const extractText = async (path: string): Promise<{ body: string; truncated: boolean }> => {
  const enoughBytes = 3 * (CONTEXT_ARTIFACT_MAX_BODY + 1); // a UTF-16 unit takes three at most
  const text = TEXT_EXTENSIONS.includes(extname(path).toLowerCase()) ? await readStart(path, enoughBytes) : '';
  return { body: cutText(text, CONTEXT_ARTIFACT_MAX_BODY), truncated: text.length > CONTEXT_ARTIFACT_MAX_BODY };
};
