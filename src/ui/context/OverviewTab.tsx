import type { ContextEngineStatus } from '@halvek/shared/domain/contextEngine/status';
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button, codedText, errorText, LoadingLines, Problem, useQuery, useTwoClicks } from '../kit/index.ts';
import { fmtBytes } from './format.ts';
import { Tile, TILES, WarningBox } from './parts.tsx';
import { RetrievalQuality } from './RetrievalQuality.tsx';
import { useText } from './texts.ts';

const COUNTS = ['blocks', 'facts', 'episodes', 'artifacts', 'briefings', 'recycles'] as const;

interface OverviewProps {
  workspaceId: string;
  status: ContextEngineStatus;
  /** Rises with each change. */
  revision: number;
  refresh: () => void;
}

/** The state of the engine, over all projects, and what empties it. */
export function OverviewTab({ workspaceId, status, revision, refresh }: OverviewProps) {
  const t = useText();
  const { dbPath, lastIngestAt } = status;
  const { data, error, loading } = useQuery('quality', () => evu.contextEngine.quality({ workspaceId }), revision);
  return (
    <div className="page-column ml-0 grid grid-cols-1 gap-6 px-4 pt-6 [--page-width:880px]">
      {status.degraded && (
        <WarningBox title={t('contextEngine.degradedTitle')} text={status.error || t('contextEngine.degradedHint')} />
      )}
      <section className="grid grid-cols-1 gap-2">
        <h2 className="label">{t('contextEngine.stat.title')}</h2>
        <dl className={TILES}>
          <Tile label={t('contextEngine.stat.dbSize')} value={fmtBytes(status.dbBytes)} />
          <Tile label={t('contextEngine.stat.queueDepth')} value={status.queueDepth} />
          {COUNTS.map((kind) => (
            <Tile key={kind} label={t(`contextEngine.stat.${kind}`)} value={status.counts[kind]} />
          ))}
        </dl>
        <p className="row dim justify-between gap-4 text-11">
          <span className="flex-none">
            {t('contextEngine.stat.lastIngest')}:{' '}
            {lastIngestAt === null ? t('contextEngine.never') : new Date(lastIngestAt).toLocaleString(t.locale)}
          </span>
          {dbPath && (
            <span className="cut mono faint" title={dbPath}>
              {dbPath}
            </span>
          )}
        </p>
      </section>
      {data ? <RetrievalQuality {...data} /> : error ? <Problem>{codedText(error)}</Problem> : <LoadingLines />}
      {/* Not before the figures, which would push its buttons away from under the pointer. */}
      {!loading && <DangerZone workspaceId={workspaceId} refresh={refresh} />}
    </div>
  );
}

function DangerZone({ workspaceId, refresh }: Pick<OverviewProps, 'workspaceId' | 'refresh'>) {
  const t = useText();
  const [isBusy, setBusy] = useState(false);
  const [removed, setRemoved] = useState<number | null>(null);
  const [failure, setFailure] = useState('');
  const run = (action: () => Promise<number | null>) => {
    setBusy(true);
    setFailure('');
    void action()
      .then(
        (count) => {
          setRemoved(count);
          refresh();
        },
        (error: unknown) => setFailure(errorText(error)),
      )
      .finally(() => setBusy(false));
  };
  const compact = async () => {
    const { events, artifactBodies, facts } = (await evu.contextEngine.prune({ workspaceId, compact: true })).removed;
    return events + artifactBodies + facts;
  };
  const reset = useTwoClicks(() => run(() => evu.contextEngine.reset().then(() => null)));

  return (
    <section className="grid gap-2">
      <h2 className="label">{t('contextEngine.dangerZone')}</h2>
      <div className="row wrap">
        <Button variant="outline" disabled={isBusy} onClick={() => run(compact)}>
          {t('contextEngine.compact')}
        </Button>
        <Button
          variant={reset.armed ? 'danger' : 'outline'}
          disabled={isBusy}
          onClick={reset.press}
          onBlur={reset.disarm}
        >
          <Trash2 className="icon icon-12" />
          {t(reset.armed ? 'contextEngine.resetConfirm' : 'contextEngine.reset')}
        </Button>
        <span className="dim" role="status">
          {removed !== null && t('contextEngine.compactedResult', { count: removed })}
        </span>
      </div>
      <Problem>{failure}</Problem>
    </section>
  );
}
