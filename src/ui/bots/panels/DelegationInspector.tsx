import type { Bot } from '@halvek/shared/domain/bot/bot';
import { type BotDelegation, isRefusedAtCreation } from '@halvek/shared/domain/bot/delegation';
import { resolveBotModel } from '@halvek/shared/domain/bot/model';
import { ArrowRight, Check, Copy, X } from 'lucide-react';
import { Fragment, useEffect, useRef, useState } from 'react';
import {
  Badge,
  Button,
  Disclosure,
  IconButton,
  Markdown,
  useCopy,
  useReturnFocus,
  useTicker,
} from '../../kit/index.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { HopRow } from '../delegation/HopRow.tsx';
import {
  byHop,
  elapsedMs,
  hopStatus,
  isLive,
  ranHops,
  rawTranscript,
  recordedName,
  seconds,
  tokensSuffix,
  totalTokens,
  waitedMs,
} from '../delegation/hops.ts';
import { StatusBadge } from '../delegation/StatusBadge.tsx';
import { closeInspector } from '../store/bots.ts';
import { useDelegations, useShownConversation } from '../store/conversation.ts';
import { useBot } from '../store/roster.ts';
import { openBotChat } from '../store/threads.ts';
import { useText } from '../texts.ts';

/** "Behind the scenes": how a bot got one answer. `runId` may be "latest". */
export function DelegationInspector({
  root,
  runId,
  drawer,
  coversRun,
}: {
  root: Bot;
  runId: string;
  drawer: boolean;
  coversRun: boolean;
}) {
  const t = useText();
  const heading = useRef<HTMLHeadingElement>(null);
  const all = useDelegations(useShownConversation(root.id)?.id);
  const shownRun = runId === 'latest' ? all.toSorted((a, b) => b.createdAt - a.createdAt)[0]?.rootMessageId : runId;
  const hops = all.filter(({ rootMessageId }) => rootMessageId === shownRun).sort(byHop);
  const now = useTicker(250, hops.some(isLive));

  useReturnFocus();
  useEffect(() => {
    if (drawer) heading.current?.focus();
  }, [drawer]);
  useEffect(() => {
    // Menus and dialogs keep their own Escape from coming this far.
    const onKeyDown = (event: KeyboardEvent) => event.key === 'Escape' && !event.defaultPrevented && closeInspector();
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, []);

  const ran = ranHops(hops);
  const sum = (of: (hop: BotDelegation) => number) => hops.reduce((total, hop) => total + of(hop), 0);
  return (
    <>
      {drawer && <div className="bots-scrim" onClick={closeInspector} aria-hidden />}
      <aside
        className={`panel bots-panel inspector ${coversRun ? 'covers-run' : ''}`}
        aria-label={t('bots.inspector.title')}
      >
        <header className="panel-head">
          <h2 ref={heading} tabIndex={-1} className="grow cut outline-none">
            {t('bots.inspector.title')}
          </h2>
          <IconButton label={t('common.close')} onClick={closeInspector}>
            <X className="icon" />
          </IconButton>
        </header>
        <div className="panel-body">
          <p className="dim -mt-1 mb-4">{t('bots.inspector.subtitle', { name: root.name })}</p>
          {hops.length === 0 ? (
            <p className="empty">{t('bots.inspector.none')}</p>
          ) : (
            <section aria-label={t('bots.inspector.route')} className="grid gap-1.5">
              <h3 className="label">{t('bots.inspector.route')}</h3>
              <p className="row wrap gap-1.5">
                <Named botId={root.id} fallback={root.name} />
                {ran.map((hop) => (
                  <Fragment key={hop.id}>
                    <ArrowRight className="icon icon-12 faint" />
                    <Named botId={hop.toBotId} fallback={recordedName(hop)} />
                  </Fragment>
                ))}
              </p>
              <p className="num faint">
                {t('bots.inspector.summary', {
                  count: ran.length,
                  seconds: seconds(sum((hop) => elapsedMs(hop, now))),
                })}
                {tokensSuffix(t, sum(totalTokens))}
              </p>
            </section>
          )}
          {hops.map((hop) => (
            <Entry key={hop.id} hop={hop} now={now} />
          ))}
        </div>
      </aside>
    </>
  );
}

function Named({ botId, fallback }: { botId: string; fallback: string }) {
  const bot = useBot(botId);
  return (
    <span className="row gap-1.5">
      <BotAvatar bot={bot} size={20} />
      <b className="ink cut font-medium">{bot?.name ?? fallback}</b>
    </span>
  );
}

function Entry({ hop, now }: { hop: BotDelegation; now: number }) {
  const t = useText();
  const callee = useBot(hop.toBotId);
  const { isCopied, copy } = useCopy();
  const [isRaw, setRaw] = useState(false);
  return (
    <section className="inspector-entry">
      <header className="row">
        <span className="label flex-none">
          {isRefusedAtCreation(hop) ? t('bots.inspector.notStarted') : t('bots.inspector.step', { n: hop.hopNumber })}
        </span>
        <Named botId={hop.toBotId} fallback={recordedName(hop)} />
        <span className="grow" />
        <StatusBadge status={hopStatus(hop)} />
      </header>
      {hop.why && (
        <HopRow label={t('bots.delegation.why')}>
          {hop.why}
          {hop.candidates.length > 0 && (
            <p className="dim text-11">
              {t('bots.inspector.matched', { count: hop.candidates.length })}:{' '}
              {hop.candidates.map(({ botId, name }, at) => (
                <Fragment key={botId}>
                  {at > 0 && ', '}
                  {botId === hop.toBotId ? <span className="accent">{name} ✓</span> : name}
                </Fragment>
              ))}
            </p>
          )}
        </HopRow>
      )}
      <HopRow label={t('bots.delegation.asked')}>
        <blockquote>{hop.request.objective}</blockquote>
        <Button size="xs" className="-ml-2" onClick={() => copy(hop.request.objective)}>
          {isCopied ? <Check className="icon icon-12" /> : <Copy className="icon icon-12" />}
          {t('bots.inspector.copyRequest')}
        </Button>
      </HopRow>
      {hop.result && (
        <HopRow label={t('bots.delegation.answer')}>
          <div className="hop-answer">
            <Markdown text={hop.result.summary} size="chat" />
          </div>
        </HopRow>
      )}
      <HopRow label={t('bots.inspector.timing')}>
        {t('bots.inspector.timingValue', { wait: seconds(waitedMs(hop)), work: seconds(elapsedMs(hop, now)) })}
      </HopRow>
      <HopRow label={t('bots.inspector.model')}>
        <span className="row wrap">
          <span className="mono">{hop.model ?? resolveBotModel(callee?.model ?? null)}</span>
          {!callee?.model && <Badge>{t('bots.builder.model.auto')}</Badge>}
        </span>
      </HopRow>
      <Disclosure open={isRaw} onChange={setRaw}>
        {t('bots.inspector.transcript')}
      </Disclosure>
      {isRaw && (
        <pre className="mono max-h-56 overflow-auto rounded-6 bg-raised p-2 text-11 wrap-anywhere whitespace-pre-wrap">
          {rawTranscript(hop)}
        </pre>
      )}
      {callee && (
        <Button variant="outline" onClick={() => openBotChat(callee.id)}>
          <span className="cut">{t('bots.inspector.openBot', { name: callee.name })}</span>
        </Button>
      )}
    </section>
  );
}
