import { type ComponentProps, type ReactNode, useId } from 'react';
import { describedBy, Field } from '../../kit/index.ts';

interface CountedFieldProps {
  label: string;
  hint?: string | undefined;
  error?: string | undefined;
  max: number;
  /** Without rows, the field is one line. */
  rows?: number | undefined;
  value: string;
  onChange: (value: string) => void;
  placeholder?: string;
  autoFocus?: boolean;
}

/** A text with a counter. It takes more than its limit, and says so. */
export function CountedField({ label, hint, error, max, rows, onChange, ...rest }: CountedFieldProps) {
  const id = useId();
  const Control = rows ? 'textarea' : 'input';
  const counter = (
    <span className={`count ${rest.value.length > max ? 'text-error' : ''}`}>
      {rest.value.length}/{max}
    </span>
  );
  return (
    <Field id={id} label={label} hint={hint} error={error} aside={counter}>
      <Control
        {...rest}
        id={id}
        rows={rows}
        className="input"
        aria-invalid={Boolean(error)}
        aria-describedby={describedBy(id, hint, error)}
        onChange={({ target }) => onChange(target.value)}
      />
    </Field>
  );
}

interface TickProps extends Pick<ComponentProps<'input'>, 'checked' | 'disabled'> {
  title?: string;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

export function Tick({ title, onChange, children, ...box }: TickProps) {
  return (
    <label className="row w-fit" title={title}>
      <input {...box} type="checkbox" onChange={({ target }) => onChange(target.checked)} />
      {children}
    </label>
  );
}

export function Part({
  title,
  aside,
  hint,
  children,
}: {
  title: string;
  aside?: string;
  hint: string;
  children: ReactNode;
}) {
  return (
    <section className="grid grid-cols-[minmax(0,1fr)] gap-2" aria-label={title}>
      <header>
        <h3 className="row ink justify-between text-13 font-medium">
          {title}
          <span className="count">{aside}</span>
        </h3>
        <p className="field-hint">{hint}</p>
      </header>
      {children}
    </section>
  );
}
