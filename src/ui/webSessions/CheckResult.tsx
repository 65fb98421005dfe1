import type { WebSessionProbe } from '@halvek/shared/domain/web/page';
import { ago, Button } from '../kit/index.ts';
import { useText } from '../texts.ts';

interface CheckResultProps {
  probe: WebSessionProbe;
  now: number;
  busy: boolean;
  onJudge: (signedIn: boolean) => void;
}

/** The page that a check found, for the person to judge. */
export function CheckResult({ probe, now, busy, onJudge }: CheckResultProps) {
  const t = useText();
  const { finalUrl, title, text, stillLoads, checkedAt } = probe;
  return (
    <div className="account-part grid gap-1.5" role="group" aria-label={t('webSessions.check.title')}>
      <p className="row justify-between">
        <b className="ink font-medium">{t('webSessions.check.title')}</b>
        <span className="dim text-11">{t('webSessions.check.at', { when: ago(checkedAt, now, t.locale) })}</span>
      </p>
      <p>{t('webSessions.check.landedOn', { url: finalUrl })}</p>
      {title && <p>{t('webSessions.check.pageTitle', { title })}</p>}
      <p className="field-hint">{t('webSessions.check.quoted')}</p>
      {text && (
        <pre className="raw-text max-h-40 overflow-auto rounded-md bg-base p-2" tabIndex={0}>
          {text}
        </pre>
      )}
      {stillLoads && <p>{t('webSessions.check.stillLoads')}</p>}
      <p className="ink">{t('webSessions.check.question')}</p>
      <div className="row wrap">
        <Button variant="primary" disabled={busy} onClick={() => onJudge(true)}>
          {t('webSessions.check.yes')}
        </Button>
        <Button variant="outline" disabled={busy} onClick={() => onJudge(false)}>
          {t('webSessions.check.no')}
        </Button>
      </div>
    </div>
  );
}
