import type { MouseEventHandler, ReactNode } from 'react';
import { moveByArrowKeys } from './arrowKeys.ts';

export interface Option<T> {
  value: T;
  label: ReactNode;
  disabled?: boolean;
  title?: string;
  'data-testid'?: string;
}

interface ChoiceProps<T> {
  label: string; // of the whole group
  options: readonly Option<T>[];
  value: T | null;
  onChange: (value: T) => void;
  onMouseDown?: MouseEventHandler;
  className?: string;
}

/** Exactly one of a few. */
export function Choice<T extends string>(props: ChoiceProps<T>) {
  return <Group {...props} role="radiogroup" itemRole="radio" look="choice" />;
}

/** Views of one thing. */
export function Tabs<T extends string>(props: ChoiceProps<T>) {
  return <Group {...props} role="tablist" itemRole="tab" look="tabs" itemLook="tab" />;
}

interface GroupProps<T> extends ChoiceProps<T> {
  role: string;
  itemRole: 'radio' | 'tab';
  look: string;
  itemLook?: string;
}

function Group<T extends string>({ label, options, value, onChange, className = '', ...group }: GroupProps<T>) {
  const current = options.find((option) => option.value === value && !option.disabled);
  const tabStop = current ?? options.find((option) => !option.disabled);
  return (
    <div
      role={group.role}
      aria-label={label}
      className={`${group.look} ${className}`}
      onMouseDown={group.onMouseDown}
      onKeyDown={(event) => moveByArrowKeys(event)?.click()}
    >
      {options.map(({ value: own, label: text, ...option }) => (
        <button
          key={own}
          {...option}
          type="button"
          role={group.itemRole}
          className={group.itemLook}
          {...{ [group.itemRole === 'tab' ? 'aria-selected' : 'aria-checked']: own === value }}
          tabIndex={own === tabStop?.value ? 0 : -1}
          onClick={() => onChange(own)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
