import { randomUUID } from 'node:crypto';
import { type Attachment, MAX_ATTACHMENT_BASE64_LENGTH, MAX_ATTACHMENT_BYTES } from '@halvek/shared/domain/attachment';
import { SaasBridgeError } from '../common/saasBridgeError.ts';

interface Upload {
  id: string;
  attachment: Attachment;
}

/** Files that are remembered; the eldest is forgotten first. */
export const REGISTRY_MAX = 500;
/** What the store says of a file whose extension it does not know. */
const UNKNOWN_MIME = 'application/octet-stream';

/** Plain base64. Searched for a wrong character, as one pattern over 70 MB would overflow the matcher's memory. */
export const isValidBase64 = (data: string): boolean => {
  if (data.length === 0 || data.length % 4 !== 0) return false;
  const end = data.search(/[^A-Za-z0-9+/]/);
  return end === -1 || (end > 0 && /^={1,2}$/.test(data.slice(end, end + 3)));
};

/** Keeps the files that a companion uploads, until its message or mission names them by their ids. */
export class MissionAttachmentRegistry {
  readonly #saveData: (missionId: string | undefined, name: string, base64: string) => Promise<Attachment>;
  readonly #newId: () => string;
  readonly #uploads = new Map<string, Attachment>();

  constructor(
    saveData: (missionId: string | undefined, name: string, base64: string) => Promise<Attachment>,
    newId: () => string = randomUUID,
  ) {
    this.#saveData = saveData;
    this.#newId = newId;
  }

  async save(missionId: string | undefined, name: string, data: string, declaredMime?: string): Promise<Upload> {
    const isTooLong = data.length > MAX_ATTACHMENT_BASE64_LENGTH;
    if (!isTooLong && !isValidBase64(data)) {
      throw new SaasBridgeError(400, 'BAD_REQUEST', '"data" is not valid base64.');
    }
    if (isTooLong || Buffer.byteLength(data, 'base64') > MAX_ATTACHMENT_BYTES) {
      throw new SaasBridgeError(413, 'TOO_LARGE', `"${name}" exceeds the 50 MB attachment limit.`);
    }
    const stored = await this.#saveData(missionId, name, data).catch((error: unknown) => {
      throw new SaasBridgeError(413, 'TOO_LARGE', error instanceof Error ? error.message : String(error));
    });

    const id = this.#newId();
    const mime = stored.mime === UNKNOWN_MIME ? declaredMime || UNKNOWN_MIME : stored.mime;
    const attachment = { ...stored, mime, id };
    this.#uploads.set(id, attachment);
    if (this.#uploads.size > REGISTRY_MAX) this.#uploads.delete(this.#uploads.keys().next().value!);
    return { id, attachment };
  }

  /** Gives all of the uploads, or none. */
  resolve(ids: readonly string[]): Upload[] {
    return ids.map((id) => {
      const attachment = this.#uploads.get(id);
      if (attachment) return { id, attachment };
      throw new SaasBridgeError(
        404,
        'NOT_FOUND',
        `Attachment "${id}" does not exist — it was never uploaded, or it aged out of the upload pantry.`,
      );
    });
  }
}
