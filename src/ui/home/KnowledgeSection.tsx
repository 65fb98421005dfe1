import { Brain, ChevronRight } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { Button, LoadingLines, useQuery, useTicker } from '../kit/index.ts';
import { factCount, loadHistory } from '../memory/tree.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { fmtRelative, growthPoints } from './figures.ts';
import { HomeSection, Nothing } from './parts.tsx';

const loadOne = async (workspaceId: string) => {
  const [tree, history] = await Promise.all([
    evu.projectMemory.read(workspaceId).catch(() => null), // it shows as a project that knows nothing
    loadHistory(workspaceId),
  ]);
  return { workspaceId, tree, history };
};

/** How much the maestro has learned of each open project. It is read when the screen opens. */
export function KnowledgeSection() {
  const t = useText();
  const ids = useApp(useShallow((state) => state.workspaces.filter(({ closed }) => !closed).map(({ id }) => id)));
  const hasEngine = useApp((state) => state.settings?.contextEngine.enabled === true);
  const { data } = useQuery(ids.join(), () => Promise.all(ids.map(loadOne)));
  const link = hasEngine && (
    <Button size="xs" className="text-accent" onClick={() => useApp.getState().setScreen('context')}>
      {t('home.knowledge.contextEngineLink')}
    </Button>
  );
  return (
    <HomeSection icon={Brain} title={t('home.knowledge.title')} hint={t('home.knowledge.hint')} aside={link}>
      {ids.length === 0 ? (
        <Nothing>{t('home.knowledge.empty')}</Nothing>
      ) : data ? (
        <div className="grid grid-cols-1 gap-2 sm:grid-cols-2 lg:grid-cols-3">
          {data.map((item) => (
            <ProjectCard key={item.workspaceId} {...item} />
          ))}
        </div>
      ) : (
        <LoadingLines />
      )}
    </HomeSection>
  );
}

function ProjectCard({ workspaceId, tree, history }: Awaited<ReturnType<typeof loadOne>>) {
  const t = useText();
  const now = useTicker(60_000);
  const name = useApp((state) => state.workspaces.find(({ id }) => id === workspaceId)?.name);
  const count = tree ? factCount(tree) : 0;
  const updatedAt = tree?.updatedAt ?? history.at(-1)?.date;
  const open = () =>
    evu.workspace.activate(workspaceId).then(
      () => useApp.getState().setScreen('memory'),
      () => {}, // it was closed meanwhile, and its card goes
    );
  return (
    <button type="button" className="card grid-cols-1 content-start" title={t('home.knowledge.open')} onClick={open}>
      <span className="row">
        <strong className="cut grow">{name}</strong>
        <ChevronRight className="icon dim" />
      </span>
      <span className="row dim items-baseline gap-1.5">
        <span className="num ink text-18">{count}</span>
        {t('home.knowledge.facts', { count })}
        {updatedAt && (
          <span className="cut faint ml-auto text-11" title={updatedAt}>
            {t('home.knowledge.updated', { when: fmtRelative(updatedAt, t.locale, t('home.knowledge.justNow'), now) })}
          </span>
        )}
      </span>
      {history.length === 0 ? (
        <span className="card card-dashed faint place-items-center py-4 text-11">{t('home.knowledge.noHistory')}</span>
      ) : (
        <>
          <Sparkline values={history.map(({ itemsCount }) => itemsCount)} />
          <span className="faint text-11">{t('home.knowledge.snapshots', { count: history.length })}</span>
        </>
      )}
    </button>
  );
}

function Sparkline({ values }: { values: number[] }) {
  const points = growthPoints(values);
  const line = {
    fill: 'none',
    stroke: 'var(--accent)',
    strokeLinecap: 'round',
    strokeLinejoin: 'round',
    vectorEffect: 'non-scaling-stroke',
  } as const;
  return (
    <svg className="h-8 w-full" viewBox="0 0 120 32" preserveAspectRatio="none" aria-hidden>
      <polyline {...line} points={points.join(' ')} strokeWidth={1.5} />
      {/* A line without length: a circle would be stretched with the drawing. */}
      <path {...line} d={`M${points.at(-1)}h0`} strokeWidth={4} />
    </svg>
  );
}
