/** Holds the place of what is still loading; `className` gives it the size of that. */
export function Skeleton({ className = '' }: { className?: string }) {
  return <i className={`skeleton ${className}`} aria-hidden />;
}
