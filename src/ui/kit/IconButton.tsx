import type { ComponentProps } from 'react';

export interface IconButtonProps extends ComponentProps<'button'> {
  /** Its name, and its tooltip unless `title` says more. */
  label: string;
  danger?: boolean;
  small?: boolean;
}

/** A button with only an icon in it. */
export function IconButton({ label, danger, small, className = '', ...props }: IconButtonProps) {
  const look = `icon-btn ${small ? 'icon-btn-20' : ''} ${danger ? 'icon-btn-danger' : ''} ${className}`;
  return <button type="button" aria-label={label} title={label} {...props} className={look} />;
}
