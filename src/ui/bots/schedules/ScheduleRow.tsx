import { isUnapproved } from '@halvek/shared/domain/bot/delegation';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import { Brain, MessageSquare, Pencil, Play, Radio, Route, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Badge, Button, fmtDate, Markdown, Problem, Switch, useAction, useQuery } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { splitHarnessUpdate } from '../chat/harnessBlock.ts';
import { AllowForGood } from '../delegation/AllowForGood.tsx';
import { PersonsTurn } from '../delegation/PersonsTurn.tsx';
import { useHarness } from '../harness/useHarness.ts';
import { upsertSchedule, useBots } from '../store/bots.ts';
import { useWaits } from '../store/waits.ts';
import { followScheduleRun, openScheduleChat } from '../store/threads.ts';
import { useText } from '../texts.ts';
import { everyLabel, relativeLabel } from './interval.ts';
import { Meta, RESULT_TONE } from './pieces.tsx';

export type ScheduleAction = 'edit' | 'harness' | 'journey' | 'delete';

interface ScheduleRowProps {
  schedule: BotSchedule;
  now: number;
  onOpen: (what: ScheduleAction) => void;
}

export function ScheduleRow({ schedule, now, onOpen }: ScheduleRowProps) {
  const t = useText();
  const { id, name, enabled, conversationId, nextRunAt, lastRunAt, lastStatus } = schedule;
  const runId = useBots(({ activeRuns }) => (conversationId ? activeRuns[conversationId] : undefined));
  const isFollowed = useBots(({ follow }) => follow?.runId === runId);
  const facts = useHarness(id).data?.facts.length ?? 0;
  const { busy, error, run } = useAction();
  const [notice, setNotice] = useState<'started' | 'busy' | null>(null);

  const toggle = (on: boolean) => {
    setNotice(null);
    void run(async () => upsertSchedule((await evu.bots.scheduleUpdate(id, { enabled: on })).schedule));
  };
  const runNow = () => {
    setNotice(null);
    void run(async () => {
      const answer = await evu.bots.scheduleRunNow(id);
      upsertSchedule(answer.schedule);
      // A send that failed needs no notice: the row shows its reason.
      if (answer.schedule.lastStatus !== 'failed' || answer.runId) setNotice(answer.runId ? 'started' : 'busy');
    });
  };
  // A run may be "OK" and yet have ended with a question, or with what it could not do.
  const lastWords = useQuery(
    runId ? null : conversationId,
    async () => (await evu.bots.messages({ conversationId: conversationId!, limit: 1 })).messages.at(-1),
    schedule.updatedAt,
  ).data;
  // The run may have ended without what it had asked the person for.
  const wait = useWaits().find((one) =>
    runId ? one.runId === runId : conversationId !== null && one.chats.includes(conversationId),
  );
  const isHeldUp = wait !== undefined;
  const cardsOf = runId ?? wait?.runId;
  const unapproved = useApp(({ botDelegations }) => botDelegations).filter(
    (hop) => hop.conversationId === conversationId && (hop.finishedAt ?? 0) >= (lastRunAt ?? 0) && isUnapproved(hop),
  );
  const edges = new Map(unapproved.map((hop) => [`${hop.fromBotId} ${hop.toBotId}`, hop])); // it may have asked twice
  const result = isHeldUp ? 'waiting' : runId ? 'running' : lastStatus;

  return (
    <li className="card grid-cols-[minmax(0,1fr)] gap-3 p-4">
      <div className="row">
        <h3 className="cut ink text-13 font-medium" title={name}>
          {name}
        </h3>
        <span className="dim flex-none">{everyLabel(t, schedule.every)}</span>
        {!enabled && <Badge>{t('bots.schedules.disabled')}</Badge>}
        <span className="grow" />
        <Switch label={t('bots.schedules.toggle', { name })} checked={enabled} disabled={busy} onChange={toggle} />
      </div>
      <p className="line-clamp-2 wrap-anywhere">{schedule.briefing}</p>
      <dl className="metas">
        <Meta
          label={t('bots.schedules.next.label')}
          className="num"
          value={
            enabled && nextRunAt !== null ? (
              <Moment at={nextRunAt} now={now} kind="next" />
            ) : (
              t('bots.schedules.next.none')
            )
          }
        />
        <Meta
          label={t('bots.schedules.last.label')}
          className="num"
          value={lastRunAt === null ? t('bots.schedules.last.never') : <Moment at={lastRunAt} now={now} kind="last" />}
        />
        <Meta
          label={t('bots.schedules.status.label')}
          className={result ? RESULT_TONE[result] : 'dim'}
          value={result ? t(`bots.schedules.status.${result}`) : '—'}
        />
        <Meta
          label={t('bots.schedules.runsLabel')}
          className="num"
          value={t('bots.schedules.runs', { count: schedule.runCount })}
        />
      </dl>
      {lastWords?.role === 'bot' && lastWords.text && (
        <div className="hop-answer is-clipped">
          <Markdown text={splitHarnessUpdate(lastWords.text).text} size="chat" />
        </div>
      )}
      {cardsOf && <PersonsTurn runId={cardsOf} />}
      {result === 'failed' && <Problem>{schedule.lastError?.message}</Problem>}
      {result === 'failed' && [...edges.values()].map((hop) => <AllowForGood key={hop.id} {...hop} />)}
      {result === 'no_progress' && <p className="warn">{t('bots.schedules.status.noProgressHint')}</p>}
      {error !== null && <Problem>{error || t('bots.schedules.runNow.failed')}</Problem>}
      {(notice === 'busy' || (notice && runId)) && (
        <p className="dim" role="status">
          {t(`bots.schedules.runNow.${notice}`)}
        </p>
      )}
      <div className="row wrap gap-1.5">
        {runId && (
          <Button
            variant={isHeldUp ? 'outline' : 'primary'}
            aria-pressed={isFollowed}
            onClick={() => void followScheduleRun(schedule, runId)}
          >
            <Radio className="icon" />
            {t(isFollowed ? 'bots.live.following' : 'bots.live.follow')}
          </Button>
        )}
        <Button variant="outline" disabled={busy} onClick={runNow}>
          <Play className="icon" />
          {t('bots.schedules.action.runNow')}
        </Button>
        <Button
          variant="outline"
          disabledReason={conversationId ? undefined : t('bots.schedules.action.noChat')}
          onClick={() => conversationId && void openScheduleChat(schedule.botId, conversationId)}
        >
          <MessageSquare className="icon" />
          {t('bots.schedules.action.viewChat')}
        </Button>
        <Button variant="outline" onClick={() => onOpen('harness')}>
          <Brain className="icon" />
          {t('bots.harness.open')}
          <span className="count" aria-label={t('bots.harness.badge', { count: facts })}>
            {facts}
          </span>
        </Button>
        <Button variant="outline" onClick={() => onOpen('journey')}>
          <Route className="icon" />
          {t('bots.journey.open')}
        </Button>
        <span className="ml-auto flex">
          {ENDS.map(([what, Icon]) => {
            const word = t(`bots.schedules.action.${what}`);
            return (
              <Button key={what} aria-label={word} title={word} onClick={() => onOpen(what)}>
                <Icon className="icon" />
                <span className="chat-word">{word}</span>
              </Button>
            );
          })}
        </span>
      </div>
    </li>
  );
}

/** "in 1 day" leaves open whether that is in the morning. */
function Moment({ at, now, kind }: { at: number; now: number; kind: 'next' | 'last' }) {
  const t = useText();
  return (
    <>
      {relativeLabel(t, at, now, kind)}
      <span className="faint block">{fmtDate(at, t.locale, 'short')}</span>
    </>
  );
}

const ENDS = [
  ['edit', Pencil],
  ['delete', Trash2],
] as const;
