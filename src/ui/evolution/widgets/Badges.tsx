import type { AgentEvolutionSummary } from '@halvek/shared/domain/evolution/views';
import { Eye, Pause } from 'lucide-react';
import type { ReactNode } from 'react';
import { Badge, StatusDot } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { reviewCount } from '../vocabulary/agents.ts';
import { useDates } from '../vocabulary/dates.ts';
import { isColorful, STATUS_STYLE, toneColor } from '../vocabulary/styles.ts';
import { type Standing, statusWord } from '../vocabulary/versions.ts';

export const FILLED_BADGE = 'border-accent bg-accent text-on-accent';

export function AgentBadge({ agent, className = 'max-w-20' }: { agent: AgentEvolutionSummary; className?: string }) {
  return (
    <Badge accent={agent.accent} className={className}>
      <span className="cut">{agent.shortLabel}</span>
    </Badge>
  );
}

export function VersionStatusBadge(standing: Standing) {
  const t = useText();
  const { Icon, tone } = STATUS_STYLE[standing.status];
  return (
    <Badge accent={isColorful(tone) ? toneColor(tone) : undefined} className={standing.active ? FILLED_BADGE : ''}>
      <Icon className="icon" aria-hidden />
      {statusWord(t, standing)}
    </Badge>
  );
}

export function BusyDot() {
  return <StatusDot status="thinking" />;
}

/** Shows nothing for an agent that is only observed. */
export function StateGlyph({ agent }: { agent: AgentEvolutionSummary }) {
  const t = useText();
  const { relative } = useDates();
  const glyph = (label: string, sign: ReactNode) => (
    <span role="img" aria-label={label} title={label} className="inline-grid size-3 flex-none place-items-center">
      {sign}
    </span>
  );
  if (reviewCount(agent) > 0) return glyph(t('evolution.state.awaiting'), <StatusDot status="waiting_for_input" />);
  switch (agent.state) {
    case 'evolving':
      return glyph(t('evolution.state.evolving'), <BusyDot />);
    case 'paused':
      return glyph(
        t('evolution.state.paused', { until: relative(agent.pausedUntil) }),
        <Pause className="icon dim size-[11px]" />,
      );
    case 'insufficient_evidence':
      return glyph(
        t('evolution.state.collecting', { count: agent.executionCount }),
        <Eye className="icon faint size-[11px]" />,
      );
    case 'observing':
      return null;
  }
}
