/** Making and removing bots. The list changes at once, without waiting for the push. */
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { Arg } from '@halvek/shared/ipc/channels/index';
import { useCallback, useEffect, useState } from 'react';
import { upsert, useApp } from '../../store/app.ts';
import { forgetDraftsOf } from '../../store/drafts.ts';
import { setSchedules, useBots } from './bots.ts';
import { acquireBotsLiveSync } from './liveSync.ts';

type NewBot = Arg<'bots:create'>;
export type RosterState = 'loading' | 'ready' | 'error';

export const upsertBot = (bot: Bot): Bot => {
  const { bots, patch } = useApp.getState();
  patch({ bots: upsert(bots, bot) });
  return bot;
};

export const createBot = async (input: NewBot): Promise<Bot> => upsertBot((await evu.bots.create(input)).bot);

export const deleteBot = async (botId: string): Promise<void> => {
  await evu.bots.remove(botId);
  forgetDraftsOf(botId);
  const { bots, botConversations, patch } = useApp.getState();
  patch({
    bots: bots.filter(({ id }) => id !== botId),
    botConversations: botConversations.filter((conversation) => conversation.botId !== botId),
  });
};

export const loadSchedules = async (): Promise<void> => {
  useBots.setState({ schedulesState: 'loading' });
  await evu.bots.schedules().then(
    ({ schedules }) => setSchedules(schedules),
    () => useBots.setState({ schedulesState: 'error' }),
  );
};

/** Loads what the screen needs each time that it is shown. Bots that are known already stay in sight. */
export const useBotsBoot = (): { state: RosterState; reload: () => void } => {
  const [state, setState] = useState<RosterState>(() => (useApp.getState().bots.length > 0 ? 'ready' : 'loading'));
  const load = useCallback(() => {
    evu.bots.list().then(
      ({ bots, guards }) => {
        useApp.getState().setBotGuards(guards);
        useApp.getState().patch({ bots });
        setState('ready');
      },
      () => setState((now) => (now === 'ready' ? now : 'error')),
    );
  }, []);
  useEffect(() => {
    load();
    void loadSchedules();
    return acquireBotsLiveSync();
  }, [load]);
  const reload = () => {
    setState('loading');
    load();
  };
  return { state, reload };
};

export const useBot = (botId: string | null | undefined): Bot | undefined =>
  useApp(({ bots }) => bots.find(({ id }) => id === botId));
