import type { TeachRecording } from '@halvek/shared/domain/teach/recording';
import { GraduationCap, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import { Button, LoadingLines, Problem } from '../../kit/index.ts';
import { ViewHead } from '../schedules/pieces.tsx';
import { useText } from '../texts.ts';
import { TaughtSkillPanel } from './TaughtSkillPanel.tsx';
import { TaughtSkillsList } from './TaughtSkillsList.tsx';
import { explained, useTeachRecording } from './teachCalls.ts';
import { TeachHud } from './TeachHud.tsx';
import { FailedPanel, type Leaving, TeachReview } from './TeachReview.tsx';
import { TeachStartDialog, useStartForm } from './TeachStartDialog.tsx';

/** Where the person shows a task once, and keeps the skills that come of it. */
export function TeachScreen({ onClose }: { onClose: () => void }) {
  const t = useText();
  const { data, error, loading, change, reload } = useTeachRecording();
  const [starting, setStarting] = useState(false);
  const { change: fillIn } = useStartForm();
  const [openSkill, setOpenSkill] = useState<string | null>(null);
  const [savedId, setSavedId] = useState<string | null>(null);
  const recording = data?.recording;
  const show = (next: TeachRecording | null) => {
    change({ isAvailable: true, recording: next });
    if (next) reload(); // its next state may have been pushed before this answer came
  };
  const start = () => {
    setSavedId(null);
    setStarting(true);
  };
  const leave = async ({ id, description, accountId, startUrl }: TeachRecording, how: Leaving) => {
    await explained(evu.bots.teachDiscard(id));
    show(null);
    if (how === 'discard') return;
    fillIn({ description, accountId, startUrl });
    start();
  };

  const body = () => {
    if (data?.isAvailable === false) return <Unavailable onClose={onClose} />;
    if (recording?.status === 'recording') return <TeachHud key={recording.id} recording={recording} onChange={show} />;
    if (recording?.status === 'compiling') return <Compiling count={recording.steps.length} />;
    if (recording?.status === 'failed')
      return <FailedPanel recording={recording} onLeave={(how) => leave(recording, how)} />;
    if (recording?.status === 'ready' && recording.draft)
      return (
        <TeachReview
          key={recording.id}
          recording={recording}
          draft={recording.draft}
          onLeave={(how) => leave(recording, how)}
          onSaved={({ id }) => {
            show(null);
            setSavedId(id);
          }}
        />
      );
    if (openSkill) return <TaughtSkillPanel skillId={openSkill} onBack={() => setOpenSkill(null)} />;
    return (
      <>
        <ViewHead
          back={t('bots.teach.back')}
          onBack={onClose}
          icon={<GraduationCap className="icon dim" />}
          title={t('bots.teach.title')}
        >
          <Button variant="primary" className="ml-auto" onClick={start}>
            <GraduationCap className="icon" />
            {t('bots.teach.entry')}
          </Button>
        </ViewHead>
        <div className="page">
          <div className="page-column form grid-cols-[minmax(0,1fr)]">
            <p className="dim">{t('bots.teach.subtitle')}</p>
            <Problem>{error?.message}</Problem>
            {loading ? <LoadingLines /> : <TaughtSkillsList savedId={savedId} onOpen={setOpenSkill} onTeach={start} />}
          </div>
        </div>
      </>
    );
  };
  return (
    <>
      {body()}
      {starting && (
        <TeachStartDialog
          onClose={() => setStarting(false)}
          onStarted={(started) => {
            show(started);
            setStarting(false);
          }}
        />
      )}
    </>
  );
}

function Unavailable({ onClose }: { onClose: () => void }) {
  const t = useText();
  return (
    <div className="empty grow" role="alert">
      <TriangleAlert className="icon" />
      <p>{t('bots.teach.error.unavailable')}</p>
      <Button variant="outline" onClick={onClose}>
        {t('bots.teach.back')}
      </Button>
    </div>
  );
}

function Compiling({ count }: { count: number }) {
  const t = useText();
  return (
    <div className="empty grow" role="status">
      <i className="spinner mb-2" />
      <b>{t('bots.teach.compiling.title')}</b>
      <p>{t('bots.teach.compiling.body', { count })}</p>
    </div>
  );
}
