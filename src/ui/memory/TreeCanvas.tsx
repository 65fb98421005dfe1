import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { Brain, Pin } from 'lucide-react';
import { type KeyboardEvent, useEffectEvent, useId, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { shorten } from '../kit/shorten.ts';
import { useText } from '../texts.ts';
import { type Divider, layoutTree, type Leaf, LEAF_H, type PlacedSection, ROOT_R } from './layoutTree.ts';
import { type FactSelection, isSelected, sectionLabel, TIER_TEXT } from './tree.ts';

interface TreeCanvasProps {
  tree: ProjectMemoryTree;
  expanded: string | null;
  selected: FactSelection | null;
  rootLabel: string;
  onToggle: (section: string) => void;
  onSelect: (selection: FactSelection) => void;
}

const at = (x: number, y: number) => ({ transform: `translate(${x}px, ${y}px)` });
const staggered = (row: number) => ({ animationDelay: `${Math.min(row, 12) * 22}ms` });

/** What makes a drawing act like a button. */
const treeItem = (act: () => void) => ({
  role: 'treeitem',
  tabIndex: 0,
  onClick: act,
  onKeyDown: (event: KeyboardEvent) => {
    if (event.key !== 'Enter' && event.key !== ' ') return;
    event.preventDefault();
    act();
  },
});

/** The sections around the project, and the facts of the one that is open. */
export function TreeCanvas({ tree, expanded, selected, rootLabel, onToggle, onSelect }: TreeCanvasProps) {
  const t = useText();
  const box = useRef<HTMLDivElement>(null);
  const [{ width, height }, setSize] = useState({ width: 0, height: 0 });
  useLayoutEffect(() => {
    const element = box.current!;
    const measure = () => setSize({ width: element.clientWidth, height: element.clientHeight });
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  const isMeasured = width > 0;
  const { cx, cy, svgH, treeTop, sections, leaves, dividers, leafSide, open, rootChars } = useMemo(
    () => layoutTree(tree, Math.max(320, width), Math.max(240, height), expanded, (name) => sectionLabel(t, name)),
    [tree, width, height, expanded, t],
  );
  // Where the person has the tree, counted from its top: a long section's facts reach above it.
  const scrolled = useRef(0);
  const placed = useRef(0);
  const scrollTo = (top: number) => {
    box.current!.scrollTop = top;
    placed.current = box.current!.scrollTop;
  };
  useLayoutEffect(() => scrollTo(treeTop + scrolled.current), [treeTop]);
  const showFirstFact = useEffectEvent(() => {
    const first = dividers[0] ?? leaves[0];
    if (first) scrollTo(Math.min(box.current!.scrollTop, cy + first.y - LEAF_H));
  });
  useLayoutEffect(() => showFirstFact(), [expanded, isMeasured]);

  return (
    <div
      ref={box}
      className="h-full overflow-x-hidden overflow-y-auto"
      onScroll={({ currentTarget: { scrollTop } }) => {
        if (scrollTop !== placed.current) scrolled.current = scrollTop - treeTop;
      }}
    >
      {isMeasured && (
        <svg className="memory-tree" width={width} height={svgH} role="tree" aria-label={t('memory.title')}>
          <g transform={`translate(0 ${cy})`}>
            <g className="memory-glides" style={{ ...at(cx, 0), '--side': leafSide }}>
              {sections.map(({ name, x, y, color }) => (
                <path
                  key={name}
                  className="memory-branch"
                  d={`M0 0Q${0.35 * x} ${0.9 * y} ${x} ${y}`}
                  stroke={color}
                  opacity={open && open.name !== name ? 0.18 : 0.45}
                  strokeWidth={open?.name === name ? 1.5 : 1}
                />
              ))}
              {open && (
                <g key={`twigs ${open.name}`} stroke={open.color}>
                  {leaves.map((leaf) => (
                    <Twig key={leaf.row} from={open} leaf={leaf} isChosen={isSelected(selected, open.name, leaf)} />
                  ))}
                </g>
              )}
              <Root label={shorten(rootLabel, rootChars)} />
              {sections.map((section) => (
                <SectionNode key={section.name} section={section} open={open} onToggle={onToggle} />
              ))}
              {open && (
                <g key={`leaves ${open.name}`} style={{ '--tone': open.color }}>
                  {dividers.map((divider) => (
                    <TierDivider key={divider.tier} {...divider} side={leafSide} />
                  ))}
                  {leaves.map((leaf) => (
                    <LeafBox
                      key={leaf.row}
                      leaf={leaf}
                      side={leafSide}
                      isChosen={isSelected(selected, open.name, leaf)}
                      onChoose={() => onSelect({ section: open.name, tier: leaf.tier, index: leaf.index })}
                    />
                  ))}
                </g>
              )}
            </g>
          </g>
        </svg>
      )}
    </div>
  );
}

function Root({ label }: { label: string }) {
  const halo = useId();
  return (
    <g className="memory-root" aria-hidden>
      <radialGradient id={halo}>
        <stop offset="0.6" stopColor="currentColor" stopOpacity={0.25} />
        <stop offset="1" stopColor="currentColor" stopOpacity={0} />
      </radialGradient>
      <circle r={ROOT_R + 14} fill={`url(#${halo})`} />
      <circle className="memory-pulse" r={ROOT_R + 4} fill="none" stroke="currentColor" />
      <circle className="memory-disc" r={ROOT_R} stroke="currentColor" strokeWidth={1.5} />
      <Brain x={-11} y={-11} size={22} strokeWidth={1.5} />
      <text y={ROOT_R + 16}>{label}</text>
    </g>
  );
}

function SectionNode({
  section,
  open,
  onToggle,
}: { section: PlacedSection; open: PlacedSection | null } & Pick<TreeCanvasProps, 'onToggle'>) {
  const t = useText();
  const { name, x, y, r, count, color } = section;
  const label = sectionLabel(t, name);
  return (
    <g
      {...treeItem(() => onToggle(name))}
      className="memory-section memory-glides"
      style={{ ...at(x, y), '--tone': color }}
      data-aside={open && open !== section ? '' : undefined}
      aria-label={`${label} (${count})`}
      aria-expanded={open === section}
    >
      <circle className="memory-glow" r={r + 8} />
      <circle className="memory-disc" r={r} />
      <text className="memory-count">{count}</text>
      {section.archivedCount > 0 && (
        <g transform={`translate(${0.72 * r} ${-0.72 * r})`}>
          <title>{t('memory.tierArchivedHint')}</title>
          <circle className="memory-disc" r={5.5} />
          <Pin x={-3.5} y={-3.5} size={7} />
        </g>
      )}
      <text className="memory-caption" y={y < -1 ? -r - 10 : r + 16} textAnchor="middle">
        {section.label !== label && <title>{label}</title>}
        {section.label}
      </text>
    </g>
  );
}

function Twig({ from, leaf, isChosen }: { from: PlacedSection; leaf: Leaf; isChosen: boolean }) {
  const start = from.x + from.side * from.r;
  const end = from.side > 0 ? leaf.x : leaf.x + leaf.w;
  const bend = 50 * from.side;
  return (
    <path
      className="memory-twig"
      d={`M${start} ${from.y}C${start + bend} ${from.y} ${end - bend} ${leaf.y} ${end} ${leaf.y}`}
      pathLength={1}
      opacity={isChosen ? 0.9 : 0.3}
      strokeWidth={isChosen ? 1.5 : 1}
      style={staggered(leaf.row)}
    />
  );
}

/** A column reads away from its section: `inward` is a distance from the end that is near to it. */
const column = (w: number, side: number) => ({
  inward: (distance: number) => (side > 0 ? distance : w - distance),
  textAnchor: side > 0 ? ('start' as const) : ('end' as const),
});

function TierDivider({ tier, x, y, w, side }: Divider & { side: number }) {
  const t = useText();
  const { inward, textAnchor } = column(w, side);
  const word = t(TIER_TEXT[tier].name);
  const indent = tier === 'archived' ? 13 : 0;
  return (
    <g style={at(x, y)}>
      <g className="memory-divider memory-enters">
        <title>{t(TIER_TEXT[tier].hint)}</title>
        {tier === 'archived' && <Pin x={inward(4.5) - 4.5} y={-4.5} size={9} />}
        <text className="memory-caption" x={inward(indent)} textAnchor={textAnchor} dominantBaseline="central">
          {word}
        </text>
        <line x1={inward(indent + 7 * word.length + 8)} x2={inward(w)} />
      </g>
    </g>
  );
}

function LeafBox({
  leaf,
  side,
  isChosen,
  onChoose,
}: {
  leaf: Leaf;
  side: number;
  isChosen: boolean;
  onChoose: () => void;
}) {
  const { inward, textAnchor } = column(leaf.w, side);
  return (
    <g style={at(leaf.x, leaf.y)}>
      <g
        {...treeItem(onChoose)}
        className="memory-leaf memory-enters"
        style={staggered(leaf.row)}
        data-tier={leaf.tier}
        aria-selected={isChosen}
      >
        <title>{leaf.full}</title>
        <rect y={-LEAF_H / 2} width={leaf.w} height={LEAF_H} rx={5} />
        <g className="memory-marker">
          {leaf.tier === 'archived' ? (
            <Pin x={inward(10) - 4.5} y={-4.5} size={9} />
          ) : (
            <circle cx={inward(10)} r={2.5} fill="currentColor" />
          )}
        </g>
        <text x={inward(19)} textAnchor={textAnchor}>
          {leaf.label}
        </text>
      </g>
    </g>
  );
}
