import { Ban, Check, Clock, MessageSquare, ShieldAlert, Square, TriangleAlert } from 'lucide-react';
import { Badge, StatusDot } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import type { HopStatus } from './hops.ts';

const HOP_LOOK = {
  queued: ['idle', Clock],
  awaiting: ['warn', ShieldAlert],
  working: ['accent', null],
  inputRequired: ['accent', MessageSquare],
  answered: ['accent', Check],
  failed: ['error', TriangleAlert],
  blocked: ['warn', Ban],
  stopped: ['idle', Square],
  rejected: ['idle', Ban],
  expired: ['warn', Clock],
} as const;

/** In amber when it waits for the person. */
export function StatusBadge({ status, isYours = false }: { status: HopStatus; isYours?: boolean }) {
  const t = useText();
  const [tone, Icon] = HOP_LOOK[status];
  return (
    <Badge accent={`var(--color-${isYours ? 'warn' : tone})`}>
      {Icon ? <Icon className="icon" /> : <StatusDot status="tool_use" size={5} />}
      {t(`bots.delegation.status.${status}`)}
    </Badge>
  );
}
