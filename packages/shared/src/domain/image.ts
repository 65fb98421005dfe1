import { z } from 'zod';
import { epochMs, text } from '../schema.ts';
import { own } from '../values.ts';
import type { AdapterId } from './adapter.ts';

export const MAX_GENERATED_IMAGE_BYTES = 20 * 1024 * 1024;
export const MAX_IMAGES_PER_TURN = 4;

export const IMAGE_ERROR_CODES = {
  UNAVAILABLE: 'image/unavailable',
  NO_CAPABLE_CLI: 'image/no-capable-cli',
  MODEL_NOT_CAPABLE: 'image/model-not-capable',
  DISABLED: 'image/disabled', // this bot may not make images
  BUSY: 'image/busy',
  TIMEOUT: 'image/timeout',
  CANCELED: 'image/canceled',
  NO_OUTPUT: 'image/no-output', // the CLI answered without a file, as a rule to refuse
  REFUSED: 'image/refused',
  RATE_LIMITED: 'image/rate-limited',
  BAD_OUTPUT: 'image/bad-output',
  LIMIT: 'image/limit',
  CLI_FAILED: 'image/cli-failed',
  BAD_TARGET: 'image/bad-target',
} as const;
export type ImageErrorCode = (typeof IMAGE_ERROR_CODES)[keyof typeof IMAGE_ERROR_CODES];

export const ImageAspect = z.enum(['square', 'landscape', 'portrait']);
export type ImageAspect = z.infer<typeof ImageAspect>;

export type ImageCapability = {
  adapter: AdapterId;
  status: 'verified' | 'unverified'; // an unverified one is never chosen by itself
  strengths: string;
};

/** The agent CLIs that can make images. */
export const IMAGE_CAPABILITIES = {
  codex: {
    adapter: 'codex',
    status: 'verified',
    strengths: 'OpenAI image model: photos, illustrations, icons, legible text in images',
  },
  grok: {
    adapter: 'grok',
    status: 'unverified',
    strengths: 'xAI Grok Imagine: photos and illustrations; not on free tiers',
  },
  cursor: {
    adapter: 'cursor',
    status: 'unverified',
    strengths: 'Cursor image generation (Nano Banana): illustrations and UI assets',
  },
} as const satisfies Partial<Record<AdapterId, ImageCapability>>;

export const imageCapabilityOf = (adapter: string | null): ImageCapability | null =>
  own<ImageCapability>(IMAGE_CAPABILITIES, adapter ?? '') ?? null;

/** What an agent asks of the image tool. */
export const GenerateImageInput = z.object({
  prompt: text(1, 4000),
  aspect: ImageAspect.default('square'),
  purpose: text(280).default(''),
  model: text(128).nullable().default(null), // null: automatic
  cardId: text(64).nullable().default(null), // the board card that receives the image
  copyTo: text(260).nullable().default(null), // a path in the pane's workspace
});
export type GenerateImageInput = z.infer<typeof GenerateImageInput>;

/** An image that an agent CLI made; its bytes stay in the image store. */
export const GeneratedImage = z.object({
  id: z.uuid(),
  mimeType: z.enum(['image/png', 'image/jpeg', 'image/webp']),
  width: z.int().positive(),
  height: z.int().positive(),
  bytes: z.int().positive().max(MAX_GENERATED_IMAGE_BYTES),
  adapter: text(16),
  model: text(128).nullable(),
  prompt: text(1000), // cut; the image's caption
  createdAt: epochMs().int(),
});
export type GeneratedImage = z.infer<typeof GeneratedImage>;
