import { type Mission, MISSION_ENDED } from '@halvek/shared/domain/mission';
import { useState } from 'react';
import {
  Button,
  FIELD_COMPACT,
  Problem,
  useAction,
  useSendOnce,
  useSharedKeyboard,
  writeNextIn,
} from '../../kit/index.ts';
import { useDraft } from '../../store/drafts.ts';
import { useText } from '../../texts.ts';
import { AttachmentChips, useAttachments } from '../../voice/index.ts';

const placeholderFor = ({ status }: Mission) => {
  if (MISSION_ENDED.includes(status)) return 'missions.messagePlaceholder';
  return status === 'paused' ? 'missions.messagePaused' : 'pane.maestroPlaceholder';
};

/** A message to the maestro. A mission that is paused goes on with it; one that has ended reopens. */
export function ReopenMessage({ mission }: { mission: Mission }) {
  const t = useText();
  const { id: missionId } = mission;
  const placeholder = t(placeholderFor(mission));
  const [text, setText] = useDraft(missionId); // also in the maestro's pane, which takes over when the mission goes on
  const keyboard = useSharedKeyboard(missionId);
  const { files, remove } = useAttachments(missionId, missionId); // those from there belong to the text
  const [blocked, setBlocked] = useState(false);
  const sendPart = async (part: string) => {
    const own = sending ? [] : files; // or a second message would take them along again
    const reply = await evu.mission.sendMessage(missionId, part.trim(), own);
    setBlocked(reply.blocked === 'budget');
    if (reply.accepted) for (const { path } of own) remove(path);
    return reply.accepted;
  };
  const { submit, sending } = useSendOnce(text, setText, sendPart, missionId);
  const { error, run } = useAction();
  const send = () => {
    writeNextIn(missionId); // also who has pressed the button
    void run(submit);
  };
  return (
    <div className="panel-foot grid gap-2">
      <AttachmentChips files={files} onRemove={remove} compact />
      <div className="row items-end">
        <textarea
          {...keyboard}
          rows={1}
          className={`${FIELD_COMPACT} field-sizing-content max-h-32 grow resize-none px-2 text-12`}
          placeholder={placeholder}
          aria-label={placeholder}
          value={text}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
            event.preventDefault();
            send();
          }}
        />
        <Button variant="outline" aria-busy={sending} onClick={send}>
          {t('missions.messageSend')}
        </Button>
      </div>
      <Problem>{error}</Problem>
      {blocked && (
        <p className="warn" role="alert">
          {t('missions.messageBudget')}
        </p>
      )}
    </div>
  );
}
