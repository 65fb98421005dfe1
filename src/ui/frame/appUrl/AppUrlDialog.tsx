import { type FormEvent, useId, useRef, useState } from 'react';
import { Button, describedBy, Dialog, Field, FIELD_CLASS, Problem, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useSuspendNativeViews } from '../../store/nativeViews.ts';
import { useText } from '../../texts.ts';
import { normalizeAppUrl } from './normalizeAppUrl.ts';
import { openWorkspaceApp } from './openWorkspaceApp.ts';
import { useAppUrlPrompt } from './prompt.ts';

/** The dialog that asks where the app of a workspace runs. */
export function AppUrlDialog() {
  const open = useAppUrlPrompt((state) => state.open);
  return open && <AppUrlDialogBody />;
}

function AppUrlDialogBody() {
  const t = useText();
  const id = useId();
  const field = useRef<HTMLInputElement>(null);
  const { workspaceId, reason, error, retryAfterSave, close } = useAppUrlPrompt();
  const saved = useApp((state) => state.workspaces.find((workspace) => workspace.id === workspaceId)?.appUrl);
  const [text, setText] = useState(saved ?? '');
  const { busy: saving, error: refusal, run } = useAction();
  useSuspendNativeViews(true);

  const isEmpty = text.trim() === '';
  const url = normalizeAppUrl(text);
  const canSave = !saving && (url !== null || (reason === 'edit' && isEmpty && Boolean(saved)));
  const invalid = !isEmpty && url === null && t('browser.appUrl.invalid');

  const save = async (event: FormEvent) => {
    event.preventDefault();
    if (!canSave || workspaceId === null) return;
    const isSaved = await run(async () => {
      const { appUrl } = await evu.workspace.setAppUrl(workspaceId, url);
      const { workspaces, activeMissionId, patch } = useApp.getState();
      patch({ workspaces: workspaces.map((old) => (old.id === workspaceId ? { ...old, appUrl } : old)) });
      close();
      if (retryAfterSave && appUrl !== null) void openWorkspaceApp(workspaceId, activeMissionId);
    });
    if (!isSaved) field.current?.focus(); // the pressed button was disabled and has lost it
  };

  return (
    <Dialog
      title={t('browser.appUrl.title')}
      onClose={close}
      busy={saving}
      footer={
        <>
          <Button onClick={close} disabled={saving}>
            {t('common.close')}
          </Button>
          <Button variant="primary" type="submit" form={`${id}-form`} disabled={!canSave}>
            {saving && <span className="spinner" />}
            {retryAfterSave ? t('browser.appUrl.saveAndOpen') : t('browser.appUrl.save')}
          </Button>
        </>
      }
    >
      <p>{reason === 'missing' ? t('browser.appUrl.missing') : t('browser.appUrl.hint')}</p>
      <form id={`${id}-form`} onSubmit={save}>
        <Field id={id} label={t('browser.appUrl.label')} hint={invalid && <span className="text-warn">{invalid}</span>}>
          <input
            ref={field}
            id={id}
            className={`${FIELD_CLASS} font-mono`}
            placeholder="http://localhost:3000"
            spellCheck={false}
            autoComplete="off"
            autoFocus
            readOnly={saving}
            value={text}
            onChange={(event) => setText(event.target.value)}
            aria-describedby={describedBy(id, invalid)}
          />
        </Field>
      </form>
      <Problem>{refusal ?? error}</Problem>
    </Dialog>
  );
}
