import type { Bot } from '@halvek/shared/domain/bot/bot';
import { ArrowDown } from 'lucide-react';
import { useState } from 'react';
import { Button, RequestButton } from '../../kit/index.ts';
import { ConnectedLoginCard } from '../../webSessions/LoginCard.tsx';
import type { FailedSend } from '../store/bots.ts';
import { useText } from '../texts.ts';
import { BotTurn } from './BotTurn.tsx';
import { ContactAgain } from './ContactAgain.tsx';
import { DelegatedRequestMessage, UnsentMessage, UserMessage } from './messages.tsx';
import type { ThreadItem } from './thread.ts';
import { useFollowBottom } from './useFollowBottom.ts';

/** Of a longer thread, half as many are drawn until the person asks for more. */
const RENDER_CAP = 200;

interface MessageListProps {
  bot: Bot;
  label: string;
  items: readonly ThreadItem[];
  failed?: readonly FailedSend[];
  /** How many messages the person has sent from below the list: each brings its end into sight. */
  sent?: number;
  /** While the main process has older messages. */
  onLoadEarlier?: (() => Promise<void>) | undefined;
}

export function MessageList({ bot, label, items, failed = [], sent = 0, onLoadEarlier }: MessageListProps) {
  const t = useText();
  const [showAll, setShowAll] = useState(false);
  const isCapped = !showAll && items.length > RENDER_CAP;
  const shown = isCapped ? items.slice(-RENDER_CAP / 2) : items;
  const { scroller, column, stuck, onScroll, holdPlace, jumpToEnd } = useFollowBottom(shown[0]?.key, sent);
  const showEarlier = () => {
    holdPlace();
    setShowAll(true); // also what is fetched now: the cap would hide it again
    return isCapped ? undefined : onLoadEarlier?.();
  };
  return (
    <div className="thread-frame">
      <div ref={scroller} className="thread" role="log" aria-live="off" aria-label={label} onScroll={onScroll}>
        <div ref={column} className="thread-column">
          {(isCapped || onLoadEarlier) && (
            <RequestButton className="justify-self-center" request={showEarlier}>
              {t('bots.chat.loadEarlier')}
            </RequestButton>
          )}
          {shown.map((item) => {
            if (item.kind === 'turn') return <BotTurn key={item.key} turn={item} bot={bot} stuck={stuck} />;
            if (item.kind === 'user') return <UserMessage key={item.key} message={item.message} />;
            if (item.kind === 'delegated') return <DelegatedRequestMessage key={item.key} message={item.message} />;
            if (item.kind === 'login')
              return (
                <div key={item.key} className="ml-9">
                  <ConnectedLoginCard requestId={item.request.id} />
                </div>
              );
            if (item.message.contactAgain) return <ContactAgain key={item.key} keys={item.message.contactAgain} />;
            return (
              <p key={item.key} className="dim text-center text-11">
                {item.message.text}
              </p>
            );
          })}
          {failed.map((record) => (
            <UnsentMessage key={record.id} failed={record} />
          ))}
        </div>
      </div>
      {!stuck && (
        <Button variant="outline" className="thread-jump" onClick={jumpToEnd}>
          <ArrowDown className="icon icon-12" />
          {t('bots.chat.jumpLatest')}
        </Button>
      )}
    </div>
  );
}
