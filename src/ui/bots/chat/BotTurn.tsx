import type { Bot } from '@halvek/shared/domain/bot/bot';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import { toggled } from '@halvek/shared/values';
import { memo, useCallback, useState } from 'react';
import { useApp } from '../../store/app.ts';
import { useLocale } from '../../texts.ts';
import { ConnectedLoginCard } from '../../webSessions/LoginCard.tsx';
import { BotAvatar } from '../BotAvatar.tsx';
import { DelegationTrace } from '../delegation/DelegationTrace.tsx';
import { isLive, isTrouble, isUnread } from '../delegation/hops.ts';
import { useBots } from '../store/bots.ts';
import { useIsWaiting } from '../store/waits.ts';
import { BotText } from './BotText.tsx';
import { ThinkingIndicator } from './ThinkingIndicator.tsx';
import { sameTurn, thinkingPhase, toNodes, type Turn } from './thread.ts';

interface BotTurnProps {
  turn: Turn;
  bot: Bot;
  /** The person follows the thread's end. */
  stuck: boolean;
}

function BotTurnView({ turn: { runId, blocks, running }, bot, stuck }: BotTurnProps) {
  const locale = useLocale();
  const activity = useBots((state) => (running ? state.activity[runId] : undefined));
  const runStart = useBots((state) => state.runStarts[runId]);
  // It may have asked them in an earlier turn, where their cards are.
  const isAwaiting = activity?.tool === 'bot_await';
  const awaited = useApp(({ botDelegations }) =>
    isAwaiting ? botDelegations.findLast((row) => row.fromBotId === bot.id && isLive(row)) : undefined,
  );
  const isPeerHeldUp = useIsWaiting(({ kind, botIds }) => isAwaiting && kind === 'login' && botIds.includes(bot.id));
  const hops = blocks.flatMap((block) => (block.kind === 'hop' ? block.delegation : []));
  const texts = blocks.filter((block) => block.kind === 'text');
  const logins = blocks.flatMap((block) => (block.kind === 'login' ? block.request : []));
  const anyLive = hops.some(isLive);
  const open = logins.filter(({ status }) => !isWebLoginTerminal(status));
  const waitingOnHuman = open.length > 0;
  const startedAt = (texts[0]?.message ?? logins[0] ?? hops[0])?.createdAt;

  const finalStarted = blocks
    .slice(blocks.findLastIndex(({ kind }) => kind === 'hop'))
    .some((block) => block.kind === 'text' && (block.message.text !== '' || block.message.status !== 'streaming'));
  const folds =
    hops.length > 0 && !anyLive && !hops.some((hop) => isTrouble(hop) || isUnread(hop)) && (finalStarted || !running);
  const [collapsed, setCollapsed] = useFolding(folds, stuck);
  const [closedHops, setClosedHops] = useState<readonly string[]>([]);
  const toggleHop = useCallback((hopId: string) => setClosedHops((closed) => toggled(closed, hopId)), []);

  const streamingText = texts.some(({ message }) => message.status === 'streaming' && message.text !== '');
  return (
    <article className="turn">
      <header className="turn-head">
        <BotAvatar bot={bot} ring={anyLive || waitingOnHuman} />
        <b className="ink cut">{bot.name}</b>
        {startedAt !== undefined && (
          <time>{new Date(startedAt).toLocaleTimeString(locale, { hour: '2-digit', minute: '2-digit' })}</time>
        )}
      </header>
      {toNodes(blocks).map((node) => {
        if (node.kind === 'login') return <ConnectedLoginCard key={node.key} requestId={node.request.id} />;
        if (node.kind === 'text')
          return (
            <BotText key={node.key} message={node.message} name={bot.name} isLast={!running && node === texts.at(-1)} />
          );
        return (
          <DelegationTrace
            key={node.key}
            runId={runId}
            bot={bot}
            hops={node.hops}
            searches={node.searches}
            live={anyLive || running}
            collapsed={collapsed}
            onToggle={() => setCollapsed(!collapsed)}
            closedHops={closedHops}
            onToggleHop={toggleHop}
          />
        );
      })}
      {running && (
        <ThinkingIndicator
          phase={thinkingPhase({
            hops: awaited ? [awaited, ...hops] : hops,
            waitingOnHuman: waitingOnHuman || isPeerHeldUp,
            isSignedIn: waitingOnHuman && open.every(({ kind }) => kind === 'approval'),
            streamingText,
            activity,
          })}
          startedAt={runStart ?? startedAt}
        />
      )}
    </article>
  );
}

/** The trace folds when its work is done, but not under the eyes of someone who reads further up. */
const useFolding = (folds: boolean, stuck: boolean) => {
  const [manual, setManual] = useState<boolean | null>(null);
  const [didFold, setDidFold] = useState(folds);
  if (folds !== didFold) {
    setDidFold(folds);
    if (folds && !stuck) setManual(false);
    if (!folds) setManual(null); // a new request in a folded trace may need the person
  }
  return [manual ?? folds, setManual] as const;
};

export const BotTurn = memo(BotTurnView, (a, b) => a.bot === b.bot && a.stuck === b.stuck && sameTurn(a.turn, b.turn));
