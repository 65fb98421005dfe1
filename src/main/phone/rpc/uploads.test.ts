import { afterEach, expect, test, vi } from 'vitest';
import { matchesMagic, RemoteUploads, sanitizeName } from './uploads.ts';

afterEach(() => vi.useRealTimers());

const JPEG = { name: 'a', mime: 'image/jpeg', kind: 'image', size: 6 } as const;

test('a mistake that the phone can mend leaves the upload; too many bytes end it', () => {
  const uploads = new RemoteUploads();
  const uploadId = uploads.begin(JPEG);
  const chunk = (index: number, data = '_9j_') => uploads.chunk({ uploadId, index, data });
  expect(() => chunk(1)).toThrow('expected chunk 0, got 1.');
  expect(() => chunk(0, 'AAAAA')).toThrow('not valid base64url');
  chunk(0);
  expect(() => uploads.take(uploadId)).toThrow('upload incomplete (3/6 bytes).');
  chunk(1);
  expect(() => uploads.take(uploadId, 'audio')).toThrow('upload is image, expected audio.');
  expect(() => chunk(2)).toThrow('exceeds its declared size');
  expect(() => uploads.take(uploadId)).toThrow('not found');
});

test('three uploads are open at a time, for ten idle minutes; one that broke off gives way to a new one', () => {
  vi.useFakeTimers();
  const uploads = new RemoteUploads();
  const [first, second, third] = [1, 2, 3].map(() => uploads.begin(JPEG));
  const outcome = (uploadId = '') => {
    try {
      return uploads.take(uploadId);
    } catch (error) {
      return (error as Error).message;
    }
  };
  vi.advanceTimersByTime(59_999);
  uploads.chunk({ uploadId: first!, index: 0, data: '_9j_' });
  expect(() => uploads.begin(JPEG)).toThrow('Too many uploads');
  vi.advanceTimersByTime(1);
  uploads.begin(JPEG);
  expect([first, second, third].map(outcome)).toEqual([
    'upload incomplete (3/6 bytes).',
    'upload not found or expired.',
    'upload incomplete (0/6 bytes).',
  ]);
  vi.advanceTimersByTime(599_998);
  expect([first, third].map(outcome)).toEqual(['upload incomplete (3/6 bytes).', 'upload not found or expired.']);
});

test('a whole upload that is not taken yet gives way to none', () => {
  vi.useFakeTimers();
  const uploads = new RemoteUploads();
  const waiting = [1, 2, 3].map(() => uploads.begin({ ...JPEG, size: 3 }));
  for (const uploadId of waiting) uploads.chunk({ uploadId, index: 0, data: '_9j_' });
  vi.advanceTimersByTime(599_999);
  expect(() => uploads.begin(JPEG)).toThrow('Too many uploads');
  expect(waiting.map((uploadId) => uploads.take(uploadId).bytes.length)).toEqual([3, 3, 3]);
});

test.each([
  ['image/heic', '....ftypmif1', '....ftypisom'],
  ['audio/m4a', '....ftypM4A ', '....ftyp'],
  ['audio/aac', '\xff\xf9', '\xff\xfb'],
  ['audio/webm', '\x1a\x45\xdf\xa3', 'RIFF'],
] as const)('%s is known by its first bytes', (mime, right, wrong) => {
  expect([right, wrong].map((head) => matchesMagic(mime, Buffer.from(head, 'latin1')))).toEqual([true, false]);
});

test.each([
  ['C:\\Users\\me\\photo.PNG', 'photo.jpg'],
  ['../.png', 'upload.jpg'],
  ['a\0.tar.sh', 'a.tar.jpg'],
])('the photo %j is stored as %j', (raw, name) => expect(sanitizeName(raw, 'image/jpeg')).toBe(name));
