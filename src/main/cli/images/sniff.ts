/** Tells from the bytes alone what a file is: neither its name nor the program that made it is trusted. */
import type { GeneratedImage } from '@halvek/shared/domain/image';
import { cutText } from '@halvek/shared/values';

export interface ImageInfo extends Pick<GeneratedImage, 'mimeType' | 'width' | 'height'> {
  ext: 'png' | 'jpg' | 'webp';
}
interface FileInfo {
  kind: 'file';
  ext: 'pdf' | 'txt' | 'bin';
  mimeType: string;
}

/** An image shows its size within so many bytes. */
export const HEAD_BYTES = 65_536;

type Size = Pick<ImageInfo, 'width' | 'height'>;

const PNG_MAGIC = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10]);
const spells = (bytes: Buffer, at: number, word: string) => bytes.toString('latin1', at, at + word.length) === word;

export const sniffImage = (head: Buffer): ImageInfo | null => {
  if (head.subarray(0, 8).equals(PNG_MAGIC)) return checked('image/png', 'png', pngSize(head));
  if (head[0] === 0xff && head[1] === 0xd8) return checked('image/jpeg', 'jpg', jpegSize(head));
  if (spells(head, 0, 'RIFF') && spells(head, 8, 'WEBP')) return checked('image/webp', 'webp', webpSize(head));
  return null;
};

const checked = (mimeType: ImageInfo['mimeType'], ext: ImageInfo['ext'], size: Size | null): ImageInfo | null =>
  size && size.width > 0 && size.height > 0 ? { mimeType, ext, ...size } : null;

const pngSize = (bytes: Buffer): Size | null =>
  bytes.length >= 24 && spells(bytes, 12, 'IHDR')
    ? { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) }
    : null;

/** The markers 0xc0 to 0xcf begin a frame, except those of tables and extensions. */
const beginsFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
/** The markers that no length follows: start of image, restarts, and a reserved one. */
const standsAlone = (marker: number) => marker === 1 || (marker >= 0xd0 && marker <= 0xd8);

const jpegSize = (bytes: Buffer): Size | null => {
  let at = 2;
  while (at + 10 <= bytes.length && bytes[at] === 0xff) {
    const marker = bytes[at + 1]!;
    if (marker === 0xff) at += 1;
    else if (standsAlone(marker)) at += 2;
    else if (beginsFrame(marker)) return { height: bytes.readUInt16BE(at + 5), width: bytes.readUInt16BE(at + 7) };
    else {
      const length = bytes.readUInt16BE(at + 2);
      if (length < 2) return null;
      at += 2 + length;
    }
  }
  return null;
};

const webpSize = (bytes: Buffer): Size | null => {
  if (bytes.length < 30) return null;
  const low14 = 0x4000;
  if (spells(bytes, 12, 'VP8 ')) {
    if (!spells(bytes, 23, '\x9d\x01\x2a')) return null;
    return { width: bytes.readUInt16LE(26) % low14, height: bytes.readUInt16LE(28) % low14 };
  }
  if (spells(bytes, 12, 'VP8L')) {
    if (bytes[20] !== 0x2f) return null;
    const packed = bytes.readUInt32LE(21);
    return { width: (packed % low14) + 1, height: (Math.floor(packed / low14) % low14) + 1 };
  }
  if (spells(bytes, 12, 'VP8X')) return { width: bytes.readUIntLE(24, 3) + 1, height: bytes.readUIntLE(27, 3) + 1 };
  return null;
};

/** All but tab, line feed, form feed and carriage return. */
const CONTROLS = /[^\P{Cc}\t\n\f\r\x80-\x9f]/gu;

/** Null when it is no UTF-8. What is `cut` may end within a character. */
const utf8Of = (bytes: Uint8Array, cut = false): string | null => {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: cut });
  } catch {
    return null;
  }
};

const westernOf = (bytes: Uint8Array) => new TextDecoder('windows-1252').decode(bytes);

/** Whether it reads as a western language with a byte for each letter. Of another alphabet, most are no ASCII. */
const isWestern = (head: string): boolean =>
  !/[^\P{Cc}\t\n\f\r]/u.test(head) && head.replace(/[^\x80-\uffff]+/g, '').length <= head.length / 5;

/** Text may hold a stray control character, such as a terminal's bell in a log. */
const isText = (bytes: Uint8Array): boolean => {
  if (bytes.includes(0)) return false;
  const text = utf8Of(bytes);
  if (text === null) return isWestern(westernOf(bytes.subarray(0, HEAD_BYTES)));
  const controls = text.length - text.replace(CONTROLS, '').length;
  return controls <= Math.max(2, text.length / 1000);
};

/** The beginning of a text file. Many a bank's list is no UTF-8, but has a byte for each letter. */
export const beginningOf = (text: Uint8Array, bytes: number): string => {
  const head = text.subarray(0, bytes);
  return utf8Of(head, true) ?? westernOf(head);
};

const TEXT_MIME = new Map([
  ['md', 'text/markdown'],
  ['markdown', 'text/markdown'],
  ['csv', 'text/csv'],
  ['tsv', 'text/tab-separated-values'],
  ['json', 'application/json'],
  ['html', 'text/html'],
  ['htm', 'text/html'],
  ['xml', 'application/xml'],
  ['yaml', 'application/yaml'],
  ['yml', 'application/yaml'],
]);

/** What a person's file is; its name only tells which kind of text it is. */
export const sniffAttachment = (bytes: Buffer, name: string): ({ kind: 'image' } & ImageInfo) | FileInfo => {
  const image = sniffImage(bytes.subarray(0, HEAD_BYTES));
  if (image) return { kind: 'image', ...image };
  if (spells(bytes, 0, '%PDF-')) return { kind: 'file', ext: 'pdf', mimeType: 'application/pdf' };
  if (!isText(bytes)) return { kind: 'file', ext: 'bin', mimeType: 'application/octet-stream' };
  const extension = name.slice(name.lastIndexOf('.') + 1).toLowerCase();
  return { kind: 'file', ext: 'txt', mimeType: TEXT_MIME.get(extension) ?? 'text/plain' };
};

/** The name of a person's file as it may be shown: without its folders, and without characters that turn text around. */
export const sanitizeAttachmentName = (raw: string): string => {
  const shown = raw
    .replace(/^.*[\\/]/s, '')
    .replace(/[\p{Cc}\u200e\u200f\u202a-\u202e\u2066-\u2069]/gu, '')
    .trim();
  const name = cutText(shown, 255);
  return ['', '.', '..'].includes(name) ? 'attachment' : name;
};
