import { expect, test } from 'vitest';
import { GeneratedImage, GenerateImageInput, imageCapabilityOf } from './image.ts';

test.each([
  ['codex', 'verified'],
  ['grok', 'unverified'],
  ['claude', undefined],
  ['constructor', undefined],
  ['', undefined],
  [null, undefined],
])('image generator of %s: %s', (adapter, status) => {
  expect(imageCapabilityOf(adapter)?.status).toBe(status);
});

test('an image request needs a prompt alone', () => {
  expect(GenerateImageInput.parse({ prompt: 'a cat' })).toEqual({
    prompt: 'a cat',
    aspect: 'square',
    purpose: '',
    model: null,
    cardId: null,
    copyTo: null,
  });
  expect(GenerateImageInput.safeParse({ prompt: '' }).success).toBe(false);
});

test.each([
  [{}, true],
  [{ bytes: 20_971_520 }, true],
  [{ bytes: 20_971_521 }, false],
  [{ bytes: 0 }, false],
  [{ model: undefined }, false],
  [{ createdAt: 1.5 }, false],
])('a generated image with %j: %s', (fields, valid) => {
  const image = {
    id: '11111111-1111-4111-8111-111111111111',
    mimeType: 'image/png',
    width: 1,
    height: 1,
    bytes: 1,
    adapter: 'codex',
    model: null,
    prompt: 'a cat',
    createdAt: 1,
  };
  expect(GeneratedImage.safeParse({ ...image, ...fields }).success).toBe(valid);
});
