import { Problem } from '../../kit/index.ts';
import { useText } from '../../texts.ts';

export function AnswerError({ message }: { message?: string }) {
  const t = useText();
  return <Problem>{message ?? t('telemetrySetup.error')}</Problem>;
}
