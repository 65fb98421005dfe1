import type { ContextEngineStatus } from '@halvek/shared/domain/contextEngine/status';
import { type ReactNode, useState } from 'react';
import { Button, codedText, Disclosure, LoadingLines, Problem, useQuery } from '../kit/index.ts';
import { Diagnostics } from './Diagnostics.tsx';
import { FactRows, useCorrections } from './FactRows.tsx';
import { fmtCount, fmtRate } from './format.ts';
import { WarningBox } from './parts.tsx';
import { useText } from './texts.ts';

interface OverviewProps {
  workspaceId: string;
  status: ContextEngineStatus;
  /** Rises with each change. */
  revision: number;
  refresh: () => void;
}

/** Whether the memory of this project helps, how much is in it, and what is doubtful. All else is folded away. */
export function OverviewTab({ workspaceId, status, revision, refresh }: OverviewProps) {
  const t = useText();
  const [isOpen, setOpen] = useState(false);
  return (
    <div className="page-column ml-0 grid grid-cols-1 gap-6 px-4 pt-6 [--page-width:880px]">
      {status.degraded ? (
        <WarningBox title={t('contextEngine.degradedTitle')} text={status.error || t('contextEngine.degradedHint')} />
      ) : (
        <Worth workspaceId={workspaceId} revision={revision} />
      )}
      <Disclosure open={isOpen} onChange={setOpen}>
        {t('contextEngine.diagnostics')}
      </Disclosure>
      {isOpen && <Diagnostics {...{ workspaceId, status, revision, refresh }} />}
    </div>
  );
}

const FIRST_DOUBTS = 5;
const MOST_DOUBTS = 200;

function Worth({ workspaceId, revision }: Pick<OverviewProps, 'workspaceId' | 'revision'>) {
  const t = useText();
  const [limit, setLimit] = useState(FIRST_DOUBTS);
  const { onPatch, asCorrected } = useCorrections();
  const load = () =>
    Promise.all([
      evu.contextEngine.stats({ workspaceId }),
      evu.contextEngine.facts({ workspaceId, limit: 1 }),
      evu.contextEngine.facts({ workspaceId, staleOnly: true, limit }),
    ]);
  const { data, error } = useQuery('worth', load, `${revision} ${limit}`);
  if (error) return <Problem>{codedText(error)}</Problem>;
  if (!data) return <LoadingLines />;
  const [{ briefings, search, episodes }, { total: facts }, doubtful] = data;
  const count = (value: number) => fmtCount(value, t.locale);
  return (
    <>
      <Group title={t('contextEngine.worth.helps')}>
        <div className={FIGURES}>
          <Figure value={fmtRate(briefings.count ? briefings.informed / briefings.count : null)}>
            {t(`contextEngine.worth.${briefings.count ? 'informed' : 'noBriefings'}`, { count: briefings.count })}
          </Figure>
          <Figure value={fmtRate(search.count ? search.hitRate : null)}>
            {t(`contextEngine.worth.${search.count ? 'found' : 'noSearches'}`, { count: search.count })}
          </Figure>
        </div>
      </Group>
      <Group title={t('contextEngine.worth.knows')}>
        <div className={FIGURES}>
          <Figure value={count(facts)}>{t('contextEngine.worth.facts', { count: facts })}</Figure>
          <Figure value={count(episodes.count)}>{t('contextEngine.worth.cards', { count: episodes.count })}</Figure>
        </div>
      </Group>
      <Group title={t('contextEngine.worth.doubtful')}>
        <p className="text-muted">
          {t(`contextEngine.worth.${doubtful.total ? 'stale' : 'noneStale'}`, { count: doubtful.total })}
        </p>
        {doubtful.total > 0 && (
          <div className="-mx-4 border-t border-line">
            <FactRows facts={doubtful.facts.map(asCorrected)} onPatch={onPatch} />
          </div>
        )}
        {doubtful.total > limit && limit < MOST_DOUBTS && (
          <Button variant="outline" className="justify-self-start" onClick={() => setLimit(MOST_DOUBTS)}>
            {t('contextEngine.worth.showMore')}
          </Button>
        )}
      </Group>
    </>
  );
}

const FIGURES = 'grid gap-2 sm:grid-cols-2';

function Group({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="grid grid-cols-1 gap-2">
      <h2>{title}</h2>
      {children}
    </section>
  );
}

function Figure({ value, children }: { value: string; children: ReactNode }) {
  return (
    <p className="card content-start gap-0.5">
      <span className="num ink text-18">{value}</span>
      <span className="text-muted">{children}</span>
    </p>
  );
}
