/** Pictures for agents. A person sees those of a bot under its reply; missions get a file. */
import {
  GenerateImageInput,
  type GeneratedImage,
  type ImageErrorCode,
  MAX_IMAGES_PER_TURN,
} from '@halvek/shared/domain/image';
import { ImageError } from '../../cli/images/imageError.ts';
import type { GenerateImageResult, ImageRequest } from '../../cli/images/service.ts';
import { neutralize } from '../../common/untrustedText.ts';
import { isBotCaller, MEDIA_MCP_SERVER } from '../access.ts';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';

export interface ImageGenerator {
  generate(request: ImageRequest): Promise<GenerateImageResult>;
  pathOf(scope: ImageRequest['scope'], imageId: string): Promise<string | null>;
}

/** Holds the pictures of a bot's turn until its reply is there. */
export interface BotImageHost {
  resolve(context: ToolCallContext): BotTurn | { code: ImageErrorCode };
  count(turn: string): number;
  deliver(turn: string, image: GeneratedImage): void;
}
export interface BotTurn {
  bot: { id: string; tools: { canGenerateImages: boolean; imageModel: string | null } };
  conversationId: string;
  runId: string;
  signal: AbortSignal;
}

/** What the image CLI said may reach the agent, but not as instructions. */
const explained = async <T>(work: () => Promise<T>) => {
  try {
    return await work();
  } catch (error) {
    const code = error instanceof ImageError ? error.code : 'image/cli-failed';
    return fail(code, neutralize(error instanceof Error ? error.message : String(error), 2000));
  }
};

export const imageTools = ({ state, services, guardCardAccess }: ToolKit) => {
  const botCall = async (images: ImageGenerator, input: GenerateImageInput, context: ToolCallContext) => {
    const host = services.botImages?.();
    if (!host) return fail('image/unavailable', 'Image generation is not available for bots in this build.');
    const turn = host.resolve(context);
    if ('code' in turn) {
      return fail(turn.code, 'This bot has no live turn, so there is nothing to attach an image to.');
    }
    const { bot, conversationId, runId, signal } = turn;
    if (!bot.tools.canGenerateImages) {
      return fail(
        'image/disabled',
        'Image generation is switched off for this bot. The person turns it on by editing the bot → "Advanced" → "Can generate images" ("Avançado" → "Pode gerar imagens").',
      );
    }
    if (host.count(runId) >= MAX_IMAGES_PER_TURN) {
      return fail('image/limit', `At most ${MAX_IMAGES_PER_TURN} images per answer. Describe the rest in words.`);
    }
    const { image } = await images.generate({
      ...input,
      cardId: null,
      copyTo: null,
      scope: { kind: 'bot', botId: bot.id, conversationId },
      caller: { kind: 'bot', id: bot.id },
      preferredModel: bot.tools.imageModel,
      signal,
    });
    host.deliver(runId, image);
    const { id: imageId, width, height, model } = image;
    return { ok: true, imageId, width, height, model, note: 'Shown to the user under your reply.' };
  };

  const missionCall = async (
    images: ImageGenerator,
    input: GenerateImageInput,
    missionId: string,
    paneId: string | null,
  ) => {
    const { image, ...result } = await images.generate({
      ...input,
      scope: { kind: 'mission', missionId },
      caller: paneId === null ? { kind: 'maestro', id: missionId } : { kind: 'pilot', id: paneId },
    });
    const { id: imageId, width, height, model } = image;
    return { ok: true, imageId, width, height, model, ...result };
  };

  return [
    defineTool({
      name: 'generate_image',
      title: 'Generate an image',
      description:
        'Create ONE raster image (photo, illustration, icon, banner) from a text description with an image-capable CLI on this machine. Takes 20-60 s. Use it only when the answer or the task needs a picture. Bots: the app shows the image to the user under your reply, so you get back only an id — never paste paths or markdown images. Missions: pass `cardId` to attach the image to that board card; executors may also pass `copyTo` (a path relative to their workspace) to place the file there. Which image model runs is decided by the service, not by you: unless you name `model`, it uses the bot preference or the only verified generator, and when several qualify the service asks Ovix (which_image_model) — that choice applies to mission calls too, so describe WHAT the image must look like and what it is for (`purpose`) instead of choosing a model. On image/no-capable-cli do not retry: tell the user which CLIs can generate images (Codex today).',
      input: GenerateImageInput,
      callers: 'both',
      bot: true,
      server: MEDIA_MCP_SERVER,
      available: () => Boolean(services.images?.()),
      async handler(input, context) {
        const images = services.images?.();
        if (!images) return fail('image/unavailable', 'Image generation is not available in this build.');
        if (isBotCaller(context)) return explained(() => botCall(images, input, context));

        const { paneId } = context;
        const missionId = paneId === null ? context.missionId : state.panes.findPane(paneId)?.missionId;
        if (!missionId) {
          return fail(
            'NO_MISSION',
            'generate_image is mission-scoped here — call it from a session with a mission identity.',
          );
        }
        if (input.copyTo !== null && paneId === null) {
          return fail(
            'image/bad-target',
            'copyTo is for executor panes only: the maestro has no workspace. Pass cardId to attach the image instead.',
          );
        }
        if (input.cardId !== null) guardCardAccess(context, input.cardId);
        return explained(() => missionCall(images, input, missionId, paneId));
      },
    }),
  ];
};
