/** The pictures and files that belong to missions and conversations. They are found by their ids, never by a path. */
import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { chmod, copyFile, lstat, mkdir, open, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { BotMessageAttachment } from '@halvek/shared/domain/bot/conversation';
import { MAX_GENERATED_IMAGE_BYTES } from '@halvek/shared/domain/image';
import { writeSecretFileAtomic } from '../../common/secretFile.ts';
import { ImageError } from './imageError.ts';
import { HEAD_BYTES, type ImageInfo, sanitizeAttachmentName, sniffAttachment, sniffImage } from './sniff.ts';

export type ImageScope =
  | { kind: 'mission'; missionId: string }
  | { kind: 'bot'; botId: string; conversationId: string };
/** Everything of one bot, to be deleted with it. */
type BotScope = { kind: 'bot'; botId: string };

/** An id both as made by us and as the CLIs print it. */
export const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;
const SEGMENT = /^[\w-]{1,80}$/;

const MIME_BY_EXT = {
  png: 'image/png',
  jpg: 'image/jpeg',
  webp: 'image/webp',
  pdf: 'application/pdf',
  txt: 'text/plain',
  bin: 'application/octet-stream',
} as const;
const EXTENSIONS = Object.keys(MIME_BY_EXT) as (keyof typeof MIME_BY_EXT)[];
const IMAGE_EXTENSIONS = EXTENSIONS.slice(0, 3);

interface StoredImage extends ImageInfo {
  path: string;
  bytes: number;
}

const isFile = (path: string) =>
  lstat(path).then(
    (found) => found.isFile(),
    () => false,
  );

const checkSize = (what: string, bytes: number) => {
  if (bytes >= 1 && bytes <= MAX_GENERATED_IMAGE_BYTES) return;
  const isEmptyUpload = what === 'file' && bytes === 0;
  const size = isEmptyUpload ? 'empty' : `${bytes} bytes (limit ${MAX_GENERATED_IMAGE_BYTES})`;
  throw new ImageError('image/bad-output', `the ${what} is ${size}`);
};

/** Fails unless the file that a CLI has left is a picture. */
const inspect = async (path: string): Promise<Omit<StoredImage, 'path'>> => {
  const found = await lstat(path).catch(() => null);
  if (!found?.isFile()) throw new ImageError('image/bad-output', 'the CLI output is not a regular file');
  checkSize('generated file', found.size);
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(HEAD_BYTES), 0, HEAD_BYTES, 0);
    const image = sniffImage(buffer.subarray(0, bytesRead));
    if (image) return { ...image, bytes: found.size };
  } finally {
    await file.close();
  }
  throw new ImageError('image/bad-output', 'the generated file is not a png, jpeg or webp image');
};

export class ImageStore {
  readonly #root: string;

  constructor(root: string) {
    this.#root = root;
  }

  /** Copies a picture that a CLI has made. */
  async keepImage(scope: ImageScope, id: string, source: string): Promise<StoredImage> {
    const image = await inspect(source);
    const path = join(await this.#makeFolder(scope), `${id}.${image.ext}`);
    await copyFile(source, path, constants.COPYFILE_EXCL);
    await chmod(path, 0o600);
    return { ...image, path };
  }

  /** Keeps a file that the person gives to a conversation. */
  async storeUpload(scope: ImageScope, name: string, content: Buffer): Promise<BotMessageAttachment> {
    this.requireFolder(scope);
    checkSize('file', content.length);
    const { ext, ...kind } = sniffAttachment(content, name);
    const id = randomUUID();
    await writeSecretFileAtomic(join(await this.#makeFolder(scope), `${id}.${ext}`), content);
    return { id, name: sanitizeAttachmentName(name), bytes: content.length, ...kind };
  }

  /** A picture, as a page can show it. */
  async readDataUrl(
    scope: ImageScope,
    id: string,
  ): Promise<{ mimeType: ImageInfo['mimeType']; dataUrl: string } | null> {
    const found = await this.#find(scope, id, IMAGE_EXTENSIONS);
    const content = found && (await readFile(found.path).catch(() => null));
    if (!content) return null;
    const mimeType = MIME_BY_EXT[found.ext] as ImageInfo['mimeType'];
    return { mimeType, dataUrl: `data:${mimeType};base64,${content.toString('base64')}` };
  }

  /** The path of a picture; null for a file of any other kind. */
  async pathOf(scope: ImageScope, id: string): Promise<string | null> {
    return (await this.#find(scope, id, IMAGE_EXTENSIONS))?.path ?? null;
  }

  async attachmentPathOf(scope: ImageScope, id: string): Promise<string | null> {
    return (await this.#find(scope, id, EXTENSIONS))?.path ?? null;
  }

  /** False when there is none. */
  async discardUpload(scope: ImageScope, id: string): Promise<boolean> {
    const path = await this.attachmentPathOf(scope, id);
    if (path) await rm(path, { force: true }).catch(() => {}); // nobody can reach it any more
    return path !== null;
  }

  async purge(scope: ImageScope | BotScope): Promise<void> {
    const folder = this.#folderOf(scope);
    if (folder) await rm(folder, { recursive: true, force: true }).catch(() => {}); // nobody can reach it any more
  }

  requireFolder(scope: ImageScope): string {
    const folder = this.#folderOf(scope);
    if (!folder) throw new ImageError('image/unavailable', 'invalid image scope');
    return folder;
  }

  /** null for an id that could lead elsewhere. */
  #folderOf(scope: ImageScope | BotScope): string | null {
    const { kind, ...ids } = scope;
    const segments = Object.values(ids);
    return segments.every((id) => SEGMENT.test(id)) ? join(this.#root, `${kind}s`, ...segments) : null;
  }

  async #makeFolder(scope: ImageScope): Promise<string> {
    const folder = this.requireFolder(scope);
    await mkdir(folder, { recursive: true, mode: 0o700 });
    return folder;
  }

  async #find(scope: ImageScope, id: string, extensions: typeof EXTENSIONS) {
    const folder = this.#folderOf(scope);
    if (!folder || !UUID.test(id)) return null;
    for (const ext of extensions) {
      const path = join(folder, `${id}.${ext}`);
      if (await isFile(path)) return { path, ext };
    }
    return null;
  }
}
