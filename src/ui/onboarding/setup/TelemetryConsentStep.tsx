import { ShieldCheck, ShieldOff } from 'lucide-react';
import { Button } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { AnswerError } from './AnswerError.tsx';
import { SetupStep } from './SetupStep.tsx';
import { useAnswer } from './useAnswer.ts';

/** Whether errors may be reported. Both answers weigh the same. */
export function TelemetryConsentStep() {
  const t = useText();
  const { answer, saving, failed } = useAnswer();
  return (
    <SetupStep title={t('telemetrySetup.title')} subtitle={t('telemetrySetup.subtitle')}>
      <ul className="grid gap-2">
        <Fact tone="send">{t('telemetrySetup.whatWeSend')}</Fact>
        <Fact tone="never">{t('telemetrySetup.whatWeNever')}</Fact>
      </ul>
      <p className="dim">{t('telemetrySetup.changeLater')}</p>
      <div className="setup-equals">
        <Button variant="outline" size="md" disabled={saving} onClick={() => answer({ telemetryConsent: 'granted' })}>
          <ShieldCheck className="icon" />
          {t('telemetrySetup.yes')}
        </Button>
        <Button variant="outline" size="md" disabled={saving} onClick={() => answer({ telemetryConsent: 'denied' })}>
          <ShieldOff className="icon" />
          {t('telemetrySetup.no')}
        </Button>
      </div>
      {failed && <AnswerError />}
    </SetupStep>
  );
}

function Fact({ tone, children }: { tone: 'send' | 'never'; children: string }) {
  return (
    <li className="fact">
      <i className={tone === 'send' ? 'accent' : 'faint'} aria-hidden>
        {tone === 'send' ? '+' : '—'}
      </i>
      {children}
    </li>
  );
}
