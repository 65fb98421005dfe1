import { z } from 'zod';
import { text } from '../../schema.ts';

export const MAX_CARD_IMAGES = 8;
export const MAX_ANSWER_CARDS = 12;

export const HTTPS_URL = z
  .string()
  .refine((url) => url.length <= 2048 && /^https:\/\//i.test(url), 'must be an https address');

/** A found item, shown with its pictures. We read the addresses from the page ourselves; a bot never supplies one. */
export const BotAnswerCard = z.object({
  id: text(1, 64),
  title: text(200),
  subtitle: text(200).default(''),
  price: text(60).default(''),
  rating: text(40).default(''),
  details: z.array(text(120)).max(8).default([]),
  images: z.array(HTTPS_URL).max(MAX_CARD_IMAGES).default([]),
  linkUrl: HTTPS_URL.nullable().default(null),
});
export type BotAnswerCard = z.infer<typeof BotAnswerCard>;
