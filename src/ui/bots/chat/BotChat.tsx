import type { Bot } from '@halvek/shared/domain/bot/bot';
import { Radio, TriangleAlert, WifiOff } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { Button, ConfirmDialog, ipcMessage, Skeleton } from '../../kit/index.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { helpingBotId } from '../profile.ts';
import { arm, threadOf, useBots, useFailedSends } from '../store/bots.ts';
import { useShownConversation, useThread } from '../store/conversation.ts';
import { useBot } from '../store/roster.ts';
import {
  clearConversation,
  ensureConversation,
  followScheduleRun,
  liveScheduleRuns,
  loadEarlier,
  loadThread,
  openBotChat,
  stopRun,
} from '../store/threads.ts';
import { useText } from '../texts.ts';
import { ChatHead, toggleInspector } from './ChatHead.tsx';
import { Composer } from './Composer.tsx';
import { MessageList } from './MessageList.tsx';

const watchConnection = (changed: () => void) => {
  for (const name of ['online', 'offline']) addEventListener(name, changed);
  return () => {
    for (const name of ['online', 'offline']) removeEventListener(name, changed);
  };
};
const useOnline = () => useSyncExternalStore(watchConnection, () => navigator.onLine);

export function BotChat({ bot, narrow }: { bot: Bot; narrow: boolean }) {
  const t = useText();
  const online = useOnline();
  const conversationId = useShownConversation(bot.id)?.id;
  const { items, status, hasMore, activeRunId } = useThread(conversationId ?? '');
  const failed = useFailedSends((all) => all[conversationId ?? '']) ?? [];
  const [isClearing, setClearing] = useState(false);
  const [sent, setSent] = useState(0);
  const [refusal, setRefusal] = useState<string | null>(null);

  useEffect(() => {
    if (!conversationId) ensureConversation(bot.id).catch((error: unknown) => setRefusal(ipcMessage(error)));
    else if (threadOf(conversationId).status === 'idle') void loadThread(conversationId);
  }, [bot.id, conversationId]);

  useEffect(() => {
    const onKeyDown = (event: KeyboardEvent) => {
      const stops = (event.ctrlKey || event.metaKey) && event.key === '.';
      const inspects = event.altKey && (event.code === 'KeyI' || event.key.toLowerCase() === 'i');
      if (stops || inspects) event.preventDefault();
      if (stops && activeRunId) stopRun(activeRunId).catch(console.warn); // the button is still there, and tells why
      if (inspects) toggleInspector();
    };
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, [activeRunId]);

  const loadError = conversationId ? status === 'error' && t('bots.chat.error.load') : refusal;
  return (
    <section className="chat">
      <ChatHead bot={bot} narrow={narrow} onClear={() => setClearing(true)} />
      <Banners bot={bot} conversationId={conversationId} online={online} />
      {loadError && (
        <div className="banner banner-error" role="alert">
          <TriangleAlert className="icon" />
          <span className="grow">{loadError}</span>
          <Button size="xs" onClick={() => (conversationId ? loadThread(conversationId) : openBotChat(bot.id))}>
            {t('common.retry')}
          </Button>
        </div>
      )}
      {conversationId && items.length + failed.length > 0 ? (
        <MessageList
          key={conversationId}
          bot={bot}
          label={t('bots.a11y.messages', { name: bot.name })}
          items={items}
          failed={failed}
          sent={sent}
          onLoadEarlier={hasMore ? () => loadEarlier(conversationId) : undefined}
        />
      ) : status === 'loading' ? (
        <ThreadSkeleton />
      ) : (
        <EmptyChat bot={bot} />
      )}
      <Composer
        bot={bot}
        conversationId={conversationId}
        activeRunId={activeRunId}
        disabledReason={online ? null : t('bots.chat.offline')}
        onSend={() => setSent(sent + 1)}
      />
      {isClearing && conversationId && (
        <ConfirmDialog
          title={t('bots.chat.clear')}
          confirm={t('bots.chat.clear')}
          cancel={t('bots.delete.cancel')}
          onConfirm={() => clearConversation(conversationId)}
          onClose={() => setClearing(false)}
        >
          {t('bots.chat.clearConfirm')}
        </ConfirmDialog>
      )}
    </section>
  );
}

function Banners({ bot, conversationId, online }: { bot: Bot; conversationId: string | undefined; online: boolean }) {
  const t = useText();
  const helped = useBot(useBots((state) => helpingBotId(state.presence[bot.id])));
  const schedules = useBots((state) => state.schedules);
  const activeRuns = useBots((state) => state.activeRuns);
  const followed = useBots((state) => state.follow?.runId);
  const elsewhere = liveScheduleRuns(Object.values(schedules), activeRuns, bot.id).filter(
    ({ schedule }) => schedule.conversationId !== conversationId,
  );
  return (
    <>
      {!online && (
        <div className="banner banner-warn" role="status">
          <WifiOff className="icon" />
          {t('bots.chat.offline')}
        </div>
      )}
      {online && helped && (
        <div className="banner" role="status">
          <BotAvatar bot={helped} size={20} />
          {t('bots.chat.busyBanner', { name: bot.name, other: helped.name })}
        </div>
      )}
      {elsewhere.map(({ schedule, runId }) => (
        <div key={runId} className="banner" role="status">
          <Radio className="icon" />
          <span className="grow cut">{t('bots.live.scheduledRunning', { name: schedule.name })}</span>
          <Button size="xs" aria-pressed={followed === runId} onClick={() => followScheduleRun(schedule, runId)}>
            {t(followed === runId ? 'bots.live.following' : 'bots.live.follow')}
          </Button>
        </div>
      ))}
    </>
  );
}

function EmptyChat({ bot }: { bot: Bot }) {
  const t = useText();
  return (
    <div className="empty grow">
      <BotAvatar bot={bot} size={56} />
      <h2 className="mt-2">{t('bots.chat.emptyTitle', { name: bot.name })}</h2>
      <p>{t('bots.chat.emptyBody')}</p>
      <div className="chips mt-3 justify-center">
        {[t('bots.chat.suggest.flight'), t('bots.chat.suggest.plan')].map((text) => (
          <button key={text} type="button" className="chip" onClick={() => arm(bot.id, text)}>
            {text}
          </button>
        ))}
      </div>
    </div>
  );
}

function ThreadSkeleton() {
  return (
    <div className="thread" aria-busy>
      <div className="thread-column">
        <Skeleton className="h-9 w-2/5 justify-self-end" />
        <Skeleton className="h-20 w-4/5" />
        <Skeleton className="h-9 w-1/4 justify-self-end" />
      </div>
    </div>
  );
}
