import { Download, Link } from 'lucide-react';
import { type SubmitEvent, useState } from 'react';
import { OutcomeLine } from '../extensions/parts.tsx';
import { useInstall, useInstallerWords } from '../extensions/useInstall.ts';
import { Button, Choice, ConfirmDialog, FIELD_CLASS, ipcCode, ipcMessage } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { capitalize, usesBridge } from './manifest.ts';

const ORIGIN_KINDS = ['folder', 'zip', 'git', 'npm'] as const;

export function ImportPanel() {
  const t = useText();
  const [kind, setKind] = useState<(typeof ORIGIN_KINDS)[number]>('folder');
  const [value, setValue] = useState('');
  /** About one that has the id of another. */
  const [question, setQuestion] = useState<string | null>(null);
  const words = useInstallerWords();
  const { busy, outcome, install, forget } = useInstall(ipcMessage);

  const bring = (confirmed?: string) =>
    install(async () => {
      const asked = await evu.plugins.import({ kind, value: value.trim() }, confirmed).catch((error: unknown) => {
        if (ipcCode(error) === 'PLUGIN_ID_TAKEN') return ipcMessage(error);
        throw error;
      });
      if (typeof asked === 'string') {
        setQuestion(asked);
        return null;
      }
      const { plugin } = asked;
      useApp.getState().upsertInstalledPlugin(plugin);
      setValue('');
      const { name, version } = plugin.manifest;
      const notice = usesBridge(plugin.manifest) ? ` ${t('plugins.importBridgeNotice')}` : '';
      return { ok: true, text: t('plugins.importSuccess', { name, version }) + notice };
    });
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    if (value.trim()) void bring();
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
      {question !== null && (
        <ConfirmDialog
          title={t('plugins.sameTitle')}
          confirm={t('plugins.sameConfirm')}
          cancel={t('plugins.sameCancel')}
          onConfirm={() => void bring(question)}
          onClose={() => setQuestion(null)}
        >
          <p className="wrap-anywhere whitespace-pre-line">{words(question)}</p>
          <p className="mt-2">{t('plugins.sameText')}</p>
        </ConfirmDialog>
      )}
    </form>
  );
}
