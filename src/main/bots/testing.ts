/** For tests: the real service, runtime and tools, over CLIs that the test itself plays. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Bot, BotCreateInput } from '@halvek/shared/domain/bot/bot';
import { onTestFinished, vi } from 'vitest';
import type { z } from 'zod';
import { NO_TOKENS, type StreamEvent } from '../cli/headless/events.ts';
import { CANCELED, NOT_RUNNING, OpenTurn, type Session } from '../cli/headless/turn.ts';
import { ImageStore } from '../cli/images/store.ts';
import { testState } from '../state/testing.ts';
import type { BotSeams } from './contract.ts';
import { BotRuntime } from './runtime/runtime.ts';
import type { BotSession } from './runtime/startSession.ts';
import { BotService } from './service.ts';
import { botTools } from './tools.ts';

/** A turn that a CLI has been given. */
interface Heard {
  botId: string;
  text: string;
  tell: (...events: StreamEvent[]) => void;
}

export const testBots = (seams: BotSeams = {}) => {
  const { state, pushed } = testState();
  const heard: Heard[] = [];
  const sessions: { bot: Bot; cli: Session }[] = [];

  const start = async (bot: Bot): Promise<BotSession> => {
    const { promise: closed, resolve: close } = Promise.withResolvers<void>();
    let turn: OpenTurn | undefined;
    const cli = {
      isAlive: true,
      closed,
      get clock() {
        return turn?.clock;
      },
      async run(input) {
        if (!cli.isAlive) return NOT_RUNNING;
        const isFresh = !turn;
        const open = (turn = new OpenTurn(input, () => cli.stop()));
        const text = await input.text(isFresh);
        heard.push({ botId: bot.id, text, tell: (...events) => events.forEach((event) => open.take(event)) });
        return open.ended;
      },
      stop() {
        Object.assign(cli, { isAlive: false });
        turn?.settle(CANCELED);
        close();
      },
    } as Session;
    sessions.push({ bot, cli });
    return { model: 'haiku', adapter: 'claude', cli, closed };
  };

  const folder = mkdtempSync(join(tmpdir(), 'bots-'));
  const files = new ImageStore(folder);
  const serversOf = (bot: Bot) => (seams.desktopServer?.(bot) ? ['desktop'] : []);
  const service = new BotService({ state, runtime: new BotRuntime(state, start, serversOf), files, seams });
  const tools = botTools(state, () => service);
  onTestFinished(async () => {
    vi.useRealTimers();
    await service.shutdown();
    rmSync(folder, { recursive: true, force: true });
  });
  const events = () => pushed('bots:event');

  const hire = (name: string, more: Partial<z.input<typeof BotCreateInput>> = {}) => {
    const { id } = state.bots.createBot({ name, delegation: { canDelegate: true, otherPeers: 'always' }, ...more });
    const conversationId = state.bots.createBotConversation(id).id;
    const waiting = () => heard.findIndex(({ botId }) => botId === id);
    const call = async (tool: string, args: object, signal?: AbortSignal): Promise<any> => {
      const found = tools.find((one) => one.name === `bot_${tool}`)!;
      const context = { caller: 'bot', botId: id, missionId: null, paneId: null, server: null, signal } as const;
      return found.handler(found.input.parse(args), context);
    };
    /** Waits until its CLI is given the next turn. */
    const nextTurn = async () => {
      await vi.waitUntil(() => waiting() >= 0, { interval: 1, timeout: 10_000 });
      const { text, tell } = heard.splice(waiting(), 1)[0]!;
      return {
        text,
        tell,
        taskId: [...text.matchAll(/^Task (\S+)\.$/gm)].at(-1)?.[1],
        end: (answer = 'ok', costUsd?: number) =>
          tell({ kind: 'usage', tokens: NO_TOKENS }, { kind: 'result', failure: null, text: answer, costUsd }),
      };
    };
    const send = (text: string) => service.send({ conversationId, text }).runId;
    return {
      id,
      conversationId,
      call,
      send,
      nextTurn,
      hasTurn: () => waiting() >= 0,
      /** The person writes, and the bot's turn is running. */
      begin: async (text = 'Hello') => {
        const runId = send(text);
        return { runId, ...(await nextTurn()) };
      },
      ask: async (peer: { id: string }, more: object = {}): Promise<string> =>
        (await call('delegate', { botId: peer.id, objective: 'Find it', ...more })).taskId,
      messages: () => state.bots.listBotMessages({ conversationId, limit: 50 }).messages,
      presence: () =>
        events().findLast((event) => event.type === 'bot.presence' && event.botId === id) as
          | { presence: string; servingBotId: string | null }
          | undefined,
      sessions: () => sessions.filter(({ bot }) => bot.id === id),
    };
  };
  return { state, service, files, pushed, events, hire, row: (id: string) => state.bots.getBotDelegation(id)! };
};
