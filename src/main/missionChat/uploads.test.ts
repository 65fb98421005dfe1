import { expect, test } from 'vitest';
import { MAX_ATTACHMENT_BASE64_LENGTH } from '@halvek/shared/domain/attachment';
import { isValidBase64, MissionAttachmentRegistry } from './uploads.ts';

const registry = () => {
  let count = 0;
  return new MissionAttachmentRegistry(
    async (_missionId, name, data) => {
      if (name === 'full.png') throw new Error('disk full');
      const mime = name.endsWith('.png') ? 'image/png' : 'application/octet-stream';
      return { path: `/files/${name}`, name, size: data.length, mime };
    },
    () => `u${++count}`,
  );
};

test.each([
  ['aGk=', true],
  ['aA==', true],
  ['aGkh', true],
  ['', false],
  ['aGk', false],
  ['aGk\n', false],
  ['a===', false],
  ['====', false],
  ['aA==aA==', false],
  ['-_-_', false],
])('%j as base64: %s', (data, isValid) => expect(isValidBase64(data)).toBe(isValid));

test('a file keeps the type of its extension, else the one that its sender declares', async () => {
  const uploads = registry();
  expect((await uploads.save('m1', 'a.png', 'aGk=', 'text/plain')).attachment.mime).toBe('image/png');
  expect((await uploads.save('m1', 'a.xyz', 'aGk=', 'model/xyz')).attachment).toMatchObject({
    id: 'u2',
    mime: 'model/xyz',
  });
  expect((await uploads.save('m1', 'a.xyz', 'aGk=')).attachment.mime).toBe('application/octet-stream');
});

test.each([
  ['a.png', 'aGk', { status: 400, code: 'BAD_REQUEST' }],
  ['a.png', 'a'.repeat(MAX_ATTACHMENT_BASE64_LENGTH), { status: 413, code: 'TOO_LARGE' }],
  ['a.png', 'a'.repeat(MAX_ATTACHMENT_BASE64_LENGTH + 4), { status: 413, code: 'TOO_LARGE' }],
  ['full.png', 'aGk=', { status: 413, message: 'disk full' }],
])('%s of %.5s… is refused', async (name, data, error) => {
  await expect(registry().save('m1', name, data)).rejects.toMatchObject(error);
});

test('the 500 latest files are found again, all that are asked for or none', async () => {
  const uploads = registry();
  for (let n = 1; n <= 501; n++) await uploads.save(undefined, 'a.png', 'aGk=');
  expect(uploads.resolve(['u501', 'u2']).map(({ id, attachment }) => [id, attachment.id])).toEqual([
    ['u501', 'u501'],
    ['u2', 'u2'],
  ]);
  expect(() => uploads.resolve(['u2', 'u1'])).toThrow('"u1" does not exist');
});
