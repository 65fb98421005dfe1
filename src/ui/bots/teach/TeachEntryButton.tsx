import { GraduationCap } from 'lucide-react';
import { Button, StatusDot } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { useTeachRecording } from './teachCalls.ts';

export function RecordingDot() {
  return <StatusDot status="error" size={8} className="pulse" />;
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
