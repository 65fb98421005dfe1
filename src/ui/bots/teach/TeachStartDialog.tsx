import type { TeachRecording } from '@halvek/shared/domain/teach/recording';
import { BOT_TEACH_DESCRIPTION_MAX } from '@halvek/shared/domain/teach/skill';
import { webOriginOf } from '@halvek/shared/domain/web/account';
import { Circle, ShieldCheck } from 'lucide-react';
import { type SubmitEvent, useId, useState } from 'react';
import { Button, describedBy, Dialog, Field, Problem, useAction } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useForm } from '../../store/drafts.ts';
import { useText } from '../texts.ts';
import { CountedField } from './fields.tsx';
import { explained } from './teachCalls.ts';

const EMPTY = { description: '', accountId: '', startUrl: '' };
export const useStartForm = () => useForm('new recording', EMPTY, ['description', 'startUrl']);

/** The first problem, with the field that has it. */
const validateStart = (description: string, site: string | undefined, startUrl: string) => {
  if (description === '') return ['description', 'descriptionRequired'] as const;
  if (description.length > BOT_TEACH_DESCRIPTION_MAX) return ['description', 'descriptionTooLong'] as const;
  if (!site) return ['accountId', 'accountRequired'] as const;
  const origin = startUrl === '' ? site : webOriginOf(startUrl);
  return origin === site ? null : (['startUrl', origin ? 'urlOffSite' : 'urlInvalid'] as const);
};

interface TeachStartDialogProps {
  onStarted: (recording: TeachRecording) => void;
  onClose: () => void;
}

export function TeachStartDialog({ onStarted, onClose }: TeachStartDialogProps) {
  const t = useText();
  const id = useId();
  const accounts = useApp((state) => state.webAccounts).filter(({ status }) => status !== 'revoked');
  const { form, change, ...kept } = useStartForm();
  const [touched, setTouched] = useState(false);
  const { busy, error, run } = useAction();
  const account = accounts.length === 1 ? accounts[0] : accounts.find((one) => one.id === form.accountId);
  const [description, startUrl] = [form.description.trim(), form.startUrl.trim()];
  const problem = validateStart(description, account?.site, startUrl);
  const errorAt = (field: keyof typeof EMPTY) =>
    touched && problem?.[0] === field ? t(`bots.teach.start.error.${problem[1]}`) : undefined;
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    setTouched(true);
    if (problem || !account || busy) return;
    const input = { description, accountId: account.id, ...(startUrl && { startUrl }) };
    void run(async () => {
      const recording = await explained(evu.bots.teachStart(input));
      kept.forget();
      onStarted(recording);
    });
  };

  const noAccounts = accounts.length === 0 ? t('bots.teach.start.noAccounts') : undefined;
  const field = (key: 'accountId' | 'startUrl', hint: string | undefined) => ({
    frame: { id: `${id}-${key}`, hint, error: errorAt(key) },
    control: {
      id: `${id}-${key}`,
      className: 'input',
      'aria-invalid': Boolean(errorAt(key)),
      'aria-describedby': describedBy(`${id}-${key}`, hint, errorAt(key)),
      onChange: ({ target }: { target: { value: string } }) => change({ [key]: target.value }),
    },
  });
  const choice = field('accountId', account && t('bots.teach.start.accountHint', { site: account.site }));
  const page = field('startUrl', t('bots.teach.start.urlHint'));
  const footer = (
    <Button variant="primary" type="submit" form={id} disabled={busy} disabledReason={noAccounts}>
      {busy ? <i className="spinner" /> : <Circle className="icon icon-12 fill-current" />}
      {t('bots.teach.start.submit')}
    </Button>
  );
  return (
    <Dialog title={t('bots.teach.start.title')} width={520} busy={busy} form={kept} onClose={onClose} footer={footer}>
      <form id={id} className="grid gap-4" noValidate onSubmit={submit}>
        <p>{t('bots.teach.start.intro')}</p>
        <CountedField
          autoFocus
          rows={2}
          max={BOT_TEACH_DESCRIPTION_MAX}
          label={t('bots.teach.start.description')}
          hint={t('bots.teach.start.descriptionHint')}
          placeholder={t('bots.teach.start.descriptionPlaceholder')}
          error={errorAt('description')}
          value={form.description}
          onChange={(typed) => change({ description: typed })}
        />
        <Field {...choice.frame} label={t('bots.teach.start.account')}>
          {noAccounts ? (
            <p className="warn text-12">{noAccounts}</p>
          ) : (
            <select {...choice.control} value={account?.id ?? ''}>
              <option value="" hidden>
                {t('bots.teach.start.accountPlaceholder')}
              </option>
              {accounts.map(({ id: accountId, label, status }) => (
                <option key={accountId} value={accountId}>
                  {status === 'expired' ? `${label} — ${t('bots.teach.start.accountExpired')}` : label}
                </option>
              ))}
            </select>
          )}
        </Field>
        <Field {...page.frame} label={t('bots.teach.start.url')}>
          <input {...page.control} type="url" placeholder={account?.probeUrl ?? 'https://'} value={form.startUrl} />
        </Field>
        <p className="row dim items-start text-12">
          <ShieldCheck className="icon accent mt-0.5" />
          {t('bots.teach.start.privacy')}
        </p>
        <Problem>{error}</Problem>
      </form>
    </Dialog>
  );
}
