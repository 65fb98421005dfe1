import { z } from 'zod';
import { count } from '../schema.ts';

export const MAX_ATTACHMENT_BYTES = 50 * 1024 * 1024;
/** The longest base64 text of one attachment; a longer one is refused before it is decoded. */
export const MAX_ATTACHMENT_BASE64_LENGTH = Math.ceil(MAX_ATTACHMENT_BYTES / 3) * 4 + 4;

/** A file that the user gave with a brief, a message or a prompt. */
export const Attachment = z.object({
  path: z.string(), // of the stored copy, which agents read
  name: z.string(),
  size: count(),
  mime: z.string(),
  id: z.string().optional(), // of an upload, by which a client finds its file again
});
export type Attachment = z.infer<typeof Attachment>;

/** A size for people, such as "1.3 KB". */
export const humanSize = (bytes: number): string => {
  if (bytes >= 1024 * 1024) return `${(bytes / (1024 * 1024)).toFixed(1)} MB`;
  if (bytes >= 1024) return `${(bytes / 1024).toFixed(1)} KB`;
  return `${bytes} B`;
};

/** The block that tells an agent about attached files; it is appended to a prompt. */
export const formatAttachments = (files: readonly Attachment[]): string =>
  files.length === 0
    ? ''
    : [
        '',
        '',
        '[USER ATTACHMENTS]',
        'The files below were attached by the user. Use the Read tool to view them (images and PDFs are supported):',
        ...files.map(({ path, mime, size }) => `- ${path} (${mime}, ${humanSize(size)})`),
        '',
      ].join('\n');
