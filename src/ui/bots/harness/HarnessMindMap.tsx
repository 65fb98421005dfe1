import type { BotHarnessFact } from '@halvek/shared/domain/bot/harness';
import { Brain, Pin } from 'lucide-react';
import { useEffect, useMemo, useRef } from 'react';
import { useContainerWidth } from '../../kit/index.ts';
import { shorten } from '../../kit/shorten.ts';
import { useText } from '../texts.ts';
import { type Branch, KIND_COLOR, layoutHarnessMap, LEAF_H, ROOT_R } from './layout.ts';

interface Selection {
  selectedId: string | null;
  onSelect: (factId: string) => void;
}

export function HarnessMindMap({
  rootLabel,
  facts,
  ...selection
}: Selection & { rootLabel: string; facts: readonly BotHarnessFact[] }) {
  const t = useText();
  const frame = useRef<HTMLDivElement>(null);
  const frameWidth = useContainerWidth(frame, 720);
  const root = useRef<SVGGElement>(null);
  useEffect(() => {
    const page = frame.current!.closest('.page');
    if (!page || frame.current!.offsetHeight <= page.clientHeight) return;
    // A large map would open on its empty corner.
    page.scrollTop +=
      root.current!.getBoundingClientRect().top - page.getBoundingClientRect().top - page.clientHeight / 2;
  }, []);
  const { width, height, kinds } = useMemo(() => layoutHarnessMap(facts, frameWidth), [facts, frameWidth]);
  return (
    <div ref={frame} className="mind-map">
      <svg width={width} height={height} role="tree" aria-label={t('bots.harness.map.aria')}>
        <g transform={`translate(${width / 2} ${height / 2})`}>
          {kinds.map((branch) => (
            <KindBranch key={branch.kind} branch={branch} {...selection} />
          ))}
          <g ref={root} className="accent" aria-hidden>
            <circle r={ROOT_R + 12} fill="currentColor" opacity={0.08} />
            <circle r={ROOT_R} className="mind-node" />
            <Brain x={-11} y={-11} size={22} strokeWidth={1.5} />
            <text y={ROOT_R + 26} className="mind-root">
              {shorten(rootLabel, 30)}
            </text>
          </g>
        </g>
      </svg>
      <ul className="mind-legend" aria-label={t('bots.harness.map.legend')}>
        <li>
          <Pin className="icon icon-12 warn" />
          {t('bots.harness.map.pinned')}
        </li>
        <li>
          <i className="border-dashed" />
          {t('bots.harness.map.user')}
        </li>
        <li>
          <i />
          {t('bots.harness.map.bot')}
        </li>
        <li>✓N {t('bots.harness.map.confirmations')}</li>
      </ul>
    </div>
  );
}

function KindBranch({ branch, selectedId, onSelect }: Selection & { branch: Branch }) {
  const t = useText();
  const { kind, side, x, y, r, leaves } = branch;
  const from = x + side * r;
  return (
    <g style={{ color: KIND_COLOR[kind] }}>
      <path d={`M0 0Q${0.4 * x} ${0.9 * y} ${x} ${y}`} className="mind-link" opacity={0.45} />
      {leaves.map(({ fact, w, ...leaf }) => {
        const isSelected = fact.id === selectedId;
        const to = side === 1 ? leaf.x : leaf.x + w;
        return (
          <g key={fact.id}>
            <path
              d={`M${from} ${y}C${from + side * 22} ${y} ${to - side * 22} ${leaf.y} ${to} ${leaf.y}`}
              className="mind-link"
              opacity={isSelected ? 0.9 : 0.3}
              strokeWidth={isSelected ? 1.5 : 1}
            />
            <g
              className="mind-leaf"
              transform={`translate(${leaf.x} ${leaf.y})`}
              role="treeitem"
              tabIndex={0}
              aria-label={fact.text}
              aria-selected={isSelected}
              onClick={() => onSelect(fact.id)}
              onKeyDown={(event) => {
                if (event.key !== 'Enter' && event.key !== ' ') return;
                event.preventDefault();
                onSelect(fact.id);
              }}
            >
              <title>{fact.text}</title>
              <rect
                y={-LEAF_H / 2}
                width={w}
                height={LEAF_H}
                rx={6}
                style={{ '--strength': 0.4 + 0.6 * leaf.intensity }}
                strokeDasharray={fact.origin === 'user' ? '4 3' : undefined}
              />
              <text x={10}>{leaf.label}</text>
              {fact.pinned && <Pin x={w - 19} y={-6} size={12} className="warn" />}
              {!fact.pinned && fact.confirmations > 0 && (
                <text x={w - 8} textAnchor="end">
                  ✓{fact.confirmations}
                </text>
              )}
            </g>
          </g>
        );
      })}
      <g transform={`translate(${x} ${y})`} aria-hidden>
        <circle r={r} className="mind-node" />
        <text className="mind-count">{leaves.length}</text>
        <text y={-r - 6} className="mind-kind">
          {t(`bots.harness.kind.${kind}`)}
        </text>
      </g>
    </g>
  );
}
