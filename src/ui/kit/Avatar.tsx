import type { ReactNode } from 'react';

interface AvatarProps {
  size?: number;
  ring?: boolean;
  children: ReactNode; // its glyph
  className?: string;
  'data-testid'?: string;
}

/** A round tile with a glyph. It only decorates: the name stands beside it. */
export function Avatar({ size = 28, ring, className = '', ...props }: AvatarProps) {
  return (
    <span
      {...props}
      className={`avatar ${ring ? 'avatar-ring' : ''} ${className}`}
      style={{ width: size, height: size }}
      aria-hidden
    />
  );
}
