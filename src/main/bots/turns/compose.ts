/** What the app adds to the person's message before the bot reads it. None of it is stored. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { OvixPort } from '../../ovix/port.ts';
import { askWantsImage, imageGate } from '../asks/images.ts';
import type { BotSeams } from '../contract.ts';

const IMAGE_NUDGE =
  '\n\n[EVU] This request calls for an image. If producing one serves the answer, call generate_image.';
const SKILL_HINT_WAIT_MS = 1500;

/** Empty when it fails or comes late: a turn never waits long for advice. */
const adviceWithin = (ms: number, stop: AbortSignal, ask: (signal: AbortSignal) => Promise<string>) => {
  const signal = AbortSignal.any([stop, AbortSignal.timeout(ms)]);
  return new Promise<string>((resolve) => {
    if (signal.aborted) return resolve('');
    signal.addEventListener('abort', () => resolve(''));
    ask(signal).then(resolve, () => resolve(''));
  });
};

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
    bot.tools.canGenerateImages ? adviceWithin(gate.wantsImageWaitMs, signal, nudge) : Promise.resolve(''),
    skillHint && bot.tools.skills.length > 0
      ? adviceWithin(skillHintWaitMs?.() ?? SKILL_HINT_WAIT_MS, signal, (late) => skillHint(bot, text, late))
      : Promise.resolve(''),
  ]);
  return text + image + skill;
};
