import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotGuards } from '@halvek/shared/domain/bot/guards';
import type { BotSession } from './startSession.ts';

/** The names of the servers that a bot's CLI would get now. The settings change them too, not only the bot. */
export type ServersOf = (bot: Bot) => string[];

/** What is fixed into a CLI when it starts, and the conversation that it has heard since. */
const stampOf = (bot: Bot, servers: string[], conversationId: string) => {
  const { persona, model, tools, delegation, capability, name, label } = bot;
  return JSON.stringify([persona, model, tools, delegation, capability, name, label, servers, conversationId]);
};

export type StartSession = (bot: Bot, conversationId: string) => Promise<BotSession>;

/** A session from the moment it is asked for until nothing of it is left. */
interface Kept {
  botId: string;
  conversationId: string;
  /** null: for one turn only. */
  stamp: string | null;
  started: Promise<BotSession>;
  session?: BotSession;
  state: 'busy' | 'idle' | 'stopped';
  reaper?: NodeJS.Timeout;
  gone: Promise<void>;
}

interface Lease {
  started: Promise<BotSession>;
  /** `keep` false stops it, also while it is still starting. */
  giveBack(keep: boolean): void;
}

/** The CLIs of the bots. One stays warm for each bot that has answered lately, and no more than there are seats. */
export class Sessions {
  readonly #start: StartSession;
  readonly #serversOf: ServersOf;
  readonly #guards: () => BotGuards;
  readonly #kept = new Set<Kept>();

  constructor(start: StartSession, serversOf: ServersOf, guards: () => BotGuards) {
    this.#start = start;
    this.#serversOf = serversOf;
    this.#guards = guards;
  }

  /** For the one turn of this bot that runs. */
  lease(bot: Bot, conversationId: string, fresh: boolean): Lease {
    const stamp = fresh ? null : stampOf(bot, this.#serversOf(bot), conversationId);
    const warm = fresh ? undefined : [...this.#kept].find(({ botId, state }) => botId === bot.id && state === 'idle');
    const fits = warm?.stamp === stamp && warm.session?.cli.isAlive;
    if (warm && !fits) this.#stop(warm);
    const kept = fits ? warm : this.#add(bot, conversationId, stamp);
    clearTimeout(kept.reaper);
    kept.state = 'busy';
    return {
      started: kept.started,
      giveBack: (keep) => {
        if (!keep || fresh || kept.state === 'stopped') return this.#stop(kept);
        kept.state = 'idle';
        kept.reaper = setTimeout(() => this.#stop(kept), this.#guards().sessionIdleMs).unref();
      },
    };
  }

  /** For the bot's one turn that runs; else for the CLI that is kept warm. */
  conversationOf(botId: string): string | null {
    const own = [...this.#kept].filter((kept) => kept.botId === botId && kept.state !== 'stopped');
    return (own.find(({ state }) => state === 'busy') ?? own[0])?.conversationId ?? null;
  }

  /** Ends when they are gone. */
  async stop(which: (session: Pick<Kept, 'botId' | 'conversationId'>) => boolean): Promise<void> {
    const chosen = [...this.#kept].filter(which);
    for (const kept of chosen) this.#stop(kept);
    await Promise.all(chosen.map(({ gone }) => gone));
  }

  #add(bot: Bot, conversationId: string, stamp: string | null): Kept {
    const live = [...this.#kept].filter(({ state }) => state !== 'stopped');
    const tooMany = Math.max(0, live.length + 1 - this.#guards().maxConcurrentSessions);
    for (const kept of live.filter(({ state }) => state === 'idle').slice(0, tooMany)) this.#stop(kept);

    const started = this.#start(bot, conversationId).then((session) => {
      kept.session = session;
      if (kept.state === 'stopped') session.cli.stop();
      return session;
    });
    const gone = started
      .then(({ closed }) => closed)
      .catch(() => {}) // its turn has been told why
      .finally(() => {
        this.#stop(kept);
        this.#kept.delete(kept);
      });
    const kept: Kept = { botId: bot.id, conversationId, stamp, started, state: 'busy', gone };
    this.#kept.add(kept);
    return kept;
  }

  #stop(kept: Kept): void {
    clearTimeout(kept.reaper);
    kept.state = 'stopped';
    kept.session?.cli.stop();
  }
}
