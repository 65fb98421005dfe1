import { CircleAlert } from 'lucide-react';
import { useText } from '../../texts.ts';

export function AnswerError({ message }: { message?: string }) {
  const t = useText();
  return (
    <p className="field-error" role="alert">
      <CircleAlert className="icon icon-12" />
      {message ?? t('telemetrySetup.error')}
    </p>
  );
}
