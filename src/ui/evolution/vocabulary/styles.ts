/** The sign and the colour of each status, event, insight and mode. */
import type { EvolutionEvent, EvolutionEventKind, EvolutionInsight } from '@halvek/shared/domain/evolution/candidate';
import { EvolutionVersionStatus } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionAutonomy } from '@halvek/shared/domain/evolution/settings';
import {
  Archive,
  Check,
  CircleCheck,
  CircleDashed,
  Eye,
  FlaskConical,
  Gauge,
  GitBranch,
  History,
  Hourglass,
  Lightbulb,
  type LucideIcon,
  Pause,
  PencilLine,
  SlidersHorizontal,
  Sparkles,
  ThumbsDown,
  ThumbsUp,
  TrendingDown,
  TrendingUp,
  TriangleAlert,
  Undo2,
  X,
} from 'lucide-react';
import type { Direction } from './format.ts';

export type Tone = 'accent' | 'busy' | 'warn' | 'error' | 'muted' | 'dim' | 'faint';
type Surface = 'ink' | 'raised' | 'base' | 'line' | 'line-strong' | 'accent-strong' | 'on-accent';

export const toneColor = (tone: Tone | Surface): string => `var(--color-${tone})`;
export const toned = (tone: Tone) => ({ color: toneColor(tone) });
/** Muted, dim and faint are greys. */
export const isColorful = (tone: Tone) => tone !== 'muted' && tone !== 'dim' && tone !== 'faint';

export interface Sign {
  Icon: LucideIcon;
  tone: Tone;
}
const sign = (Icon: LucideIcon, tone: Tone): Sign => ({ Icon, tone });

export const DIRECTION_TONE: Record<Direction, Tone> = {
  regression: 'error',
  gain: 'accent',
  neutral: 'dim',
  unknown: 'faint',
};

export const STATUS_STYLE: Record<EvolutionVersionStatus, Sign> = {
  DRAFT: sign(PencilLine, 'dim'),
  CANDIDATE: sign(CircleDashed, 'muted'),
  TESTING: sign(FlaskConical, 'busy'),
  BENCHMARKING: sign(Gauge, 'busy'),
  REVIEW: sign(Hourglass, 'warn'),
  APPROVED: sign(Check, 'accent'),
  PROMOTED: sign(CircleCheck, 'accent'),
  REJECTED: sign(X, 'error'),
  ROLLED_BACK: sign(Undo2, 'error'),
  ARCHIVED: sign(Archive, 'faint'),
};

export const MODE_ICON: Record<EvolutionAutonomy, LucideIcon> = {
  observe: Eye,
  suggest: Lightbulb,
  autonomous: Sparkles,
};

/** In the order in which they are shown. */
export const INSIGHT_ICON: Record<EvolutionInsight['kind'], Sign> = {
  regression: sign(TrendingDown, 'error'),
  weakness: sign(TriangleAlert, 'warn'),
  strength: sign(TrendingUp, 'accent'),
  opportunity: sign(Sparkles, 'muted'),
  info: sign(Lightbulb, 'dim'),
};

const EVENT_SIGN: Record<EvolutionEventKind, Sign> = {
  baseline_seeded: sign(Eye, 'faint'),
  catalog_updated: sign(GitBranch, 'muted'),
  analysis_requested: sign(Sparkles, 'muted'),
  hypothesis_created: sign(Lightbulb, 'muted'),
  candidate_created: sign(CircleDashed, 'muted'),
  status_changed: sign(CircleDashed, 'muted'),
  benchmark_started: sign(Gauge, 'busy'),
  benchmark_finished: sign(Gauge, 'muted'),
  approved: sign(Check, 'accent'),
  rejected: sign(X, 'error'),
  promoted: sign(CircleCheck, 'accent'),
  rolled_back: sign(Undo2, 'error'),
  paused: sign(Pause, 'dim'),
  resumed: sign(History, 'muted'),
  settings_changed: sign(SlidersHorizontal, 'dim'),
  feedback_recorded: sign(ThumbsUp, 'dim'),
  analysis_finished: sign(Sparkles, 'dim'),
  opportunity_detected: sign(Sparkles, 'warn'),
  squad_suggestion: sign(Lightbulb, 'warn'),
};

export const eventStyle = ({ kind, data, message }: EvolutionEvent): Sign => {
  const status = kind === 'status_changed' && EvolutionVersionStatus.safeParse(data.to ?? data.status).data;
  if (status) {
    const { Icon, tone } = STATUS_STYLE[status];
    return sign(Icon, isColorful(tone) ? tone : 'muted');
  }
  if (kind === 'benchmark_finished' && data.status) return sign(Gauge, data.status === 'passed' ? 'accent' : 'error');
  if (kind === 'feedback_recorded' && message.includes('down')) return sign(ThumbsDown, 'dim');
  return EVENT_SIGN[kind];
};
