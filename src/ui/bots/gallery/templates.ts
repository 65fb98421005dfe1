/** Bots to start from, and copies of the person's own. */
import {
  type Bot,
  BotCapability,
  BotDelegationPolicy,
  BotToolPolicy,
  MAX_BOT_NAME,
} from '@halvek/shared/domain/bot/bot';
import { cutText } from '@halvek/shared/values';
import { useApp } from '../../store/app.ts';
import { arm, type TemplateId } from '../store/bots.ts';
import { createBot } from '../store/roster.ts';
import { openBotChat } from '../store/threads.ts';
import { currentText } from '../texts.ts';

const TEMPLATES = {
  secretary: {
    glyph: 'briefcase',
    keywords: ['schedule', 'plan', 'calendar', 'organize'],
    notFor: [],
    persona:
      'You are a friendly, concise personal secretary. When a request needs specialist knowledge (flights, research, prices), look for a specialist bot and ask it, then answer in your own voice with the result. Never paste a specialist’s raw text.',
  },
  flights: {
    glyph: 'plane',
    keywords: ['flight', 'flights', 'fare', 'airline', 'ticket', 'voo', 'passagem'],
    notFor: ['Does not book or pay'],
    persona:
      'You are an expert in air travel. Compare airlines, prices, stops and times for the requested date, cite sources and say when the fares were checked. Never book or pay.',
  },
  research: {
    glyph: 'search',
    keywords: ['research', 'lookup', 'summary', 'sources'],
    notFor: [],
    persona: 'You look things up on the web and summarise what you find in a few clear sentences, with sources.',
  },
};
export const TEMPLATE_IDS = Object.keys(TEMPLATES) as TemplateId[];

/** All of a bot that the person decides. */
export type BotProfile = Omit<Bot, 'id' | 'seeded' | 'createdAt' | 'updatedAt'>;

export const blankProfile = (specialty = ''): BotProfile => ({
  name: '',
  avatar: { glyph: 'bot', accent: 'accent' },
  label: '',
  description: specialty,
  capability: { ...BotCapability.parse({}), summary: specialty },
  persona: '',
  model: null,
  tools: BotToolPolicy.parse({}),
  delegation: BotDelegationPolicy.parse({}),
});

/** Name and specialty are in the language of this moment. */
export const templateInput = (id: TemplateId): BotProfile => {
  const t = currentText();
  const { glyph, keywords, notFor, persona } = TEMPLATES[id];
  const blank = blankProfile(t(`bots.templates.${id}.specialty`));
  const leads = id === 'secretary';
  return {
    ...blank,
    name: t(`bots.templates.${id}.name`),
    avatar: { ...blank.avatar, glyph },
    capability: { ...blank.capability, keywords, notFor },
    persona,
    tools: { ...blank.tools, web: !leads },
    delegation: { ...blank.delegation, canDelegate: leads, delegable: !leads },
  };
};

export const createDemoTeam = async (): Promise<void> => {
  const flights = await createBot(templateInput('flights'));
  const secretary = await createBot({ ...templateInput('secretary'), preAuthorize: [flights.id] });
  arm(secretary.id, currentText()('bots.chat.suggest.flight'));
  await openBotChat(secretary.id);
};

/** "Iris 2", or the next number that is free. A long name makes room for it. */
export const copyName = (name: string, taken: readonly string[]): string => {
  const names = new Set(taken.map((other) => other.toLowerCase()));
  for (let number = 2; ; number++) {
    const candidate = `${cutText(name, MAX_BOT_NAME - ` ${number}`.length)} ${number}`;
    if (!names.has(candidate.toLowerCase())) return candidate;
  }
};

/** With whom it may ask; not with who may ask it, nor its conversations and schedules. */
export const duplicateBot = async (bot: Bot): Promise<void> => {
  const { bots, botGrants } = useApp.getState();
  const copy = await createBot({
    ...bot,
    name: copyName(
      bot.name,
      bots.map(({ name }) => name),
    ),
  });
  for (const { fromBotId, toBotId, mode } of botGrants)
    if (fromBotId === bot.id) await evu.bots.setGrant(copy.id, toBotId, mode);
};
