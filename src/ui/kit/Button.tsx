import { type ComponentProps, useId } from 'react';

export const VARIANT = {
  primary: 'btn-primary', // the main action of its place
  ghost: '', // quiet and secondary actions
  outline: 'btn-outline', // secondary ones beside a primary
  danger: 'btn-danger', // destructive or urgent ones
} as const;
export const SIZE = { xs: 'btn-xs', sm: '', md: 'btn-md' } as const;

export interface ButtonProps extends ComponentProps<'button'> {
  variant?: keyof typeof VARIANT;
  size?: keyof typeof SIZE;
  /** Why it can't be pressed now. It stays reachable, and says so. */
  disabledReason?: string | undefined;
}

export function Button({ variant = 'ghost', size = 'sm', disabledReason, className = '', ...props }: ButtonProps) {
  const reasonId = useId();
  const look = `btn ${VARIANT[variant]} ${SIZE[size]} ${className}`;
  if (!disabledReason) return <button type="button" {...props} className={look} />;
  return (
    <>
      <button
        {...props}
        type="button" // a blocked submit button must not submit
        className={look}
        disabled={false}
        aria-disabled
        title={disabledReason}
        aria-describedby={reasonId}
        onClick={undefined}
      />
      <span id={reasonId} className="hidden-text">
        {disabledReason}
      </span>
    </>
  );
}
