import type { MissionStatus } from '@halvek/shared/domain/mission';
import type { PaneStatus } from '@halvek/shared/domain/pane';

interface StatusDotProps {
  status: PaneStatus | MissionStatus;
  size?: number;
  className?: string;
  title?: string;
}

/** How it is going, as a colour; a moving ring means that work goes on. The word stands beside it. */
export function StatusDot({ status, size = 6, className = '', title }: StatusDotProps) {
  const style = { width: size, height: size };
  return <i className={`dot ${className}`} data-status={status} style={style} title={title} aria-hidden />;
}
