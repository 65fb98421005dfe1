import type { Bot } from '@halvek/shared/domain/bot/bot';
import { askFirst } from '@halvek/shared/domain/bot/grant';
import type { StateContext } from '../core/context.ts';
import type { BotEdges } from './index.ts';

/** The bot without these peers in its list; the very same record when it lists none of them. */
export const withoutAskPeers = (bot: Bot, peerIds: readonly string[]): Bot => {
  const askPeers = bot.delegation.askPeers.filter((id) => !peerIds.includes(id));
  if (askPeers.length === bot.delegation.askPeers.length) return bot;
  return { ...bot, delegation: { ...bot.delegation, askPeers } };
};

/** "always" and "deny" are rows, "ask" is an entry of the caller's `askPeers`; no pair has both. */
export const botEdges = ({ state, store, now }: StateContext<'bots'>): BotEdges => {
  const { snapshot } = store;

  const replaceBot = (old: Bot, bot: Bot) => {
    snapshot.bots = snapshot.bots.map((other) => (other === old ? bot : other));
  };

  /** Whether it was there. */
  const dropAskPeer = (botId: string, peerId: string): boolean => {
    const bot = state.bots.getBot(botId);
    if (!bot) return false;
    const changed = withoutAskPeers(bot, [peerId]);
    if (changed === bot) return false;
    replaceBot(bot, changed);
    return true;
  };

  const dropGrant = (fromBotId: string, toBotId: string): boolean => {
    const grant = state.bots.botGrant(fromBotId, toBotId);
    if (grant) snapshot.botGrants = snapshot.botGrants.filter((other) => other !== grant);
    return grant !== null;
  };

  return {
    botGrant: (fromBotId, toBotId) =>
      snapshot.botGrants.find((grant) => grant.fromBotId === fromBotId && grant.toBotId === toBotId) ?? null,

    upsertBotGrant(fromBotId, toBotId, mode) {
      const at = now();
      let grant = state.bots.botGrant(fromBotId, toBotId);
      if (grant) Object.assign(grant, { mode, updatedAt: at });
      else {
        grant = { fromBotId, toBotId, mode, createdAt: at, updatedAt: at };
        snapshot.botGrants.push(grant);
      }
      dropAskPeer(fromBotId, toBotId);
      state.bots.pushBots();
      return grant;
    },

    setBotEdge(fromBotId, toBotId, mode) {
      if (mode !== 'ask') return state.bots.upsertBotGrant(fromBotId, toBotId, mode);
      const caller = state.bots.requireBot(fromBotId);
      dropGrant(fromBotId, toBotId);
      replaceBot(caller, { ...caller, delegation: askFirst(caller.delegation, [toBotId]) });
      state.bots.pushBots();
      return null;
    },

    revokeBotGrant(fromBotId, toBotId) {
      const asked = dropAskPeer(fromBotId, toBotId);
      const granted = dropGrant(fromBotId, toBotId);
      if (!asked && !granted) return false;
      state.bots.pushBots();
      return true;
    },
  };
};
