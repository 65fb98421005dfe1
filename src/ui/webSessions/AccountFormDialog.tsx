import {
  isSameWebOrigin,
  MAX_WEB_ACCOUNT_LABEL,
  MAX_WEB_ACCOUNT_NOTE,
  type WebAccount,
  webOriginOf,
} from '@halvek/shared/domain/web/account';
import { parseTypedUrl } from '@halvek/shared/values';
import { type ComponentProps, type SubmitEvent, useId, useState } from 'react';
import { Button, describedBy, Dialog, Disclosure, Field, Problem, useAction } from '../kit/index.ts';
import { useForm } from '../store/drafts.ts';
import { useText } from '../texts.ts';
import { createAccount, updateAccount } from './actions.ts';

const ADDRESS = { className: 'input num', inputMode: 'url', spellCheck: false, autoCapitalize: 'off' } as const;

/** Hardly any program on this machine has a certificate. */
const THIS_MACHINE = /^\s*(([\w-]+\.)*localhost|127(\.\d+){3}|\[::1\])(:\d+)?\s*([/?#]|$)/i;
const normalizeUrl = (typed: string): string =>
  parseTypedUrl(typed, THIS_MACHINE.test(typed) ? 'http' : 'https')?.href ?? '';

const formOf = (account: WebAccount | undefined) => {
  const unlessSite = (url = '') => (url === account?.site ? '' : url);
  return {
    label: account?.label ?? '',
    site: account?.site ?? '',
    loginUrl: unlessSite(account?.loginUrl),
    probeUrl: unlessSite(account?.probeUrl),
    note: account?.note ?? '',
  };
};
type Key = keyof ReturnType<typeof formOf>;

/** Adds an account, or edits the one that it is given. */
export function AccountFormDialog({ account, onClose }: { account: WebAccount | undefined; onClose: () => void }) {
  const t = useText();
  const id = useId();
  const place = account ? `account ${account.id}` : 'new account';
  const stored = formOf(account);
  const { form, change, ...kept } = useForm(place, stored);
  const [isAdvanced, setAdvanced] = useState(
    [form, stored].some(({ loginUrl, probeUrl, note }) => loginUrl || probeUrl || note),
  );
  const [errors, setErrors] = useState<Partial<Record<Key, string>>>({});
  const { busy, error, run, clearError } = useAction();
  const site = webOriginOf(normalizeUrl(form.site));

  const submit = async (event: SubmitEvent) => {
    event.preventDefault();
    const found: typeof errors = {};
    const input = { label: form.label.trim(), note: form.note.trim() };
    const pages: { loginUrl?: string; probeUrl?: string } = {};
    if (input.label === '') found.label = t('webSessions.form.labelHint');
    if (!site) found.site = t('webSessions.error.invalidOrigin');
    for (const key of ['loginUrl', 'probeUrl'] as const) {
      const typed = form[key].trim();
      if (!site || (!typed && !account)) continue;
      pages[key] = typed ? normalizeUrl(typed) : site; // emptied, it is the site's first page again
      if (!isSameWebOrigin(pages[key], site)) found[key] = t('webSessions.error.originMismatch');
    }
    setErrors(found);
    clearError();
    if (found.loginUrl || found.probeUrl) setAdvanced(true); // or nothing would say why it isn't saved
    if (!site || Object.keys(found).length > 0) return;
    const save = () =>
      account ? updateAccount(account.id, { ...input, ...pages }) : createAccount({ ...input, ...pages, site });
    if (!(await run(save))) return;
    kept.forget();
    onClose();
  };

  const field = (key: Key, input: ComponentProps<'input'>) => {
    const own = `${id}-${key}`;
    const help = key === 'note' ? undefined : t(`webSessions.form.${key}Hint`);
    const hint = help === errors[key] ? undefined : help;
    return (
      <Field id={own} label={t(`webSessions.form.${key}`)} hint={hint} error={errors[key]}>
        <input
          id={own}
          className="input"
          autoComplete="off"
          aria-invalid={key in errors}
          aria-describedby={describedBy(own, hint, errors[key])}
          value={form[key]}
          onChange={({ target }) => change({ [key]: target.value })}
          {...input}
        />
      </Field>
    );
  };
  const footer = (
    <Button variant="primary" type="submit" form={id} disabled={busy}>
      {busy && <i className="spinner" />}
      {t(busy ? 'webSessions.form.saving' : 'webSessions.form.save')}
    </Button>
  );
  const title = account ? t('webSessions.form.editTitle', { label: account.label }) : t('webSessions.form.title');
  return (
    <Dialog title={title} width={480} busy={busy} form={kept} onClose={onClose} footer={footer}>
      <form id={id} className="grid gap-4" noValidate onSubmit={submit}>
        {field('label', {
          autoFocus: true,
          maxLength: MAX_WEB_ACCOUNT_LABEL,
          placeholder: t('webSessions.form.labelPlaceholder'),
        })}
        {field('site', {
          ...ADDRESS,
          disabled: account !== undefined,
          placeholder: t('webSessions.form.sitePlaceholder'),
        })}
        <Disclosure open={isAdvanced} onChange={setAdvanced}>
          {t('webSessions.form.advanced')}
        </Disclosure>
        {isAdvanced && (
          <>
            {field('loginUrl', { ...ADDRESS, placeholder: form.site && `${site ?? ''}/login` })}
            {field('probeUrl', ADDRESS)}
            {field('note', { maxLength: MAX_WEB_ACCOUNT_NOTE, placeholder: t('webSessions.form.notePlaceholder') })}
          </>
        )}
        <Problem>{error}</Problem>
      </form>
    </Dialog>
  );
}
