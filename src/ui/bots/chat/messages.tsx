/** What stands in a thread beside the bot's turns. */
import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { Reply, TriangleAlert } from 'lucide-react';
import { memo } from 'react';
import { Button } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { MessageAttachments } from '../pictures/attachments.tsx';
import { type FailedSend, guardedNav } from '../store/bots.ts';
import { useBot } from '../store/roster.ts';
import { discardUnsent, openBotChat, sendAgain } from '../store/threads.ts';
import { useText } from '../texts.ts';

export const UserMessage = memo(function UserMessage({ message }: { message: BotMessage }) {
  return (
    <div className="said">
      <MessageAttachments conversationId={message.conversationId} attachments={message.attachments} />
      {message.text && <p className="from-you">{message.text}</p>}
    </div>
  );
});

export function UnsentMessage({ failed }: { failed: FailedSend }) {
  const t = useText();
  return (
    <div className="said">
      <MessageAttachments conversationId={failed.conversationId} attachments={failed.attachments} />
      {failed.text && <p className="from-you text-dim">{failed.text}</p>}
      <p className="row error gap-1 text-11" role="alert">
        <TriangleAlert className="icon icon-12" />
        {t('bots.chat.notSent')} ·
        <Button size="xs" onClick={() => sendAgain(failed)}>
          {t('common.retry')}
        </Button>
        <Button size="xs" onClick={() => discardUnsent(failed)}>
          {t('bots.chat.discard')}
        </Button>
      </p>
    </div>
  );
}

/** In a specialist's own thread: what another bot has asked of it. */
export const DelegatedRequestMessage = memo(function DelegatedRequestMessage({ message }: { message: BotMessage }) {
  const t = useText();
  const requester = useBot(
    useApp(({ botDelegations }) => botDelegations.find(({ id }) => id === message.inboundDelegationId)?.fromBotId),
  );
  const name = requester?.name ?? '—';
  return (
    <div className="said">
      <div className="from-you from-peer">
        <p className="row dim mb-1 text-11">
          <BotAvatar bot={requester} size={20} />
          {t('bots.chat.viaBot', { name })}
        </p>
        {message.text}
      </div>
      {requester && (
        <Button size="xs" onClick={() => guardedNav(() => openBotChat(requester.id))}>
          <Reply className="icon icon-12" />
          {t('bots.chat.openRequester', { name })}
        </Button>
      )}
    </div>
  );
});
