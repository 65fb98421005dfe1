import { clampPct, TONE_COLOR, type UsageTone } from './quota.ts';

interface BarProps {
  pct: number;
  tone: UsageTone;
}

const look = ({ pct, tone }: BarProps) => ({ '--value': `${clampPct(pct)}%`, '--tone': TONE_COLOR[tone] });

/** A hairline, for the chips. */
export function MiniBar(props: BarProps) {
  return <i style={look(props)} />;
}

export function ProgressBar(props: BarProps) {
  return (
    <div className="progress" style={look(props)} aria-hidden>
      <i />
    </div>
  );
}
