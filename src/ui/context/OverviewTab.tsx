import type { ContextEngineStatus } from '@halvek/shared/domain/contextEngine/status';
import { Trash2 } from 'lucide-react';
import { useState } from 'react';
import { Button, errorText, Problem, useTwoClicks } from '../kit/index.ts';
import { fmtBytes } from './format.ts';
import { Tile, TILES, WarningBox } from './parts.tsx';
import { RetrievalQualitySection } from './RetrievalQualitySection.tsx';
import { useText } from './texts.ts';

const COUNTS = ['blocks', 'facts', 'episodes', 'artifacts', 'briefings', 'recycles'] as const;

export function OverviewTab({ workspaceId, status }: { workspaceId: string; status: ContextEngineStatus }) {
  const t = useText();
  const { degraded, error, dbPath, lastIngestAt } = status;
  return (
    <div className="page-column grid grid-cols-1 gap-6 pt-6 [--page-width:880px]">
      {degraded && (
        <WarningBox title={t('contextEngine.degradedTitle')} text={error || t('contextEngine.degradedHint')} />
      )}
      <section className="grid grid-cols-1 gap-2">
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
      <RetrievalQualitySection key={workspaceId} workspaceId={workspaceId} />
      <DangerZone workspaceId={workspaceId} />
    </div>
  );
}

function DangerZone({ workspaceId }: { workspaceId: string }) {
  const t = useText();
  const [isBusy, setBusy] = useState(false);
  const [removed, setRemoved] = useState<number | null>(null);
  const [failure, setFailure] = useState<{ workspaceId: string; text: string } | null>(null);
  const run = (action: () => Promise<number | null>) => {
    setBusy(true);
    setFailure(null);
    void action()
      .then(setRemoved, (error: unknown) => setFailure({ workspaceId, text: errorText(error) }))
      .finally(() => setBusy(false));
  };
  const compact = async () => {
    const { events, artifactBodies, facts } = (await evu.contextEngine.prune({ workspaceId, compact: true })).removed;
    return events + artifactBodies + facts;
  };
  const reset = useTwoClicks(() => run(() => evu.contextEngine.reset().then(() => null)));

  return (
    // This section waits for the figures above: they would push its buttons away from under the pointer.
    <section className="grid gap-2 [.quality-loading+&]:hidden">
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
      <Problem>{failure?.workspaceId === workspaceId && failure.text}</Problem>
    </section>
  );
}
