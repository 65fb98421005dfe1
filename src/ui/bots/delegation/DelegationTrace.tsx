import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import {
  Ban,
  Check,
  ChevronDown,
  ChevronRight,
  CornerDownRight,
  Search as Magnifier,
  TriangleAlert,
} from 'lucide-react';
import { Fragment } from 'react';
import { Button, useTicker } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { BotAvatar } from '../BotAvatar.tsx';
import { guardedNav, openBuilder, type Search } from '../store/bots.ts';
import { openBotChat } from '../store/threads.ts';
import { useText } from '../texts.ts';
import { openInspector } from './actions.ts';
import { AllowAgain, useIsDeclined } from './AllowAgain.tsx';
import { DelegationHop } from './DelegationHop.tsx';
import { elapsedMs, hopStatus, isLive, isTrouble, levelOf, ranHops, recordedName, seconds } from './hops.ts';

interface TraceProps {
  runId: string;
  bot: Bot;
  hops: BotDelegation[];
  /** The requests that led to no hop. */
  searches: Search[];
  /** The turn or one of its hops is still going. */
  live: boolean;
  collapsed: boolean;
  onToggle: () => void;
  /** The cards that the person has closed. */
  closedHops: readonly string[];
  onToggleHop: (hopId: string) => void;
}

/** Whom a bot has asked between two pieces of its answer. */
export function DelegationTrace(props: TraceProps) {
  const { runId, bot, hops, searches, live, collapsed, closedHops, onToggleHop } = props;
  const t = useText();
  if (collapsed && hops.length > 0)
    return (
      <div className="trace">
        <Summary {...props} />
      </div>
    );
  // However deep it lies, a request that waits for the person, or was blocked, is shown.
  const shown = hops.filter((hop) => levelOf(hop, hops) < 2 || ['awaiting', 'blocked'].includes(hopStatus(hop)));
  const hidden = ranHops(hops).filter((hop) => !shown.includes(hop)).length;
  return (
    <div className="trace">
      {hops.length > 0 && !live && !hops.some(isTrouble) && <Summary {...props} />}
      {searches.map(({ at, query, matches, declined }) =>
        matches.length > 0 ? (
          <DelegationDiscovery key={at} candidates={matches} chosenId={null} />
        ) : declined.length > 0 ? (
          declined.map((peer) => <DeclinedNotice key={peer.botId} from={bot} peer={peer} />)
        ) : (
          <NoMatchNotice key={at} name={bot.name} query={query} />
        ),
      )}
      {shown.map((hop) => (
        <Fragment key={hop.id}>
          {hop.candidates.length > 0 && <DelegationDiscovery candidates={hop.candidates} chosenId={hop.toBotId} />}
          <DelegationHop
            hop={hop}
            nested={levelOf(hop, hops) > 0}
            expanded={!closedHops.includes(hop.id)}
            onToggle={onToggleHop}
          />
        </Fragment>
      ))}
      {hidden > 0 && (
        <div className="trace-line">
          <Button size="xs" onClick={() => openInspector(runId)}>
            {t('bots.delegation.moreHops', { count: hidden })}
          </Button>
        </div>
      )}
    </div>
  );
}

function Summary({ bot, hops, collapsed, onToggle }: TraceProps) {
  const t = useText();
  const now = useTicker(250, hops.some(isLive));
  const asked = ranHops(hops);
  const trouble = hops.filter(isTrouble).map(hopStatus)[0];
  const Icon = trouble === 'blocked' ? Ban : trouble ? TriangleAlert : CornerDownRight;
  const Chevron = collapsed ? ChevronRight : ChevronDown;
  const total = seconds(hops.reduce((sum, hop) => sum + elapsedMs(hop, now), 0));
  return (
    <button
      type="button"
      className="trace-line trace-summary row"
      aria-expanded={!collapsed}
      title={t(collapsed ? 'bots.delegation.expand' : 'bots.delegation.collapse')}
      onClick={onToggle}
    >
      <Icon className={`icon ${trouble === 'failed' ? 'error' : trouble ? 'warn' : 'accent'}`} />
      <span className="cut">
        {asked.length > 1
          ? t('bots.delegation.collapsedMany', { from: bot.name, count: asked.length })
          : t('bots.delegation.collapsed', { from: bot.name, to: recordedName(asked[0] ?? hops[0]!) })}
      </span>
      <span className="num faint">
        · {t('bots.delegation.seconds', { seconds: total })} ·{' '}
        {t(`bots.delegation.status.${hopStatus(hops.at(-1)!)}`).toLowerCase()}
      </span>
      <Chevron className="icon icon-12" />
    </button>
  );
}

function DelegationDiscovery({ candidates, chosenId }: { candidates: Search['matches']; chosenId: string | null }) {
  const t = useText();
  const bots = useApp((state) => state.bots);
  return (
    <div className={`trace-line row wrap ${chosenId ? 'trace-passing' : ''}`}>
      <Magnifier className="icon icon-12" />
      {t('bots.delegation.found', { count: candidates.length })}
      {candidates.map(({ botId, name }) => (
        <button
          key={botId}
          type="button"
          className={`candidate ${botId === chosenId ? 'is-chosen' : ''}`}
          title={botId === chosenId ? t('bots.delegation.chose', { name }) : name}
          onClick={() => guardedNav(() => openBotChat(botId))}
        >
          <BotAvatar bot={bots.find(({ id }) => id === botId)} size={16} />
          <span className="cut">{name}</span>
          {botId === chosenId && <Check className="icon icon-12 accent" />}
        </button>
      ))}
    </div>
  );
}

/** There is a bot for this, but the person once declined that it is asked. */
function DeclinedNotice({ from, peer }: { from: Bot; peer: Search['declined'][number] }) {
  const t = useText();
  if (!useIsDeclined(from.id, peer.botId)) return null;
  return (
    <div className="card card-dashed justify-items-start text-12">
      <b className="row ink">
        <Ban className="icon" />
        {t('bots.delegation.declined.title', { from: from.name, to: peer.name })}
      </b>
      <AllowAgain from={from.id} to={peer.botId} />
    </div>
  );
}

function NoMatchNotice({ name, query }: { name: string; query: string }) {
  const t = useText();
  return (
    <div className="card card-dashed justify-items-start text-12">
      <b className="row ink">
        <Magnifier className="icon" />
        {t('bots.delegation.noMatch.title')}
      </b>
      <p>{t('bots.delegation.noMatch.body', { name })}</p>
      <Button variant="outline" onClick={() => guardedNav(() => openBuilder('create', null, { specialty: query }))}>
        {t('bots.delegation.noMatch.create')}
      </Button>
    </div>
  );
}
