import { readFile } from 'node:fs/promises';
import path from 'node:path';
import type { Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import type { ImageGenerationService } from './service.ts';

export const imageHandlers = (
  images: ImageGenerationService,
  botOf: (conversationId: string) => string | undefined,
  getWindow: () => Window | null,
): Handlers<'bots:imageRead' | 'bots:imageSave'> => {
  /** Where a picture lies: derived from the stored conversation, never taken from the page. */
  const scopeOf = (conversationId: string) => {
    const botId = botOf(conversationId);
    return botId === undefined ? null : { kind: 'bot' as const, botId, conversationId };
  };
  return {
    'bots:imageRead': ({ conversationId, imageId }) => {
      const scope = scopeOf(conversationId);
      return scope && images.readDataUrl(scope, imageId);
    },
    'bots:imageSave': async ({ conversationId, imageId }) => {
      const scope = scopeOf(conversationId);
      const file = scope && (await images.pathOf(scope, imageId));
      const window = getWindow();
      if (!file || !window) return { saved: false };
      return { saved: await window.saveFile(path.basename(file), await readFile(file)) };
    },
  };
};
