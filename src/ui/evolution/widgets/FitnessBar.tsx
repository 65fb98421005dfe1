import { useText } from '../texts.ts';
import { formatScore, type Score, signed } from '../vocabulary/format.ts';
import { type Tone, toneColor } from '../vocabulary/styles.ts';

const within = (score: Score) => (typeof score === 'number' ? Math.min(100, Math.max(0, score)) : null);

interface FitnessBarProps {
  value: Score;
  /** The step from it is drawn as gained or lost. */
  prev?: Score;
  size?: 'sm' | 'md';
  label?: string;
  className?: string;
}

export function FitnessBar({ size = 'sm', label, className = '', ...scores }: FitnessBarProps) {
  const t = useText();
  const value = within(scores.value);
  const prev = value === null ? null : within(scores.prev);
  const [low, high] = [Math.min(value ?? 0, prev ?? 100), Math.max(value ?? 0, prev ?? 0)];
  const name = () => {
    if (value === null) return t('evolution.fitness.none');
    if (prev === null) return t('evolution.fitness.aria', { value: formatScore(value) });
    return t('evolution.fitness.ariaDelta', { value: formatScore(value), delta: signed(value - prev) });
  };
  const part = 'absolute inset-y-0 transition-[left,width] duration-500 ease-out';
  return (
    <span
      role={value === null ? 'img' : 'meter'}
      aria-label={label ?? name()}
      {...(value !== null && { 'aria-valuemin': 0, 'aria-valuemax': 100, 'aria-valuenow': value })}
      className={`relative block min-w-0 flex-1 rounded-full bg-line-strong/60 ${size === 'md' ? 'h-2' : 'h-1.5'} ${className}`}
    >
      <span className="absolute inset-0 overflow-hidden rounded-full">
        <i className={`${part} left-0 bg-accent/60`} style={{ width: `${low}%` }} />
        <i
          className={`${part} ${high === value ? 'bg-accent-strong' : 'evo-loss'}`}
          style={{ left: `${low}%`, width: `${high - low}%` }}
        />
      </span>
      {prev !== null && <i className={`${part} -my-0.5 w-px bg-ink`} style={{ left: `${prev}%` }} aria-hidden />}
    </span>
  );
}

/** A plain bar, filled to a share of 0 to 1. The figure stands beside it. */
export function Bar({ share, tone = 'accent', className }: { share: number; tone?: Tone; className: string }) {
  const style = { '--value': `${within(share * 100)}%`, '--tone': toneColor(tone) };
  return (
    <span className={`progress block flex-none bg-line-strong/60 ${className}`} style={style} aria-hidden>
      <i />
    </span>
  );
}

/** How many of the runs that a judgement needs there are. */
export function RunsProgress({ text, count, min }: { text: string; count: number; min: number }) {
  return (
    <div className="inline-grid gap-1.5">
      <p>{text}</p>
      <Bar share={count / Math.max(1, min)} className="w-48" />
    </div>
  );
}
