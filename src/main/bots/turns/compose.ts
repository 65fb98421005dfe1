/** What the app adds to the person's message before the bot reads it. None of it is stored. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import { adviceWithin } from '../../common/adviceWithin.ts';
import type { OvixPort } from '../../ovix/port.ts';
import { askWantsImage, imageGate } from '../asks/images.ts';
import type { BotSeams } from '../contract.ts';

const IMAGE_NUDGE =
  '\n\n[EVU] This request calls for an image. If producing one serves the answer, call generate_image.';
const SKILL_HINT_WAIT_MS = 1500;

export const withAdvice = async (
  { bot, text, signal }: { bot: Bot; text: string; signal: AbortSignal },
  ovix: OvixPort | null,
  { skillHint, skillHintWaitMs }: BotSeams,
): Promise<string> => {
  if (!text) return text;
  const gate = imageGate();
  const nudge = async (late: AbortSignal) =>
    (await askWantsImage(ovix, { userText: text, botCapability: bot.capability.summary, gate }, late))
      ? IMAGE_NUDGE
      : '';
  const [image, skill] = await Promise.all([
    bot.tools.canGenerateImages ? adviceWithin(gate.wantsImageWaitMs, nudge, signal) : Promise.resolve(''),
    skillHint && bot.tools.skills.length > 0
      ? adviceWithin(skillHintWaitMs?.() ?? SKILL_HINT_WAIT_MS, (late) => skillHint(bot, text, late), signal)
      : Promise.resolve(''),
  ]);
  return text + image + skill;
};
