import { useState } from 'react';
import { FIELD_COMPACT } from '../../kit/index.ts';

interface NumberInputProps {
  label: string;
  value: number;
  onChange: (value: number) => void;
  min: number;
  max: number;
  step?: number;
  disabled?: boolean;
}

/** Reports only numbers within its bounds. What is typed stays until the focus leaves: "0.0" is on the way to 0.05. */
export function NumberInput({ label, value, onChange, ...props }: NumberInputProps) {
  const [typed, setTyped] = useState<string | null>(null);
  const edit = (text: string) => {
    setTyped(text);
    if (text && Number.isFinite(Number(text))) onChange(Math.min(props.max, Math.max(props.min, Number(text))));
  };
  return (
    <input
      {...props}
      type="number"
      aria-label={label}
      className={`${FIELD_COMPACT} w-16! flex-none [appearance:textfield] px-2 py-1 text-right font-mono text-12 [&::-webkit-inner-spin-button]:hidden`}
      value={typed ?? value}
      onChange={({ target }) => edit(target.value)}
      onBlur={() => setTyped(null)}
    />
  );
}
