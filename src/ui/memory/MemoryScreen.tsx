import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import type { Workspace } from '@halvek/shared/domain/workspace';
import { Brain, Clock, FileCode, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import {
  Button,
  Centered,
  IconButton,
  LoadFailure,
  LoadingLines,
  ScreenHead,
  useTicker,
  fmtDate,
} from '../kit/index.ts';
import { useActiveWorkspace } from '../store/selectors.ts';
import { useText } from '../texts.ts';
import { FactDetail } from './FactDetail.tsx';
import { GrowthTimeline } from './GrowthTimeline.tsx';
import { relativeTime } from './times.ts';
import { factCount, type FactSelection, resolveFact, sizeText } from './tree.ts';
import { TreeCanvas } from './TreeCanvas.tsx';
import { useProjectMemory } from './useProjectMemory.ts';

/** What agents know of the project. It only reads. */
export function MemoryScreen() {
  const workspace = useActiveWorkspace();
  const [showRaw, setShowRaw] = useState(false); // all else begins anew with another workspace
  return (
    <Memory key={workspace?.id} workspace={workspace} showRaw={showRaw} onToggleRaw={() => setShowRaw(!showRaw)} />
  );
}

interface MemoryProps {
  workspace: Workspace | null;
  showRaw: boolean;
  onToggleRaw: () => void;
}

function Memory({ workspace, showRaw, onToggleRaw }: MemoryProps) {
  const t = useText();
  const { tree, viewing, loading, error, history, loadPresent, loadSnapshot } = useProjectMemory(workspace?.id);
  const [expanded, setExpanded] = useState<string | null>(null);
  const [selected, setSelected] = useState<FactSelection | null>(null);
  const fact = resolveFact(tree, selected);
  if (selected && !fact) setSelected(null);
  if (expanded !== null && !tree?.sections.some(({ name }) => name === expanded)) setExpanded(null);
  useEffect(() => {
    const onKeyDown = ({ key }: KeyboardEvent) => key === 'Escape' && setSelected(null);
    addEventListener('keydown', onKeyDown);
    return () => removeEventListener('keydown', onKeyDown);
  }, []);
  const hasFacts = tree !== null && factCount(tree) > 0;

  const main = () => {
    if (!workspace) return <Centered icon={<Brain className="icon" />} title={t('memory.noWorkspace')} />;
    if (error) return <LoadFailure title={t('memory.loadError')} hint={error} onRetry={loadPresent} />;
    if (!tree) return <LoadingLines className="p-4" />;
    if (!hasFacts)
      return <Centered icon={<DormantBrain />} title={t('memory.emptyTitle')} hint={t('memory.emptyHint')} />;
    if (showRaw) {
      return (
        <div className="h-full overflow-y-auto p-4">
          <h2 className="mono dim mb-2 font-normal">{t('memory.rawTitle')}</h2>
          <pre className="mono wrap-anywhere whitespace-pre-wrap">{tree.raw}</pre>
        </div>
      );
    }
    const toggleSection = (name: string) => setExpanded(name === expanded ? null : name);
    return (
      <TreeCanvas
        tree={tree}
        expanded={expanded}
        selected={selected}
        rootLabel={workspace.name}
        onToggle={toggleSection}
        onSelect={setSelected}
      />
    );
  };

  return (
    <>
      <ScreenHead
        icon={Brain}
        title={t('memory.title')}
        subject={workspace?.name}
        note={hasFacts && <Stats tree={tree} />}
      >
        {tree && (
          <Button size="xs" variant={showRaw ? 'outline' : 'ghost'} aria-pressed={showRaw} onClick={onToggleRaw}>
            <FileCode className="icon icon-12" />
            {t(showRaw ? 'memory.hideRaw' : 'memory.showRaw')}
          </Button>
        )}
        <IconButton label={t('memory.refresh')} disabled={loading || !workspace} onClick={loadPresent}>
          <RefreshCw className={`icon ${loading ? 'animate-spin' : ''}`} />
        </IconButton>
      </ScreenHead>
      {viewing && (
        <div className="banner banner-warn flex-none" role="status">
          <Clock className="icon" />
          <span className="cut grow" title={viewing.message}>
            {t('memory.viewingHistory', { date: fmtDate(viewing.date, t.locale) })}
            <span className="dim"> — {viewing.message}</span>
          </span>
          <Button size="xs" variant="outline" onClick={loadPresent}>
            {t('memory.backToPresent')}
          </Button>
        </div>
      )}
      <div className="flex min-h-0 flex-1">
        <div className="grow">{main()}</div>
        {hasFacts && (
          <aside className="panel w-72 flex-none">
            {fact ? (
              <FactDetail
                key={`${fact.section} ${fact.tier} ${fact.index}`}
                {...fact}
                onClose={() => setSelected(null)}
              />
            ) : (
              <div className="empty h-full">
                <Brain className="icon" />
                <p>{t(expanded === null ? 'memory.expandHint' : 'memory.detailEmpty')}</p>
              </div>
            )}
          </aside>
        )}
      </div>
      {history.length > 0 && (
        <GrowthTimeline
          history={history}
          viewing={viewing}
          onPresent={loadPresent}
          onPick={(commit) => {
            setSelected(null);
            loadSnapshot(commit);
          }}
        />
      )}
    </>
  );
}

function Stats({ tree }: { tree: ProjectMemoryTree }) {
  const t = useText();
  const now = useTicker(60_000);
  const updated = tree.updatedAt
    ? t('memory.updated', { when: relativeTime(tree.updatedAt, t.locale, t('memory.justNow'), now) })
    : t('memory.updatedUnknown');
  return (
    <span className="cut faint ml-2 shrink-100 text-11 max-md:hidden" title={tree.updatedAt ?? undefined}>
      {updated} · {sizeText(t, tree.sections.length, factCount(tree))}
    </span>
  );
}

function DormantBrain() {
  return (
    <svg
      className="faint mb-3 size-16 overflow-visible"
      viewBox="-32 -32 64 64"
      fill="none"
      stroke="currentColor"
      aria-hidden
    >
      <circle className="memory-pulse" r={32} />
      <circle r={24} opacity={0.5} />
      <Brain x={-12} y={-12} size={24} strokeWidth={1.5} />
    </svg>
  );
}
