import { type BotDelegation, type BotDelegationResult, isUnapproved } from '@halvek/shared/domain/bot/delegation';
import { botEdgeRiskLevel } from '@halvek/shared/domain/bot/grant';
import { defaultBotGuards } from '@halvek/shared/domain/bot/guards';
import { ChevronDown, ChevronRight, Info } from 'lucide-react';
import { memo, useEffect, useId, useState } from 'react';
import { Button, Markdown, RequestButton, useTicker } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { CopyButton } from '../CopyButton.tsx';
import { AnswerCards } from '../pictures/AnswerCards.tsx';
import { useBots } from '../store/bots.ts';
import { useBot } from '../store/roster.ts';
import { useIsNextCard, useIsWaiting } from '../store/waits.ts';
import { useText } from '../texts.ts';
import { activityWords } from '../toolWords.ts';
import { cancelHop, decideHop, openInspector, retryHop, skipHop } from './actions.ts';
import { AllowAgain } from './AllowAgain.tsx';
import { AllowForGood } from './AllowForGood.tsx';
import { HopRow } from './HopRow.tsx';
import {
  blockedKind,
  elapsedMs,
  failureReason,
  hopStatus,
  isLive,
  isLong,
  isTrouble,
  recordedName,
  seconds,
  tokensSuffix,
  totalTokens,
} from './hops.ts';
import { StatusBadge } from './StatusBadge.tsx';

const usualGuards = defaultBotGuards();
const useGuards = () => useApp((state) => state.botGuards ?? usualGuards);

interface HopProps {
  hop: BotDelegation;
}
interface NamedHopProps extends HopProps {
  from: string;
  to: string;
}

/** One bot's request to another. */
export const DelegationHop = memo(function DelegationHop({
  hop,
  nested,
  expanded,
  onToggle,
}: HopProps & { nested: boolean; expanded: boolean; onToggle: (hopId: string) => void }) {
  const t = useText();
  const bodyId = useId();
  const callee = useBot(hop.toBotId);
  const named = { hop, from: useBot(hop.fromBotId)?.name ?? '—', to: callee?.name ?? recordedName(hop) };
  const status = hopStatus(hop);
  const isAsking = status === 'awaiting';
  const isYours = useIsWaiting(
    ({ id, runId, botIds }) => id === hop.id || (runId === hop.rootMessageId && botIds.includes(hop.toBotId)),
  );
  const risk = botEdgeRiskLevel(hop) as 0 | 1 | 2 | 3 | null;
  const Chevron = expanded ? ChevronDown : ChevronRight;
  return (
    <section
      className={`hop ${isAsking ? 'hop-ask' : ''} ${nested ? 'hop-nested' : ''}`}
      data-status={status}
      role="group"
      aria-label={t('bots.a11y.hop', { name: named.to, status: t(`bots.delegation.status.${status}`) })}
    >
      {status === 'working' && !isYours && <i className="hop-light" />}
      {status === 'answered' && <AnswerLight answeredAt={hop.finishedAt!} />}
      <button
        type="button"
        className="hop-head wrap"
        aria-expanded={expanded}
        aria-controls={bodyId}
        onClick={() => onToggle(hop.id)}
      >
        <BotAvatar bot={callee} size={20} />
        <b className="ink cut max-w-56" title={named.to}>
          {named.to}
        </b>
        <StatusBadge status={isYours && status === 'working' ? 'awaiting' : status} isYours={isYours} />
        <span className="grow" />
        {hop.usage?.costLabel && <span className="num dim">{hop.usage.costLabel}</span>}
        {(hop.startedAt !== null || status === 'answered') && (
          <span className="num dim">
            <Elapsed hop={hop} />
          </span>
        )}
        <Chevron className="icon icon-12" />
        {risk !== null && (
          <span className="hop-risk">
            <Info className="icon icon-12" />
            {t('bots.delegation.approval.risk.label')}: {t(`bots.delegation.approval.risk.level.${risk}`)} ·{' '}
            {t('bots.delegation.approval.risk.advisory')}
          </span>
        )}
      </button>
      {expanded && (
        <div id={bodyId} className="hop-body">
          {isAsking && <b className="ink text-13">{t('bots.delegation.approval.title', named)}</b>}
          {hop.why && !isAsking && <HopRow label={t('bots.delegation.why')}>{hop.why}</HopRow>}
          <HopRow label={t('bots.delegation.asked')}>
            <blockquote>{hop.request.objective}</blockquote>
          </HopRow>
          {isAsking ? (
            <Approval {...named} />
          ) : (
            <>
              {isLive(hop) && !isYours && <Underway {...named} />}
              <Question {...named} />
              {status === 'answered' && hop.result && <Answer result={hop.result} />}
              <Ending {...named} calleeExists={callee !== undefined} />
              <Foot {...named} />
            </>
          )}
        </div>
      )}
    </section>
  );
});

const RETURN_MS = 2500;

/** Runs back up the rail for a moment. */
function AnswerLight({ answeredAt }: { answeredAt: number }) {
  const [isOver, setIsOver] = useState(() => Date.now() - answeredAt >= RETURN_MS);
  useEffect(() => {
    if (isOver) return;
    const timer = setTimeout(() => setIsOver(true), answeredAt + RETURN_MS - Date.now());
    return () => clearTimeout(timer);
  }, [answeredAt, isOver]);
  return !isOver && <i className="hop-light is-back" />;
}

function Elapsed({ hop }: HopProps) {
  const t = useText();
  return t('bots.delegation.seconds', { seconds: seconds(elapsedMs(hop, useTicker(250, isLive(hop)))) });
}

function Approval({ hop, from, to }: NamedHopProps) {
  const t = useText();
  const isNext = useIsNextCard(hop.id);
  return (
    <>
      {hop.request.context && (
        <HopRow label={t('bots.delegation.approval.shares').replace(/:$/, '')}>{hop.request.context}</HopRow>
      )}
      <div className="row wrap">
        <RequestButton variant={isNext ? 'primary' : 'outline'} request={() => decideHop(hop, 'once')}>
          {t('bots.delegation.approval.allowOnce')}
        </RequestButton>
        <RequestButton variant="outline" request={() => decideHop(hop, 'always')}>
          {t('bots.delegation.approval.allowAlways')}
        </RequestButton>
        <RequestButton request={() => decideHop(hop, 'deny')}>{t('bots.delegation.approval.deny')}</RequestButton>
      </div>
      <p className="dim text-11">{t('bots.delegation.approval.remembered', { from, to })}</p>
    </>
  );
}

function Underway({ hop, to: name }: NamedHopProps) {
  const t = useText();
  const progress = useBots((state) => state.progress[hop.id]);
  const { stallMs } = useGuards();
  const status = hopStatus(hop);
  const isWorking = status === 'working';
  const silentMs = useTicker(1000, isWorking) - (progress?.at ?? hop.startedAt ?? hop.createdAt);
  if (status === 'queued') {
    return (
      <p className="dim">
        {hop.queuePosition
          ? t('bots.delegation.queuePosition', { n: hop.queuePosition })
          : t('bots.chat.queued', { name })}
      </p>
    );
  }
  const line = isWorking && activityWords(t, progress?.line ?? hop.activity.at(-1) ?? '');
  return (
    <>
      {line && (
        <p className="row dim">
          <i className="spinner" />
          <span className="cut">{line}</span>
        </p>
      )}
      {isWorking && silentMs > stallMs && <p className="warn">{t('bots.delegation.stalled', { name })}</p>}
    </>
  );
}

function Question({ hop, from, to }: NamedHopProps) {
  const t = useText();
  const last = hop.clarifications.at(-1);
  const isOpen = hop.status === 'input_required';
  if (!last || (!isOpen && last.answer === null)) return null;
  return (
    <div className={isOpen ? 'ink' : 'dim text-11'}>
      <p>{t('bots.delegation.inputRequired.asks', { name: to, question: last.question })}</p>
      {last.answer !== null && <p>{t('bots.delegation.inputRequired.replied', { name: from, answer: last.answer })}</p>}
    </div>
  );
}

function Answer({ result: { summary, cards } }: { result: BotDelegationResult }) {
  const t = useText();
  const [isWhole, setWhole] = useState(false);
  const label = t('bots.delegation.answer');
  return (
    <>
      {cards.length > 0 && (
        <HopRow label={label}>
          <AnswerCards cards={cards} />
        </HopRow>
      )}
      {summary && (
        <HopRow label={cards.length > 0 ? '' : label}>
          <div className={`hop-answer ${isLong(summary) && !isWhole ? 'is-clipped' : ''}`}>
            <Markdown text={summary} size="chat" />
          </div>
          <div className="row -ml-2">
            {isLong(summary) && (
              <Button size="xs" onClick={() => setWhole(!isWhole)}>
                {t(isWhole ? 'bots.delegation.showLess' : 'bots.delegation.showFull')}
              </Button>
            )}
            <CopyButton text={summary} />
          </div>
        </HopRow>
      )}
    </>
  );
}

/** Why there is no answer. */
function Ending({ hop, from, to, calleeExists }: NamedHopProps & { calleeExists: boolean }) {
  const t = useText();
  const guards = useGuards();
  const blocked = blockedKind(hop);
  if (blocked) {
    const max = { depth: guards.maxDepth, fanout: guards.maxFanout, run: guards.maxPerRun, loop: 0, budget: 0 }[
      blocked
    ];
    return (
      <div>
        <b className="warn">{t(`bots.delegation.blocked.headline.${blocked}`)}</b>
        <p>{t(`bots.delegation.blocked.${blocked}`, { from, to, max, amount: `$${guards.budgetUsd.toFixed(2)}` })}</p>
      </div>
    );
  }
  if (hop.status === 'rejected') {
    return (
      <div className="dim">
        <p>{t('bots.delegation.rejected.title', { from, to })}</p>
        <AllowAgain from={hop.fromBotId} to={hop.toBotId} />
      </div>
    );
  }
  if (!isTrouble(hop)) return null;
  const isUnasked = isUnapproved(hop) && calleeExists;
  const reason = failureReason(hop, calleeExists);
  return (
    <div className="row">
      <div className="grow">
        <b className={hop.status === 'failed' ? 'error' : 'warn'}>
          {isUnasked
            ? t('bots.delegation.unapproved.title', { from, to })
            : t('bots.delegation.failed.title', { name: to })}
        </b>
        {isUnasked ? <AllowForGood {...hop} /> : <p>{t(`bots.delegation.failed.${reason}`, { name: to })}</p>}
        {hop.error && (reason === 'unavailable' || reason === 'error') && (
          <p className="dim wrap-anywhere">{hop.error.message}</p>
        )}
      </div>
      <RequestButton
        variant="outline"
        title={t('bots.delegation.failed.retryHint', { name: to })}
        request={() => retryHop(hop)}
      >
        {t('bots.delegation.failed.retry')}
      </RequestButton>
    </div>
  );
}

function Foot({ hop, from, to }: NamedHopProps) {
  const t = useText();
  return (
    <footer className="hop-foot wrap">
      {hop.finishedAt !== null && (
        <span className="num">
          <Elapsed hop={hop} />
          {tokensSuffix(t, totalTokens(hop))}
        </span>
      )}
      <span className="grow" />
      {isLive(hop) && (
        <>
          <RequestButton
            size="xs"
            title={t('bots.delegation.failed.skipHint', { from, name: to })}
            request={() => skipHop(hop)}
          >
            {t('bots.delegation.failed.skip')}
          </RequestButton>
          <RequestButton size="xs" title={t('bots.delegation.cancelHint')} request={() => cancelHop(hop)}>
            {t('bots.delegation.cancel')}
          </RequestButton>
        </>
      )}
      <Button size="xs" onClick={() => openInspector(hop.rootMessageId)}>
        {t('bots.delegation.details')}
        <ChevronRight className="icon icon-12" />
      </Button>
    </footer>
  );
}
