import { expect, test } from 'vitest';
import { formatAttachments, humanSize } from './attachment.ts';

test.each([
  [0, '0 B'],
  [1023, '1023 B'],
  [1024, '1.0 KB'],
  [1280, '1.3 KB'],
  [1048575, '1024.0 KB'],
  [1048576, '1.0 MB'],
  [52428800, '50.0 MB'],
])('%d bytes are %s', (bytes, size) => expect(humanSize(bytes)).toBe(size));

test('attached files are listed in a block of their own', () => {
  expect(formatAttachments([])).toBe('');
  expect(formatAttachments([{ path: '/a/b.png', name: 'b.png', size: 1536, mime: 'image/png' }])).toBe(
    '\n\n[USER ATTACHMENTS]\nThe files below were attached by the user. Use the Read tool to view them (images and ' +
      'PDFs are supported):\n- /a/b.png (image/png, 1.5 KB)\n',
  );
});
