import { GraduationCap } from 'lucide-react';
import { Button } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { useTeachRecording } from './teachCalls.ts';

export function RecordingDot() {
  return <i className="size-2 flex-none rounded-full bg-error" aria-hidden />;
}

/** Leads from the gallery to teaching. */
export function TeachEntryButton({ onClick }: { onClick: () => void }) {
  const t = useText();
  const { data } = useTeachRecording();
  if (data?.isAvailable === false) return null;
  const status = data?.recording?.status;
  const isLive = status === 'recording' || status === 'compiling';
  return (
    <Button variant="outline" onClick={onClick}>
      {isLive ? <RecordingDot /> : <GraduationCap className="icon" />}
      {t(isLive ? 'bots.teach.entryLive' : 'bots.teach.entry')}
    </Button>
  );
}
