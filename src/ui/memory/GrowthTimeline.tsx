import type { ProjectMemoryCommit } from '@halvek/shared/domain/projectMemory';
import { Clock } from 'lucide-react';
import { Fragment, type SyntheticEvent, useState } from 'react';
import { Button, fmtDate } from '../kit/index.ts';
import { useText } from '../texts.ts';
import { sizeText } from './tree.ts';

interface GrowthTimelineProps {
  history: ProjectMemoryCommit[];
  viewing: ProjectMemoryCommit | null;
  onPick: (commit: ProjectMemoryCommit) => void;
  onPresent: () => void;
}

const TOOLTIP_WIDTH = 280;

/** A long history begins at its end, with the present. */
const scrollToEnd = (row: HTMLElement | null) => row?.scrollTo({ left: row.scrollWidth });

/** The commits of the memory file, each as large as it was then. */
export function GrowthTimeline({ history, viewing, onPick, onPresent }: GrowthTimelineProps) {
  const t = useText();
  const [pointed, setPointed] = useState<{ commit: ProjectMemoryCommit; left: number; bottom: number } | null>(null);
  const most = Math.max(1, ...history.map(({ itemsCount }) => itemsCount));
  const hide = () => setPointed(null);
  return (
    <footer className="row h-12 flex-none border-t border-line px-4">
      <Clock className="icon dim" />
      <h2 className="label">{t('memory.timeline')}</h2>
      <span className="faint mr-2 flex-none text-11">{t('memory.snapshots', { count: history.length })}</span>
      <div ref={scrollToEnd} className="flex grow items-center self-stretch overflow-x-scroll px-1 pt-2.5">
        {history.map((commit) => {
          const isViewed = commit.hash === viewing?.hash;
          const size = 6 + Math.round((8 * commit.itemsCount) / most);
          const show = ({ currentTarget }: SyntheticEvent) => {
            const { x, y, width } = currentTarget.getBoundingClientRect();
            setPointed({
              commit,
              left: Math.min(x + width / 2, innerWidth - TOOLTIP_WIDTH / 2),
              bottom: innerHeight - y + 6,
            });
          };
          return (
            <Fragment key={commit.hash}>
              <button
                type="button"
                className={`grid size-5 flex-none place-items-center rounded-full ${isViewed ? 'warn' : 'faint hover:text-accent'}`}
                aria-label={`${fmtDate(commit.date, t.locale)} — ${commit.message}`}
                aria-pressed={isViewed}
                onClick={() => onPick(commit)}
                onPointerEnter={show}
                onFocus={show}
                onPointerLeave={hide}
                onBlur={hide}
              >
                <i
                  className={`dot bg-current ${isViewed ? 'ring-3 ring-warn/25' : ''}`}
                  style={{ width: size, height: size }}
                />
              </button>
              <i className="h-px w-5 flex-none bg-line-strong" />
            </Fragment>
          );
        })}
        <Button
          size="xs"
          className={`sticky right-0 bg-base ${viewing ? '' : 'text-accent'}`}
          aria-pressed={!viewing}
          onClick={onPresent}
        >
          {t('memory.now')}
        </Button>
      </div>
      {pointed && (
        <div
          className="tooltip pointer-events-none fixed grid w-max -translate-x-1/2 gap-0"
          style={{ left: pointed.left, bottom: pointed.bottom }}
          role="tooltip"
        >
          <strong>{fmtDate(pointed.commit.date, t.locale)}</strong>
          <span className="wrap-anywhere">{pointed.commit.message}</span>
          <span className="text-muted">{sizeText(t, pointed.commit.sectionsCount, pointed.commit.itemsCount)}</span>
        </div>
      )}
    </footer>
  );
}
