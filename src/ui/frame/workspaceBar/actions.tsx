import type { LucideIcon } from 'lucide-react';
import type { ComponentProps } from 'react';
import { IconButton } from '../../kit/index.ts';

interface IconActionProps {
  icon: LucideIcon;
  label: string;
  onClick: () => void;
  active?: boolean;
  /** Where the guided tour points. */
  tour?: string;
  /** The colour of a dot at the icon's corner. */
  dot?: string | undefined;
}

export function IconAction({ icon: Icon, label, onClick, active, tour, dot }: IconActionProps) {
  return (
    <IconButton label={label} onClick={onClick} aria-current={active ? 'page' : undefined} data-tour={tour}>
      <Icon className="icon" />
      {dot && <i className="pip" style={{ '--tone': dot }} />}
    </IconButton>
  );
}

interface TextActionProps extends ComponentProps<'button'> {
  icon: LucideIcon;
  label: string;
  accent?: boolean;
}

export function TextAction({ icon: Icon, label, accent, ...props }: TextActionProps) {
  return (
    <button type="button" title={label} {...props} className={`text-action ${accent ? 'text-action-accent' : ''}`}>
      <Icon className="icon" />
      <span className="action-word">{label}</span>
    </button>
  );
}
