import { expect, test } from 'vitest';
import { sanitizeAttachmentName, sniffAttachment, sniffImage } from './sniff.ts';

const bytes = (...parts: (string | number[])[]) =>
  Buffer.concat(parts.map((part) => (typeof part === 'string' ? Buffer.from(part, 'latin1') : Buffer.from(part))));
const png = (width: number, height: number) =>
  bytes('\x89PNG\r\n\x1a\n', [0, 0, 0, 13], 'IHDR', [0, 0, 0, width, 0, 0, 0, height]);
const webp = (chunk: string, ...parts: (string | number[])[]) =>
  bytes('RIFF....WEBP', chunk, '....', ...parts, Array(12).fill(0) as number[]);

const start = [0xff, 0xd8];
const comment = [0xff, 0xfe, 0, 4, 65, 66];
const frame = (marker: number) => [0xff, marker, 0, 17, 8, 1, 0, 2, 0, 3, 1, 1];
const noise = Array(12).fill(0) as number[];

test.each([
  ['a PNG', png(7, 9), 'png', 7, 9],
  ['a PNG without a width', png(0, 9)],
  ['a cut PNG', png(7, 9).subarray(0, 20)],
  ['a JPEG', bytes(start, comment, frame(0xc0)), 'jpg', 512, 256],
  ['a progressive JPEG with fill bytes', bytes(start, comment, [0xff, 0xff], frame(0xc2)), 'jpg', 512, 256],
  ['a JPEG with a wrong length', bytes(start, [0xff, 0xfe, 0, 1], frame(0xc0))],
  ['a JPEG whose frame lies behind the head', bytes(start, [0xff, 0xe1, 0xff, 0xff], noise)],
  ['a lossy WebP', webp('VP8 ', [0, 0, 0, 0x9d, 1, 0x2a, 5, 0x40, 6, 0]), 'webp', 5, 6],
  ['a lossy WebP without its mark', webp('VP8 ', [0, 0, 0, 0, 1, 0x2a, 5, 0, 6, 0])],
  ['a lossless WebP', webp('VP8L', [0x2f, 4, 0x40, 1, 0]), 'webp', 5, 6],
  ['an extended WebP of one pixel', webp('VP8X', [0, 0, 0, 0]), 'webp', 1, 1],
  ['a sound', webp('WAVE')],
  ['nothing', bytes()],
])('%s', (_name, head, ext?: string, width?: number, height?: number) => {
  const found = sniffImage(head);
  expect(found && [found.ext, found.width, found.height]).toEqual(ext ? [ext, width, height] : null);
});

const bells = '\u0007'.repeat(3);
test.each([
  ['picture.txt', png(1, 1), 'png', 'image/png'],
  ['a.bin', Buffer.from('%PDF-1.7'), 'pdf', 'application/pdf'],
  ['notes.MD', Buffer.from('# Olá'), 'txt', 'text/markdown'],
  ['README', Buffer.from('hello'), 'txt', 'text/plain'],
  ['conta.csv', bytes('Data;Descri\xe7\xe3o;Valor\r\n03/01;P\xe3o;\x80 5'), 'txt', 'text/csv'],
  ['a.txt', bytes('\xcf\xf0\xe8\xe2\xe5\xf2'), 'bin', 'application/octet-stream'], // Russian, or anything
  ['a.bin', bytes('almost a text, but for \xe7 and \x01'), 'bin', 'application/octet-stream'],
  ['a.txt', Buffer.from('a\0b'), 'bin', 'application/octet-stream'],
  ['a.log', Buffer.from(bells.padEnd(3000, 'x')), 'txt', 'text/plain'],
  ['a.log', Buffer.from(`${bells}\u0007`.padEnd(3000, 'x')), 'bin', 'application/octet-stream'],
])('an upload named %s (%#)', (name, content, ext, mimeType) => {
  expect(sniffAttachment(content, name)).toMatchObject({ kind: ext === 'png' ? 'image' : 'file', ext, mimeType });
});

test.each([
  [String.raw`C:\Users\a\report.pdf`, 'report.pdf'],
  ['../../etc/passwd', 'passwd'],
  ['\u202egpj.exe', 'gpj.exe'],
  ['\u200e\u2066', 'attachment'],
  ['a/..', 'attachment'],
  [`${'a'.repeat(254)}😀`, 'a'.repeat(254)], // never half an emoji
])('%j is shown as %j', (raw, name) => {
  expect(sanitizeAttachmentName(raw)).toBe(name);
});
