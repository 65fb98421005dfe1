/** The controls of the settings. Each saves by itself: a press at once, a text when the person leaves it. */
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { Choice, FIELD_CLASS, Row } from '../kit/index.ts';

interface ChoiceRowProps<T> {
  label: string;
  hint?: ReactNode;
  options: readonly { value: T; label: ReactNode; disabled?: boolean; title?: string }[];
  value: T;
  onChange: (value: T) => unknown;
}

/** One of a few values, which may be numbers, or null for "off". */
export function ChoiceRow<T extends string | number | null>(props: ChoiceRowProps<T>) {
  const { label, hint, options, value, onChange } = props;
  return (
    <Row label={label} hint={hint}>
      <Choice
        label={label}
        options={options.map((option) => ({ ...option, value: String(option.value) }))}
        value={String(value)}
        onChange={(name) => onChange(options.find((option) => String(option.value) === name)!.value)}
      />
    </Row>
  );
}

interface TextProps {
  /** Its name for those who can't see the label beside it. */
  label: string;
  value: string;
  placeholder?: string;
  /** Settles when the value is saved or refused; until then the field keeps what was typed. */
  onSave: (text: string) => Promise<unknown>;
}

export function TextField({ disallowEmpty, ...props }: TextProps & { disallowEmpty?: boolean }) {
  return <Line {...props} type="text" disallowEmpty={disallowEmpty} />;
}

/** For keys and tokens: nothing reveals it, so nobody would see a blank that was copied with it. */
export function SecretInput({ onSave, ...props }: TextProps) {
  return <Line {...props} onSave={(text) => onSave(text.trim())} type="password" />;
}

function Line({
  label,
  type,
  placeholder,
  ...props
}: TextProps & { type: string; disallowEmpty?: boolean | undefined }) {
  const { commit, ...edit } = useEdit(props);
  return (
    <input
      {...edit}
      type={type}
      className={`${FIELD_CLASS} input-compact`}
      aria-label={label}
      placeholder={placeholder}
      autoComplete="off"
      spellCheck={false}
      onKeyDown={(event) => event.key === 'Enter' && commit()}
    />
  );
}

export function TextAreaField({ label, placeholder, rows = 3, ...props }: TextProps & { rows?: number }) {
  const { commit: _, ...edit } = useEdit(props);
  return <textarea {...edit} className={FIELD_CLASS} aria-label={label} placeholder={placeholder} rows={rows} />;
}

/** Keeps a text of its own only while the person edits it, and until the answer to its save is there. */
const useEdit = ({
  value,
  onSave,
  disallowEmpty,
}: Pick<TextProps, 'value' | 'onSave'> & { disallowEmpty?: boolean | undefined }) => {
  const [text, setText] = useState<string | null>(null);
  const underway = useRef<string | null>(null); // Enter sends it, and leaving the field must not do so again
  const commit = async () => {
    if (text === null || text === underway.current) return;
    if (text !== value && !(disallowEmpty && text.trim() === '')) {
      underway.current = text;
      await onSave(text);
      underway.current = null;
    }
    setText((now) => (now === text ? null : now));
  };
  // Who closes the window, or goes to another screen by a key or by voice, has not left the field.
  const save = useEffectEvent(() => void commit());
  useEffect(() => {
    const onHide = () => save();
    addEventListener('pagehide', onHide);
    return () => {
      removeEventListener('pagehide', onHide);
      save();
    };
  }, []);
  return {
    value: text ?? value,
    onChange: (event: { target: { value: string } }) => setText(event.target.value),
    onBlur: commit,
    commit,
  };
};
