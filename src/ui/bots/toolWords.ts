import { textOr } from '../texts.ts';
import type { Lookup } from './texts.ts';

const USES = [
  ['thread', /^bot_(?:conversation|file)_read$/],
  ['skill', /^bot_skill_/],
  ['bots', /^bot_/],
  ['search', /^(?:google_)?web_?(?:search|fetch)$/i],
  ['site', /^web_/],
  ['board', /^(?:journey|contact)_/],
  ['computer', /^computer_/],
  ['picture', /^generate_image$/],
] as const;

/** Our own tools have names that only programs read. */
export const toolWords = (t: Lookup, tool: string): string => {
  const use = USES.find(([, names]) => names.test(tool))?.[0];
  return use ? t(`bots.thinking.using.${use}`) : t('bots.thinking.tool', { tool });
};

/** What a bot says that it does, or the tool that it uses: "web_page_read · url". Its talk with the asking bot is no work. */
export const activityWords = (t: Lookup, line: string): string => {
  const tool = /^(?:bot|web|journey|contact|computer)_\w+|^generate_image/.exec(line)?.[0];
  if (!tool) return line;
  return tool.startsWith('bot_task') ? '' : textOr(t, `webSessions.botRefusal.action.${tool}`, toolWords(t, tool));
};
