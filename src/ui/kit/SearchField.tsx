import { Search } from 'lucide-react';
import type { ComponentProps } from 'react';

interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  /** Its name, and its placeholder unless that says more. */
  label: string;
  onChange: (text: string) => void;
}

/** Filters a list while the person types. */
export function SearchField({ label, onChange, className = 'w-64', ...input }: SearchFieldProps) {
  return (
    <label className={`input row h-7 py-0 text-12 ${className}`}>
      <Search className="icon faint" />
      <input
        placeholder={label}
        {...input}
        type="search"
        className="min-w-0 grow outline-none"
        aria-label={label}
        onChange={({ target }) => onChange(target.value)}
      />
    </label>
  );
}
