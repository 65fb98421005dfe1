import type { EvolutionEvent } from '@halvek/shared/domain/evolution/candidate';
import type { EvolutionAgentView } from '@halvek/shared/domain/evolution/views';
import { ChevronRight } from 'lucide-react';
import { IconButton, RequestButton, Skeleton } from '../../kit/index.ts';
import { openDetail, setTimelineFilter, useEvolution } from '../data/store.ts';
import { useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { eventStyle, toned } from '../vocabulary/styles.ts';
import { versionOf } from '../vocabulary/versions.ts';
import { VersionStatusBadge } from '../widgets/Badges.tsx';
import { LoadError } from '../widgets/Messages.tsx';
import {
  dayStart,
  eventMessage,
  eventReason,
  FILTER_KINDS,
  filterEvents,
  nameOfDay,
  type TimelineFilter,
} from './events.ts';
import { useEvents } from './useEvents.ts';

export function EvolutionTimeline({ view }: { view: EvolutionAgentView }) {
  const t = useText();
  const dates = useDates();
  const filter = useEvolution(({ timelineFilter }) => timelineFilter);
  const { page, fresh, error, loadOlder } = useEvents(view.summary.agentId);

  const nameOf = (day: number) => {
    const name = nameOfDay(day);
    return name ? t(`evolution.timeline.${name}`) : dates.day(day);
  };
  const body = () => {
    if (error) return <LoadError />;
    if (!page) return <Skeleton className="h-60" />;
    const days = Map.groupBy(filterEvents(page.events, filter), ({ at }) => dayStart(at));
    if (days.size === 0) return <p className="empty">{t('evolution.timeline.empty')}</p>;
    return Array.from(days, ([day, events]) => (
      <section key={day}>
        <h3 className="label sticky top-0 z-10 bg-base py-2">{nameOf(day)}</h3>
        <ol className="ml-[11px] border-l border-line-strong">
          {events.map((event) => (
            <EventRow key={event.id} view={view} event={event} isFresh={fresh.some(({ id }) => id === event.id)} />
          ))}
        </ol>
      </section>
    ));
  };

  return (
    <div className="grid grid-cols-1 gap-2">
      <div className="chips">
        {(Object.keys(FILTER_KINDS) as TimelineFilter[]).map((one) => (
          <button
            key={one}
            type="button"
            className="chip aria-pressed:text-accent"
            aria-pressed={one === filter}
            onClick={() => setTimelineFilter(one)}
          >
            {t(`evolution.timeline.filter.${one}`)}
          </button>
        ))}
      </div>
      {body()}
      {page?.hasMore && (
        <RequestButton variant="outline" className="justify-self-center" request={loadOlder}>
          {t('evolution.timeline.older')}
        </RequestButton>
      )}
    </div>
  );
}

function EventRow({ view, event, isFresh }: { view: EvolutionAgentView; event: EvolutionEvent; isFresh: boolean }) {
  const t = useText();
  const { time } = useDates();
  const { kind, at, actor, candidateId } = event;
  const { Icon, tone } = eventStyle(event);
  const reason = eventReason(event);
  const version = versionOf(view, event.versionId);
  const isFilled = kind === 'promoted';
  return (
    <li
      className={`relative grid grid-cols-[64px_minmax(0,1fr)_auto] items-start gap-2 py-2 pl-6 ${isFresh ? 'evo-rise' : ''}`}
    >
      <span
        className={`absolute top-1.5 -left-[11.5px] grid size-5.5 place-items-center rounded-full border ${isFilled ? 'bg-current' : 'bg-base'}`}
        style={toned(tone)}
        aria-hidden
      >
        <Icon className={`icon size-[11px] stroke-2 ${isFilled ? 'text-on-accent' : ''}`} />
      </span>
      <time className="num dim">{time(at)}</time>
      <div className="evo-prose">
        <p className="ink">{eventMessage(event, t)}</p>
        {reason && (
          <p className="dim">
            “{reason}”{kind === 'rolled_back' && ` — ${t(`evolution.actor.${actor}`)}`}
          </p>
        )}
      </div>
      <div className={`row h-4.5 gap-1 ${candidateId ? '' : 'pr-7.5'}`}>
        {version && <VersionStatusBadge status={version.status} active={version.id === view.lineage.activeVersionId} />}
        {candidateId && (
          <IconButton label={t('evolution.version.openEvolution')} onClick={() => openDetail(candidateId)}>
            <ChevronRight className="icon" />
          </IconButton>
        )}
      </div>
    </li>
  );
}
