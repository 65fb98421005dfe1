/** Bots on the real services, answered by the fake CLIs through the real relay. */
import { readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import type { Input } from '@halvek/shared/ipc/channels/index';
import type { Settings } from '@halvek/shared/ipc/settings';
import { expect, vi } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { prepareShop, startServices } from '../support/services.ts';

/** The steps by which a bot hands the matter to the peer that fits these words, and waits for it, however busy the machine. */
export const asksPeer = (query: string, expected: object = { status: 'completed' }): Step[] => [
  { mcp: 'bot_directory_search', args: { query }, save: { [query]: 'bots.0.botId' } },
  { mcp: 'bot_delegate', args: { botId: `$${query}`, objective: 'Find it' }, save: { [`${query}Hop`]: 'taskId' } },
  { mcp: 'bot_await', args: { taskIds: [`$${query}Hop`], timeoutMs: 600_000 }, expect: { tasks: [expected] } },
];

export const answers = (summary: string): Step => ({ mcp: 'bot_task_complete', args: { taskId: '$task', summary } });

export const startTeam = async (clis: Parameters<typeof prepareShop>[0], settings?: Partial<Settings>) => {
  const shop = prepareShop(clis);
  const script = path.join(shop.root, 'bots.json');
  /** The turns of each bot, by its name. A CLI reads them when it starts. */
  const play = (turns: Record<string, Step[][]>, more: object = {}) => {
    const roles = Object.entries(turns).map(([name, steps]) => [`bot:${name}`, steps]);
    writeFileSync(script, JSON.stringify({ ...Object.fromEntries(roles), ...more }));
  };
  play({});
  vi.stubEnv('FAKE_CLI_SCRIPT', script);
  const services = await startServices(shop, settings);
  const { ask, entries, until, state } = services;
  const events: BotEvent[] = [];
  services.listen('bots', (channel, payload) => channel === 'bots:event' && events.push(payload as BotEvent));

  const hire = async (name: string, model: string | null, more: Partial<Input<'bots:create'>> = {}) => {
    const delegation = { canDelegate: true, otherPeers: 'always' } as const;
    const { bot } = await ask('bots:create', { name, model, delegation, ...more });
    const conversationId = (await ask('bots:conversationCreate', { botId: bot.id })).conversation.id;
    const messages = () => state.bots.listBotMessages({ conversationId, limit: 50 }).messages;
    const send = async (text: string, attachmentIds: string[] = []) =>
      (await ask('bots:send', { conversationId, text, attachmentIds })).runId;
    /** The reply, with the reason of its failure. */
    const replyTo = async (runId: string) => {
      await until(() => events.some((event) => event.type === 'run.finished' && event.runId === runId));
      const error = events.findLast((event) => event.type === 'error' && event.runId === runId);
      return { ...messages().at(-1)!, reason: error?.type === 'error' ? error.message : undefined };
    };
    return {
      id: bot.id,
      conversationId,
      messages,
      send,
      replyTo,
      chat: async (...message: Parameters<typeof send>) => replyTo(await send(...message)),
      prompts: () => entries().flatMap((entry) => (entry.event === 'prompt' && entry.name === name ? entry.text! : [])),
      processes: () => entries().filter(({ event, cwd }) => event === 'start' && cwd?.includes(bot.id.slice(0, 12))),
    };
  };
  const leftovers = () => readdirSync(shop.temporary).filter((name) => name.startsWith('evu-bot-'));
  const stopClean = async () => {
    await services.stopClean();
    expect(leftovers()).toEqual([]);
  };
  return { ...services, shop, play, events, hire, leftovers, stopClean };
};
