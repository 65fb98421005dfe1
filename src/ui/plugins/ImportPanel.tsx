import { Download, Link } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { OutcomeLine } from '../extensions/parts.tsx';
import { useInstall } from '../extensions/useInstall.ts';
import { Button, Choice, FIELD_CLASS, ipcMessage } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { capitalize, usesBridge } from './manifest.ts';

const ORIGIN_KINDS = ['folder', 'zip', 'git', 'npm'] as const;

export function ImportPanel() {
  const t = useText();
  const [kind, setKind] = useState<(typeof ORIGIN_KINDS)[number]>('folder');
  const [value, setValue] = useState('');
  const { busy, outcome, install, forget } = useInstall(ipcMessage);

  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (!value.trim()) return;
    void install(async () => {
      const { plugin } = await evu.plugins.import({ kind, value: value.trim() });
      useApp.getState().upsertInstalledPlugin(plugin);
      setValue('');
      const { name, version } = plugin.manifest;
      const notice = usesBridge(plugin.manifest) ? ` ${t('plugins.importBridgeNotice')}` : '';
      return { ok: true, text: t('plugins.importSuccess', { name, version }) + notice };
    });
  };
  return (
    <form className="card mt-2 grid-cols-1 p-4" onSubmit={submit}>
      <h2 className="field-label">{t('plugins.importTitle')}</h2>
      <Choice
        label={t('plugins.importTitle')}
        className="justify-self-start"
        options={ORIGIN_KINDS.map((one) => ({ value: one, label: t(`plugins.importKind${capitalize(one)}`) }))}
        value={kind}
        onChange={(chosen) => {
          setKind(chosen);
          forget();
        }}
      />
      <div className="row">
        <Link className="icon dim" />
        <input
          className={`${FIELD_CLASS} grow`}
          aria-label={t(`plugins.importValueLabel${capitalize(kind)}`)}
          placeholder={t(`plugins.importPlaceholder${capitalize(kind)}`)}
          spellCheck={false}
          value={value}
          onChange={(event) => setValue(event.target.value)}
        />
        <Button type="submit" variant="primary" size="md" disabled={busy}>
          <Download className="icon" />
          {t(busy ? 'plugins.importSubmitting' : 'plugins.importSubmit')}
        </Button>
      </div>
      <p className="field-hint">{t('plugins.importHint')}</p>
      {outcome && <OutcomeLine {...outcome} />}
    </form>
  );
}
