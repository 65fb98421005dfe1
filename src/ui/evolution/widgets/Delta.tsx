import type { MetricDelta } from '@halvek/shared/domain/evolution/execution';
import { ArrowDown, ArrowUp, Equal } from 'lucide-react';
import { useText } from '../texts.ts';
import {
  type Direction,
  directionOf,
  formatDelta,
  NONE,
  type Score,
  scoreDelta,
  signed,
} from '../vocabulary/format.ts';
import { DIRECTION_TONE, toned } from '../vocabulary/styles.ts';

const WORD = { gain: 'better', regression: 'worse', neutral: 'same', unknown: 'unknown' } as const;

interface DeltaChipProps {
  direction: Direction;
  delta: number | null;
  text: string;
  /** Shows "better" or "worse"; a screen reader always says it. */
  word?: boolean;
}

/** The arrow follows the number, the colour whether that is good: a cost that fell is a green arrow down. */
function DeltaChip({ direction, delta, text, word }: DeltaChipProps) {
  const t = useText();
  const Icon =
    direction === 'neutral' ? Equal : direction === 'unknown' || !delta ? null : delta > 0 ? ArrowUp : ArrowDown;
  return (
    <span
      className="relative inline-flex flex-none items-center gap-0.5 whitespace-nowrap"
      style={toned(DIRECTION_TONE[direction])}
    >
      {Icon && <Icon className="icon icon-12" aria-hidden />}
      <span className="num">{direction === 'unknown' ? NONE : text}</span>
      <span className={word ? 'ml-1 text-10' : 'hidden-text'}>{t(`evolution.delta.${WORD[direction]}`)}</span>
    </span>
  );
}

export function MetricDeltaView({ change }: { change: MetricDelta }) {
  return <DeltaChip direction={change.direction} delta={change.delta} text={formatDelta(change)} word />;
}

export function ScoreDeltaView({ before, after }: { before: Score; after: Score }) {
  const change = scoreDelta(before, after);
  return <DeltaChip {...change} text={signed(change.delta ?? 0)} />;
}

/** `invertArrow` for a reduction, which is good and points down. */
export function PctDelta({ pct, invertArrow }: { pct: number | null; invertArrow?: boolean }) {
  if (pct === null) return <span className="faint">{NONE}</span>;
  const shown = invertArrow ? -pct : pct;
  return (
    <DeltaChip direction={directionOf(pct)} delta={shown} text={`${signed(shown, Math.abs(shown) < 10 ? 1 : 0)}%`} />
  );
}
