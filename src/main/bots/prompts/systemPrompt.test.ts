import { Bot } from '@halvek/shared/domain/bot/bot';
import { defaultBotGuards } from '@halvek/shared/domain/bot/guards';
import { bots as en } from '@halvek/shared/texts/en/bots';
import { bots as pt } from '@halvek/shared/texts/pt/bots';
import { expect, test } from 'vitest';
import { botSystemPrompt } from './systemPrompt.ts';

const promptOf = (tools: object, search: boolean, scheduled = false) => {
  const bot = Bot.parse({ id: 'a', name: 'A', avatar: { glyph: 'a', accent: 'a' }, createdAt: 0, updatedAt: 0, tools });
  return botSystemPrompt(bot, defaultBotGuards(), { search, web: false, desktop: false, scheduled });
};

test('a bot can tell the person which switch it lacks, as their screen names it', () => {
  const [without, having] = [promptOf({}, false), promptOf({ canGenerateImages: true }, true)];
  for (const { builder } of [en, pt]) {
    for (const { label } of [builder.tools.web, builder.images]) {
      expect(without).toContain(`"${builder.section.advanced}" → "${label}"`);
      expect(having).not.toContain(label);
    }
  }
});

test('a bot sends who wants something regularly to its schedules, unless one of them is writing', () => {
  for (const { schedules } of [en, pt]) {
    expect(promptOf({}, true)).toContain(`"${schedules.title}"`);
    expect(promptOf({}, true, true)).not.toContain(schedules.title);
  }
});
