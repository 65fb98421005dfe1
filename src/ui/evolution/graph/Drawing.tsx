/** The marks of the graph. They know nothing of the pointer and the keys. */
import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import { Check, GitBranch } from 'lucide-react';
import { useText } from '../texts.ts';
import { useDates } from '../vocabulary/dates.ts';
import { formatScore } from '../vocabulary/format.ts';
import { STATUS_STYLE, type Tone, toneColor } from '../vocabulary/styles.ts';
import { type EdgeKind, edgePath, type GraphLayout, type GraphNode, PAD, rollbackPath } from './layout.ts';

const EDGE_STYLE: Record<EdgeKind, { tone: Tone; width: number; opacity: number; flows?: boolean }> = {
  lineage: { tone: 'accent', width: 2, opacity: 1 },
  rejected: { tone: 'error', width: 1, opacity: 0.45 },
  review: { tone: 'warn', width: 1.25, opacity: 0.6, flows: true },
  inflight: { tone: 'busy', width: 1.25, opacity: 0.6, flows: true },
  archived: { tone: 'faint', width: 1, opacity: 0.6 },
};

/** All that lies behind the nodes. `freshId` has just become active. */
export function Ground({ layout, freshId }: { layout: GraphLayout; freshId: string | null }) {
  const t = useText();
  const { day } = useDates();
  const { yTicks, columns, edges, rollbacks, bottom, foot } = layout;
  return (
    <g aria-hidden>
      <defs>
        <radialGradient id="evo-glow">
          <stop stopColor={toneColor('accent')} stopOpacity={0.45} />
          <stop offset={1} stopColor={toneColor('accent')} stopOpacity={0} />
        </radialGradient>
        <marker id="evo-arrow" viewBox="0 0 8 8" refX={6} refY={4} markerWidth={6} markerHeight={6} orient="auto">
          <path d="M0 0L8 4L0 8z" className="fill-error" />
        </marker>
      </defs>
      {yTicks.map(({ value, y }) => (
        <g key={value}>
          <line x1={PAD.left} x2="100%" y1={y} y2={y} className="stroke-line-strong" strokeDasharray="2 4" />
          <text x={PAD.left - 8} y={y + 3} textAnchor="end" className="fill-dim font-mono">
            {value}
          </text>
        </g>
      ))}
      {yTicks.length === 0 && (
        <text x={PAD.left} y={PAD.top - 10} className="fill-faint">
          {t('evolution.graph.noAxis')}
        </text>
      )}
      <line x1={PAD.left} x2="100%" y1={bottom + 10} y2={bottom + 10} className="stroke-line-strong" />
      {columns.map(({ gen, x, firstAt }) => (
        <g key={gen} textAnchor="middle" fontSize={9}>
          <text x={x} y={foot + 23} className="fill-dim">
            {gen === 0 ? t('evolution.graph.baseline') : t('evolution.graph.gen', { n: gen })}
          </text>
          <text x={x} y={foot + 34} className="fill-faint">
            {day(firstAt)}
          </text>
        </g>
      ))}
      {edges.map(({ from, to, kind }) => {
        const { tone, width, opacity, flows } = EDGE_STYLE[kind];
        const isFresh = to.id === freshId;
        return (
          <path
            key={to.id}
            d={edgePath(from, to)}
            fill="none"
            stroke={toneColor(tone)}
            strokeWidth={width}
            opacity={opacity}
            strokeDasharray={kind === 'lineage' ? undefined : '4 3'}
            pathLength={isFresh ? 1 : undefined}
            className={isFresh ? 'evo-draw' : flows ? 'evo-flow' : undefined}
          />
        );
      })}
      {rollbacks.map(({ from, to }, index) => (
        <g key={index}>
          <path
            d={rollbackPath(from, to)}
            className="fill-none stroke-error"
            opacity={0.7}
            strokeDasharray="2 3"
            markerEnd="url(#evo-arrow)"
          />
          <text
            x={(from.x + to.x) / 2}
            y={Math.max(10, Math.min(from.y, to.y) - 40)}
            textAnchor="middle"
            fontSize={9}
            className="fill-error"
          >
            {t('evolution.graph.rolledBack')}
          </text>
        </g>
      ))}
    </g>
  );
}

const nodeStyle = ({ status, lineage, active, fitness }: GraphNode) => {
  const { Icon, tone } = STATUS_STYLE[status];
  if (lineage || status === 'PROMOTED') {
    const disc = { fill: toneColor('accent'), stroke: toneColor('accent-strong'), strokeWidth: active ? 2 : 0 };
    return {
      Icon: lineage ? Check : Icon,
      color: toneColor('on-accent'),
      disc,
      opacity: lineage && !active ? 0.75 : 1,
    };
  }
  const isGrey = status === 'DRAFT' || status === 'CANDIDATE' || status === 'ARCHIVED';
  const isSolid = ['REVIEW', 'APPROVED', 'REJECTED', 'ARCHIVED'].includes(status) && fitness !== null;
  const disc = {
    fill: toneColor(tone === 'error' ? 'base' : 'raised'),
    stroke: toneColor(isGrey ? 'faint' : tone),
    strokeWidth: isGrey ? 1 : 1.5,
    strokeDasharray: isSolid ? undefined : '3 2',
  };
  return { Icon, color: toneColor(tone), disc, opacity: status === 'ARCHIVED' ? 0.6 : 1 };
};

interface NodeMarksProps {
  node: GraphNode;
  version: AgentVersion;
  isSelected: boolean;
  isFocused: boolean;
  isFresh: boolean;
}

/** Of its marks only the disc takes the pointer: a glow or a label would cover a sibling. */
export function NodeMarks({ node, version, isSelected, isFocused, isFresh }: NodeMarksProps) {
  const t = useText();
  const { x, y, r, status, lineage, active, fitness } = node;
  const { Icon, color, disc, opacity } = nodeStyle(node);
  const score = fitness === null ? null : formatScore(fitness);
  return (
    <g transform={`translate(${x} ${y})`} opacity={opacity} pointerEvents="none">
      {active && <circle r={18} fill="url(#evo-glow)" className={isFresh ? 'evo-glow' : undefined} />}
      {STATUS_STYLE[status].tone === 'busy' && <circle r={r} className="evo-ping fill-busy" opacity={0.4} />}
      {(isSelected || isFocused) && (
        <circle r={r + 4} className="fill-none stroke-ink" strokeDasharray={isSelected ? undefined : '2 2'} />
      )}
      <circle r={r} {...disc} pointerEvents="all" />
      <Icon x={-5} y={-5} size={10} strokeWidth={2.5} color={color} />
      {status === 'REVIEW' && <circle cx={r - 1} cy={1 - r} r={2.5} className="fill-warn" />}
      {version.origin === 'catalog_update' && (
        <g pointerEvents="all">
          <title>{t('evolution.origin.catalog_update')}</title>
          <GitBranch x={r - 2} y={r - 6} size={9} color={toneColor('muted')} />
        </g>
      )}
      <g className="stroke-raised font-mono" strokeWidth={3} paintOrder="stroke">
        {lineage && score && (
          <text y={-r - 6} textAnchor="middle" fontWeight={600} className="fill-accent">
            {score}
          </text>
        )}
        <text y={r + 13} textAnchor="middle" className={lineage ? 'fill-ink' : 'fill-dim'}>
          {version.label}
          {!lineage && score && ` · ${score}`}
        </text>
      </g>
    </g>
  );
}
