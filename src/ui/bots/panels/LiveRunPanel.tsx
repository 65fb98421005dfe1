import { MessageSquare, Radio, Square, X } from 'lucide-react';
import { useEffect } from 'react';
import { Button, IconButton, RequestButton, useReturnFocus } from '../../kit/index.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { MessageList } from '../chat/MessageList.tsx';
import { itemsOfRun } from '../chat/thread.ts';
import { type Follow, guardedNav, useBots } from '../store/bots.ts';
import { useThread } from '../store/conversation.ts';
import { useBot } from '../store/roster.ts';
import { loadThread, openScheduleChat, stopRun } from '../store/threads.ts';
import { useText } from '../texts.ts';

const TONES = { running: 'accent', error: 'error', canceled: 'dim', done: 'dim' };

/** One run of a schedule, beside whatever the screen shows. */
export function LiveRunPanel({ follow: { botId, conversationId, runId, scheduleId } }: { follow: Follow }) {
  const t = useText();
  useReturnFocus();
  const bot = useBot(botId);
  const title = useBots((state) => state.schedules[scheduleId]?.name) ?? bot?.name ?? '—';
  const thread = useThread(conversationId);
  useEffect(() => void loadThread(conversationId), [conversationId]);

  const items = itemsOfRun(thread.items, runId);
  const running = thread.activeRunId === runId;
  const last = thread.messages.findLast((message) => message.role === 'bot' && message.runId === runId)?.status;
  const status = running ? 'running' : last === 'error' || last === 'canceled' ? last : 'done';
  return (
    <aside className="panel bots-panel live-run" aria-label={t('bots.live.title')}>
      <header className="chat-head">
        <BotAvatar bot={bot} ring={running} />
        <div className="grow">
          <h3 className="cut" title={title}>
            {title}
          </h3>
          <p className={`row gap-1 text-11 ${TONES[status]}`}>
            {running && <Radio className="icon icon-12" />}
            <span className="cut">
              {t(`bots.live.status.${status}`)}
              {bot && ` · ${bot.name}`}
            </span>
          </p>
        </div>
        <IconButton label={t('bots.live.close')} onClick={() => useBots.setState({ follow: null })}>
          <X className="icon" />
        </IconButton>
      </header>
      {items.length > 0 && bot ? (
        <MessageList bot={bot} label={t('bots.live.title')} items={items} />
      ) : (
        <p className="empty grow" role="status">
          {t(thread.status === 'loading' ? 'bots.live.loading' : 'bots.live.waiting')}
        </p>
      )}
      <footer className="panel-foot row wrap">
        <Button variant="outline" onClick={() => guardedNav(() => openScheduleChat(botId, conversationId))}>
          <MessageSquare className="icon icon-12" />
          {t('bots.live.openChat')}
        </Button>
        {running && (
          <RequestButton icon={<Square className="icon icon-12" />} request={() => stopRun(runId)}>
            {t('bots.chat.stop')}
          </RequestButton>
        )}
      </footer>
    </aside>
  );
}
