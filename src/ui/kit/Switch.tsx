interface SwitchProps {
  checked: boolean;
  onChange: (checked: boolean) => void;
  label: string; // its name; it shows no text itself
  describedBy?: string | undefined;
  disabled?: boolean;
  id?: string;
  'data-testid'?: string;
}

/** On or off, as it is told: it keeps no state of its own. */
export function Switch({ checked, onChange, label, describedBy, ...props }: SwitchProps) {
  return (
    <button
      {...props}
      type="button"
      role="switch"
      className="switch"
      aria-checked={checked}
      aria-label={label}
      aria-describedby={describedBy}
      onClick={() => onChange(!checked)}
    />
  );
}
