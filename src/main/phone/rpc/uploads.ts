import { randomUUID } from 'node:crypto';
import { cutText } from '@halvek/shared/values';
import { RemoteError } from '../remoteError.ts';
import type { Params, RemoteUploadMime } from '../wire/methods.ts';

const REMOTE_UPLOAD_IDLE_TTL_MS = 600_000;
const REMOTE_UPLOAD_MAX_SESSIONS_PER_DEVICE = 3;
/** The phone gives up on a chunk after half of it. If it has lost the upload's id, it can't end it either. */
const REMOTE_UPLOAD_BROKEN_OFF_MS = 60_000;

/** `head` is the file's first twelve bytes, one character each. */
const isIsoMedia = (head: string) => head.length === 12 && head.slice(4, 8) === 'ftyp';
const isAdts = (head: string) => head[0] === '\xff' && (head.charCodeAt(1) & 0xf6) === 0xf0;

const MEDIA: Record<RemoteUploadMime, { extension: string; begins: (head: string) => boolean }> = {
  'image/jpeg': { extension: 'jpg', begins: (head) => head.startsWith('\xff\xd8\xff') },
  'image/png': { extension: 'png', begins: (head) => head.startsWith('\x89PNG\r\n\x1a\n') },
  'image/heic': {
    extension: 'heic',
    begins: (head) => isIsoMedia(head) && /(?:hei[cxms]|hev[cx]|m[is]f1)$/.test(head),
  },
  'audio/m4a': { extension: 'm4a', begins: isIsoMedia },
  'audio/mp4': { extension: 'm4a', begins: isIsoMedia },
  'audio/aac': { extension: 'aac', begins: (head) => isAdts(head) || head.startsWith('ADIF') || isIsoMedia(head) },
  'audio/webm': { extension: 'webm', begins: (head) => head.startsWith('\x1a\x45\xdf\xa3') },
};

export const matchesMagic = (mime: RemoteUploadMime, bytes: Buffer): boolean =>
  MEDIA[mime].begins(bytes.toString('latin1', 0, 12));

/** The extension comes from the media type, against which the content is checked, never from the phone's name for it. */
export const sanitizeName = (raw: string, mime: RemoteUploadMime): string => {
  const stem = raw
    .replace(/^.*[/\\]/s, '')
    .replace(/\p{Cc}/gu, '')
    .replace(/\.[^.]*$/, '');
  return `${cutText(stem.trim(), 80) || 'upload'}.${MEDIA[mime].extension}`;
};

interface Upload extends Params<'upload.begin'> {
  chunks: Buffer[];
  received: number;
  usedAt: number;
}

/** The files that one phone is sending, chunk by chunk. Sizes and types were checked with the requests' parameters. */
export class RemoteUploads {
  readonly #uploads = new Map<string, Upload>();

  begin(file: Params<'upload.begin'>): string {
    this.#forgetIdle();
    if (this.#uploads.size >= REMOTE_UPLOAD_MAX_SESSIONS_PER_DEVICE) this.#replaceBrokenOff();
    const id = randomUUID();
    this.#uploads.set(id, { ...file, chunks: [], received: 0, usedAt: Date.now() });
    return id;
  }

  chunk({ uploadId, index, data }: Params<'upload.chunk'>): void {
    const upload = this.#require(uploadId);
    const { chunks } = upload;
    if (index !== chunks.length) throw new RemoteError('CONFLICT', `expected chunk ${chunks.length}, got ${index}.`);
    if (data.length % 4 === 1) throw new RemoteError('INVALID_PARAMS', 'chunk data is not valid base64url.');
    const bytes = Buffer.from(data, 'base64url');
    if (upload.received + bytes.length > upload.size) {
      this.#uploads.delete(uploadId);
      throw new RemoteError('PAYLOAD_TOO_LARGE', 'upload exceeds its declared size.');
    }
    chunks.push(bytes);
    upload.received += bytes.length;
    upload.usedAt = Date.now();
  }

  /** A complete file, once. */
  take(uploadId: string, wanted?: Upload['kind']): { name: string; mime: RemoteUploadMime; bytes: Buffer } {
    const { name, mime, kind, size, received, chunks } = this.#require(uploadId);
    if (received !== size) throw new RemoteError('CONFLICT', `upload incomplete (${received}/${size} bytes).`);
    if (wanted && kind !== wanted) throw new RemoteError('INVALID_PARAMS', `upload is ${kind}, expected ${wanted}.`);
    this.#uploads.delete(uploadId);
    const bytes = Buffer.concat(chunks);
    if (!matchesMagic(mime, bytes)) throw new RemoteError('UNSUPPORTED_MEDIA', `upload content is not ${mime}.`);
    return { name: sanitizeName(name, mime), mime, bytes };
  }

  #require(uploadId: string): Upload {
    this.#forgetIdle();
    const upload = this.#uploads.get(uploadId);
    if (!upload) throw new RemoteError('NOT_FOUND', 'upload not found or expired.');
    return upload;
  }

  #forgetIdle(): void {
    const latest = Date.now() - REMOTE_UPLOAD_IDLE_TTL_MS;
    for (const [id, { usedAt }] of this.#uploads) if (usedAt <= latest) this.#uploads.delete(id);
  }

  /** A whole one stays: a voice message to a paused mission can still be sent once that goes on. */
  #replaceBrokenOff(): void {
    const unfinished = [...this.#uploads].filter(([, { received, size }]) => received < size);
    const [idlest] = unfinished.sort(([, a], [, b]) => a.usedAt - b.usedAt);
    if (!idlest || idlest[1].usedAt > Date.now() - REMOTE_UPLOAD_BROKEN_OFF_MS) {
      throw new RemoteError('BUSY', 'Too many uploads in progress for this device.');
    }
    this.#uploads.delete(idlest[0]);
  }
}
