import type { PluginManifestSetting } from '@halvek/shared/domain/plugin';
import { Eye, EyeOff } from 'lucide-react';
import { type SubmitEvent, useId, useState } from 'react';
import { OutcomeLine } from '../extensions/parts.tsx';
import { Button, describedBy, FIELD_CLASS, IconButton, Problem, useAction } from '../kit/index.ts';
import { useText } from '../texts.ts';

type Values = Record<string, string>;

interface FormProps {
  declared: readonly PluginManifestSetting[];
  stored: Values;
  onSave: (settings: Values) => Promise<void>;
}

/** Checks nothing: what is missing, the plug-in's integrations say. */
export function PluginSettingsForm({ declared, stored, onSave }: FormProps) {
  const t = useText();
  const { busy, error, run } = useAction();
  const [saved, setSaved] = useState(false);
  const [edits, setEdits] = useState<{ of: Values; values: Values } | null>(null);
  const edited = edits?.of === stored ? edits.values : {}; // a new record of the plug-in takes their place
  const known = new Map(Object.entries({ ...stored, ...edited }));
  const draft = Object.fromEntries(declared.map((field) => [field.key, known.get(field.key) ?? field.default ?? '']));

  const save = (event: SubmitEvent) => {
    event.preventDefault();
    setSaved(false);
    void run(() => onSave(draft).then(() => setSaved(true)));
  };
  return (
    <form className="grid grid-cols-1 gap-3 pb-2" noValidate onSubmit={save}>
      {declared.map((setting) => (
        <SettingField
          key={setting.key}
          setting={setting}
          value={draft[setting.key]!}
          onChange={(value) => {
            setEdits({ of: stored, values: { ...edited, [setting.key]: value } });
            setSaved(false);
          }}
        />
      ))}
      <div className="settings-row">
        <div className="row col-start-2">
          <Button type="submit" variant="outline" disabled={busy}>
            {t(busy ? 'plugins.settingsSaving' : 'plugins.settingsSave')}
          </Button>
          {saved && !busy && <OutcomeLine ok text={t('plugins.settingsSaved')} />}
          <Problem>{error}</Problem>
        </div>
      </div>
    </form>
  );
}

interface FieldProps {
  setting: PluginManifestSetting;
  value: string;
  onChange: (value: string) => void;
}

const INPUT_TYPE = { string: 'text', secret: 'password', number: 'number' };

function SettingField({ setting: { label, type, required, description, placeholder }, value, onChange }: FieldProps) {
  const t = useText();
  const id = useId();
  const [shown, setShown] = useState(false);
  const control = { id, required, 'aria-describedby': describedBy(id, description) };
  return (
    <div className="settings-row">
      <label htmlFor={id} className="wrap-anywhere">
        {label}
        {required && (
          <span aria-hidden className="error ml-1" title={t('plugins.settingsRequired')}>
            *
          </span>
        )}
      </label>
      {type === 'boolean' ? (
        <input
          {...control}
          type="checkbox"
          className="self-center justify-self-start"
          checked={value === 'true'}
          onChange={(event) => onChange(String(event.target.checked))}
        />
      ) : (
        <div className="row items-baseline">
          <input
            {...control}
            type={shown ? 'text' : INPUT_TYPE[type]}
            className={`${FIELD_CLASS} input-compact grow`}
            placeholder={placeholder}
            autoComplete="off"
            spellCheck={false}
            value={value}
            onChange={(event) => onChange(event.target.value)}
          />
          {type === 'secret' && (
            <IconButton
              className="self-center"
              label={t(shown ? 'plugins.settingsHide' : 'plugins.settingsShow')}
              onClick={() => setShown(!shown)}
            >
              {shown ? <EyeOff className="icon" /> : <Eye className="icon" />}
            </IconButton>
          )}
        </div>
      )}
      {description && (
        <p id={`${id}-hint`} className="field-hint">
          {description}
        </p>
      )}
    </div>
  );
}
