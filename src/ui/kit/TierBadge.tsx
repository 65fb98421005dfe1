import type { Squad } from '@halvek/shared/domain/squad';
import { Badge } from './Badge.tsx';

export function TierBadge({ tier }: Pick<Squad, 'tier'>) {
  if (tier === 'free') return null;
  return (
    <Badge accent={tier === 'ultra' ? 'var(--color-agent-codex)' : 'var(--brand-accent)'} className="uppercase">
      {tier}
    </Badge>
  );
}
