import { type ReactNode, useId } from 'react';
import { Switch } from './Switch.tsx';

interface ToggleProps {
  label: string;
  hint?: ReactNode;
  checked: boolean;
  onChange: (checked: boolean) => unknown;
}

export function Toggle({ label, hint, checked, onChange }: ToggleProps) {
  const id = useId();
  return (
    <div>
      <label className="toggle-row">
        <Switch checked={checked} onChange={onChange} label={label} describedBy={hint ? id : undefined} />
        <span>{label}</span>
      </label>
      {hint && (
        <p id={id} className="field-hint toggle-hint">
          {hint}
        </p>
      )}
    </div>
  );
}
