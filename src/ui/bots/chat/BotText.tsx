import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { CircleStop, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Badge, Markdown, StatusDot, useTicker } from '../../kit/index.ts';
import { GrowingMarkdown } from '../../kit/markdown/GrowingMarkdown.tsx';
import { CopyButton } from '../CopyButton.tsx';
import { AnswerCards } from '../pictures/AnswerCards.tsx';
import { BotImages } from '../pictures/BotImages.tsx';
import { useBots } from '../store/bots.ts';
import { useText } from '../texts.ts';
import { type HarnessChip, splitHarnessUpdate } from './harnessBlock.ts';

interface BotTextProps {
  message: BotMessage;
  name: string;
  /** The last text of a turn that is over. */
  isLast: boolean;
}

export function BotText({ message, name, isLast }: BotTextProps) {
  const t = useText();
  const isStreaming = message.status === 'streaming';
  const [hasGrown] = useState(isStreaming); // under the person's eyes
  const more = useBots((state) => (isStreaming && state.streamed[message.id]) || '');
  if (message.status === 'error') {
    return (
      <div className="bot-text">
        <ErrorLine message={message} name={name} />
        <BotImages message={message} />
      </div>
    );
  }
  const { text, chip } = splitHarnessUpdate(message.text + more, isStreaming);
  const { images, cards = [] } = message;
  const isCut = message.status === 'canceled';
  if (!text.trim() && !chip && !isCut && images.length + cards.length === 0) return null;
  return (
    <div className="bot-text">
      {text && (
        <div>
          {hasGrown ? <GrowingMarkdown text={text} isWhole={!isStreaming} /> : <Markdown text={text} size="chat" />}
        </div>
      )}
      {chip && <HarnessUpdateChip chip={chip} />}
      {isCut && (
        <p className="row dim text-12">
          <CircleStop className="icon icon-12" />
          {t(message.errorCode === 'bots/changed' ? 'bots.chat.stoppedByChange' : 'bots.chat.stopped', { name })}
        </p>
      )}
      {!isStreaming && <BotImages message={message} />}
      {cards.length > 0 && <AnswerCards cards={cards} />}
      {!isStreaming && text && isLast && (
        <div className="row -ml-2">
          <CopyButton text={text} />
          {message.usage?.costLabel && <span className="num faint text-11">{message.usage.costLabel}</span>}
        </div>
      )}
    </div>
  );
}

function ErrorLine({ message, name }: { message: BotMessage; name: string }) {
  const t = useText();
  const isLimited = message.errorCode === 'bots/rate-limited';
  const isRunning = useBots((state) => state.activeRuns[message.conversationId] === message.runId); // Stop ends the wait
  const waitSec = isLimited && isRunning ? message.retryAfterSec : null;
  const retryAt = waitSec === null ? null : message.createdAt + waitSec * 1000;
  return (
    <div role="alert">
      <p className={`row ${isLimited ? 'dim' : 'error'}`}>
        {retryAt !== null ? <StatusDot status="thinking" /> : <TriangleAlert className="icon" />}
        {retryAt !== null ? (
          <Countdown name={name} retryAt={retryAt} />
        ) : (
          t(message.errorCode === 'bots/model-not-allowed' ? 'bots.chat.error.modelGone' : 'bots.chat.error.generic', {
            name,
          })
        )}
      </p>
      {message.errorMessage && retryAt === null && (
        <p className="dim ml-5.5 text-12 wrap-anywhere whitespace-pre-wrap">{message.errorMessage}</p>
      )}
    </div>
  );
}

function Countdown({ name, retryAt }: { name: string; retryAt: number }) {
  const t = useText();
  const seconds = Math.max(0, Math.ceil((retryAt - useTicker(250, true)) / 1000));
  return t('bots.chat.error.rate', { name, seconds });
}

function HarnessUpdateChip({ chip }: { chip: HarnessChip }) {
  const t = useText();
  if (chip.state === 'invalid')
    return (
      <Badge accent="var(--color-warn)" className="justify-self-start">
        {t('bots.harness.chip.invalid')}
      </Badge>
    );
  const counts = Object.entries({ '+': chip.added, '~': chip.updated, '✓': chip.confirmed, '−': chip.removed })
    .flatMap(([sign, count]) => (count > 0 ? sign + count : []))
    .join(' · ');
  return (
    <Badge className="justify-self-start">
      {t('bots.harness.chip.updated')}
      {counts && `: ${counts}`}
    </Badge>
  );
}
