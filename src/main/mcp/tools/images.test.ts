import { expect, test, vi } from 'vitest';
import { ImageError } from '../../cli/images/imageError.ts';
import type { ToolServices } from '../kit/services.ts';
import { aCard, aMission, aPane, pilot, testTools } from '../kit/testing.ts';
import { type BotImageHost, type ImageGenerator, imageTools } from './images.ts';

const image = {
  id: '11111111-1111-4111-8111-111111111111',
  mimeType: 'image/png',
  width: 3,
  height: 2,
  bytes: 70,
  adapter: 'codex',
  model: 'gpt-6-luna',
  prompt: 'a cat',
  createdAt: 1,
} as const;

const tools = (services: ToolServices = {}) => {
  const generate = vi.fn<ImageGenerator['generate']>(async () => ({
    image,
    path: '/images/a.png',
    attachmentId: null,
    copiedTo: null,
  }));
  const records = {
    missions: [aMission(), aMission({ id: 'm2' })],
    panes: [aPane({ id: 'p1', missionId: 'm1' })],
    boardCards: [aCard({ id: 'c1', missionId: 'm1', assigneePaneId: 'p2' }), aCard({ id: 'c2', missionId: 'm2' })],
  };
  return {
    generate,
    ...testTools(imageTools, records, { images: () => ({ generate, pathOf: async () => null }), ...services }),
  };
};

test('a mission gets the file', async () => {
  const { call, generate } = tools();
  expect(await call('generate_image', { prompt: 'a cat', copyTo: 'cat.png' }, pilot('p1'))).toEqual({
    ok: true,
    imageId: image.id,
    path: '/images/a.png',
    width: 3,
    height: 2,
    model: 'gpt-6-luna',
    attachmentId: null,
    copiedTo: null,
  });
  expect(generate.mock.lastCall![0]).toMatchObject({
    copyTo: 'cat.png',
    scope: { kind: 'mission', missionId: 'm1' },
    caller: { kind: 'pilot', id: 'p1' },
  });
  await call('generate_image', { prompt: 'a cat', cardId: 'c1' });
  expect(generate.mock.lastCall![0]).toMatchObject({ cardId: 'c1', caller: { kind: 'maestro', id: 'm1' } });
});

test.each([
  [{ copyTo: 'cat.png' }, { missionId: 'm1' }, 'image/bad-target'],
  [{ cardId: 'c2' }, { missionId: 'm1' }, 'FOREIGN_MISSION'],
  [{ cardId: 'c1' }, pilot('p1'), 'BOARD_NOT_ASSIGNED'],
  [{}, { missionId: null }, 'NO_MISSION'],
  [{}, pilot('gone'), 'NO_MISSION'],
])('%j from %j is refused before anything is drawn: %s', async (args, caller, code) => {
  const { call, generate } = tools();
  const refusal = await call('generate_image', { prompt: 'a cat', ...args }, caller);
  expect(refusal).toMatchObject({ ok: false, code });
  expect(generate).not.toHaveBeenCalled();
});

test('what a CLI complains of is told with its code, and cut', async () => {
  const { call, generate } = tools();
  generate.mockRejectedValueOnce(new ImageError('image/refused', 'x'.repeat(3000)));
  const { code, message } = await call('generate_image', { prompt: 'a cat' });
  expect([code, message]).toEqual(['image/refused', `${'x'.repeat(2000)}\n… [truncated by Halvek Evu]`]);
  generate.mockRejectedValueOnce(new Error('disk full'));
  expect(await call('generate_image', { prompt: 'a cat' })).toMatchObject({ code: 'image/cli-failed' });
});

test("a bot's picture goes under its reply, at most four of them, and only when the person allows it", async () => {
  const held: unknown[] = [];
  const bot = { id: 'b1', tools: { canGenerateImages: true, imageModel: 'gpt-6-sol' } };
  const { signal } = new AbortController();
  const host: BotImageHost = {
    resolve: ({ botId }) =>
      botId === 'b1' ? { bot, conversationId: 'c1', runId: 'turn', signal } : { code: 'image/unavailable' },
    count: () => held.length,
    deliver: (_turn, delivered) => void held.push(delivered),
  };
  const { call, generate } = tools({ botImages: () => host });
  const draw = (botId = 'b1') =>
    call('generate_image', { prompt: 'a cat', cardId: 'c2', copyTo: 'cat.png' }, { caller: 'bot', botId });

  expect(await draw()).toEqual({
    ok: true,
    imageId: image.id,
    width: 3,
    height: 2,
    model: 'gpt-6-luna',
    note: 'Shown to the user under your reply.',
  });
  expect(generate.mock.lastCall![0]).toMatchObject({
    cardId: null,
    copyTo: null,
    preferredModel: 'gpt-6-sol',
    scope: { kind: 'bot', botId: 'b1', conversationId: 'c1' },
  });
  await Promise.all([draw(), draw(), draw()]);
  expect(await draw()).toMatchObject({ code: 'image/limit' });
  expect(held).toHaveLength(4);
  bot.tools.canGenerateImages = false;
  expect(await draw()).toMatchObject({ code: 'image/disabled' });
  expect(await draw('b2')).toMatchObject({ code: 'image/unavailable' });
  expect(generate).toHaveBeenCalledTimes(4);
});
