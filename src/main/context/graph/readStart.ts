import { lstat, open } from 'node:fs/promises';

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
