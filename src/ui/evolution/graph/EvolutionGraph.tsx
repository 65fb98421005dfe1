import type { EvolutionAgentView } from '@halvek/shared/domain/evolution/views';
import { Crosshair, List, Network } from 'lucide-react';
import { type KeyboardEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { Button } from '../../kit/index.ts';
import { type Lookup, useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { formatScore, signed } from '../vocabulary/format.ts';
import {
  candidateOfVersion,
  labelOf,
  parentOf,
  standingOf,
  statusWord,
  totalOf,
  versionOf,
} from '../vocabulary/versions.ts';
import { VersionStatusBadge } from '../widgets/Badges.tsx';
import { ButtonIcon } from '../widgets/Messages.tsx';
import { Ground, NodeMarks } from './Drawing.tsx';
import { type Arc, type GraphLayout, graphNeighbours, type GraphNode, layoutEvolutionGraph } from './layout.ts';

/** How near to a node the pointer must come. */
const TARGET_R = 14;

interface VersionsProps {
  view: EvolutionAgentView;
  selectedId: string;
  onSelect: (versionId: string) => void;
  onOpen: (versionId: string) => void;
}

interface EvolutionGraphProps extends VersionsProps {
  rollbacks: readonly Arc[];
  height: number;
  narrow: boolean;
}

export function EvolutionGraph({ rollbacks, height, narrow, ...props }: EvolutionGraphProps) {
  const t = useText();
  const { view } = props;
  const activeId = view.lineage.activeVersionId;
  const layout = useMemo(
    () =>
      layoutEvolutionGraph({
        versions: view.versions,
        activeId,
        fitnessOf: (id) => totalOf(view, id),
        rollbacks,
        height,
      }),
    [view, activeId, rollbacks, height],
  );

  const [form, setForm] = useState({ narrow, isList: narrow });
  if (form.narrow !== narrow) setForm({ narrow, isList: narrow });
  const [shown, setShown] = useState({ activeId, isFresh: false });
  if (shown.activeId !== activeId) setShown({ activeId, isFresh: true });

  const scroller = useRef<HTMLDivElement>(null);
  const [scrolled, setScrolled] = useState(0);
  const centre = () => {
    const [area, node] = [scroller.current, layout.byId.get(activeId)];
    if (area && node) area.scrollLeft = Math.max(0, node.x - area.clientWidth / 2);
  };
  const centreNow = useEffectEvent(centre);
  useEffect(() => centreNow(), [activeId, layout.width]);

  const name = t('evolution.graph.aria', { name: view.summary.name, count: view.versions.length });
  return (
    <section className="evo-card pb-2">
      <header className="row h-10 pr-2 pl-3">
        <h3 className="grow">{t('evolution.graph.title')}</h3>
        <Button size="xs" title={t('evolution.graph.fit')} disabled={form.isList} onClick={centre}>
          <ButtonIcon Icon={Crosshair} />
          {t('evolution.graph.fit')}
        </Button>
        <Button size="xs" aria-pressed={form.isList} onClick={() => setForm({ narrow, isList: !form.isList })}>
          <ButtonIcon Icon={form.isList ? Network : List} />
          {t(form.isList ? 'evolution.graph.graph' : 'evolution.graph.list')}
        </Button>
      </header>
      {form.isList ? (
        <VersionList name={name} {...props} />
      ) : (
        <div className="relative mr-3">
          <div
            ref={scroller}
            className="overflow-x-auto"
            onScroll={({ currentTarget }) => setScrolled(currentTarget.scrollLeft)}
          >
            <Tree
              name={name}
              layout={layout}
              height={height}
              scrolled={scrolled}
              freshId={shown.isFresh ? activeId : null}
              {...props}
            />
          </div>
        </div>
      )}
    </section>
  );
}

const domId = (versionId: string) => `evo-node-${versionId.replace(/[^\w-]/g, '_')}`;

const describe = (t: Lookup, view: EvolutionAgentView, { id, parentId, fitness, lineage, ...node }: GraphNode) => {
  const before = totalOf(view, parentId);
  return [
    labelOf(view, id),
    statusWord(t, { ...node, onLineage: lineage }),
    fitness === null ? t('evolution.graph.noFitness') : t('evolution.graph.fitness', { value: formatScore(fitness) }),
    fitness !== null &&
      before !== null &&
      t('evolution.graph.vsParent', { delta: signed(fitness - before), parent: labelOf(view, parentId) }),
  ]
    .filter(Boolean)
    .join(', ');
};

interface TreeProps extends VersionsProps {
  name: string;
  layout: GraphLayout;
  height: number;
  scrolled: number;
  freshId: string | null;
}

/** One stop for Tab; the arrow keys walk the tree. */
function Tree({ view, name, layout, height, scrolled, freshId, selectedId, onSelect, onOpen }: TreeProps) {
  const t = useText();
  const { day } = useDates();
  const [focusedId, setFocusedId] = useState<string | null>(null);
  const [hoveredId, setHoveredId] = useState<string | null>(null);
  const explained = layout.byId.get(hoveredId ?? focusedId ?? '');

  const onKeyDown = (event: KeyboardEvent) => {
    const current = focusedId ?? selectedId;
    const { parent, child, previous, next } = graphNeighbours(layout, current);
    const target = { ArrowLeft: parent, ArrowRight: child, ArrowUp: previous, ArrowDown: next }[event.key];
    if (target) {
      setFocusedId(target);
      document.getElementById(domId(target))?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    } else if (event.key === 'Enter' || event.key === ' ') (event.shiftKey ? onOpen : onSelect)(current);
    else return;
    event.preventDefault();
  };
  const pointerOn = (id: string) => ({
    className: 'cursor-pointer',
    onClick: () => {
      setFocusedId(id);
      onSelect(id);
    },
    onDoubleClick: () => onOpen(id),
    onPointerEnter: () => setHoveredId(id),
    onPointerLeave: () => setHoveredId(null),
  });

  return (
    <>
      <svg
        role="group"
        aria-label={name}
        aria-activedescendant={focusedId ? domId(focusedId) : undefined}
        tabIndex={0}
        width={layout.width}
        height={height}
        fontSize={10}
        className="min-w-full rounded-6 -outline-offset-2 select-none not-focus-visible:outline-none"
        onFocus={() => setFocusedId(focusedId ?? selectedId)}
        onBlur={() => setFocusedId(null)}
        onKeyDown={onKeyDown}
      >
        <Ground layout={layout} freshId={freshId} />
        {/* Behind all nodes, or a newer one's would cover its older siblings. */}
        {layout.nodes.map(({ id, x, y }) => (
          <circle key={id} cx={x} cy={y} r={TARGET_R} fill="transparent" {...pointerOn(id)} />
        ))}
        {layout.nodes.map((node) => (
          <g
            key={node.id}
            id={domId(node.id)}
            role="button"
            aria-label={describe(t, view, node)}
            {...pointerOn(node.id)}
          >
            {candidateOfVersion(view, node.id) && <desc>{t('evolution.graph.openHint')}</desc>}
            <NodeMarks
              node={node}
              version={versionOf(view, node.id)!}
              isSelected={node.id === selectedId}
              isFocused={node.id === focusedId}
              isFresh={node.id === freshId}
            />
          </g>
        ))}
      </svg>
      {explained && (
        <div
          role="tooltip"
          className="tooltip pointer-events-none absolute z-10 grid gap-0"
          style={{ left: Math.max(4, explained.x - scrolled + 16), top: Math.max(4, explained.y - 12) }}
        >
          {describe(t, view, explained)} · {day(versionOf(view, explained.id)!.createdAt)}
          {!candidateOfVersion(view, explained.id) && (
            <span className="text-10 text-muted">{t('evolution.graph.noCandidate')}</span>
          )}
        </div>
      )}
    </>
  );
}

function VersionList({ view, name, selectedId, onSelect, onOpen }: VersionsProps & { name: string }) {
  const t = useText();
  return (
    <ol aria-label={name} className="px-1">
      {view.versions.map((version) => {
        const { id, label } = version;
        const parent = parentOf(view, id);
        return (
          <li key={id}>
            <button
              type="button"
              className="row h-7.5 w-full rounded-6 px-2 hover:bg-hover aria-[current]:bg-hover"
              aria-current={id === selectedId || undefined}
              onClick={() => onSelect(id)}
              onDoubleClick={() => onOpen(id)}
            >
              <span className="num ink min-w-9">{label}</span>
              <VersionStatusBadge {...standingOf(view, version)} />
              <span className="dim grow text-11">
                {parent ? t('evolution.version.from', { label: parent.label }) : t('evolution.origin.baseline')}
              </span>
              <span className="num ink">{formatScore(totalOf(view, id))}</span>
            </button>
          </li>
        );
      })}
    </ol>
  );
}
