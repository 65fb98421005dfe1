import type { BoardCard, BoardCardQuestion } from '@halvek/shared/domain/board';
import { Ban, Check, CircleQuestionMark, Paperclip } from 'lucide-react';
import { useRef } from 'react';
import { Button, IconButton, Problem, useAction } from '../../kit/index.ts';
import { useDraft } from '../../store/drafts.ts';
import { useText } from '../../texts.ts';
import {
  appendDictation,
  AttachmentChips,
  AudioLevelBars,
  DictationButton,
  useAttachments,
  useDictation,
} from '../../voice/index.ts';
import { AttachmentList } from './Evidence.tsx';

/** What agents ask the person about a card: the open questions first, then those that are settled. */
export function QuestionChecklist({ card }: { card: BoardCard }) {
  const isOpen = ({ status }: BoardCardQuestion) => status === 'open';
  return (
    <div className="questions">
      {card.questions.filter(isOpen).map((question) => (
        <OpenQuestion key={question.id} card={card} question={question} />
      ))}
      {card.questions
        .filter((question) => !isOpen(question))
        .map((question) => (
          <ResolvedQuestion key={question.id} card={card} question={question} />
        ))}
    </div>
  );
}

interface QuestionProps {
  card: BoardCard;
  question: BoardCardQuestion;
}

export function OpenQuestion({ card, question }: QuestionProps) {
  const t = useText();
  const [text, setText] = useDraft(question.id);
  const { busy, error, run: attempt } = useAction();
  const field = useRef<HTMLTextAreaElement>(null);
  const attachments = useAttachments(card.missionId, question.id);
  const dictation = useDictation(
    (said) => setText((before) => appendDictation(before, said)),
    `answer to ${question.id}`,
  );
  const { state } = dictation;

  /** The question leaves with the push that follows; a refusal keeps all that was written. */
  const run = async (request: () => Promise<unknown>) => {
    const isDone = await attempt(request);
    if (!isDone && document.activeElement === document.body) field.current?.focus(); // the pressed button lost it
  };
  const send = () =>
    run(async () => {
      const ids: string[] = [];
      for (const { path, name } of attachments.files) ids.push((await evu.board.attachFile(card.id, path, name)).id);
      await evu.board.answerQuestion(card.id, question.id, text.trim() || null, ids);
      setText('');
      attachments.clear();
    });

  const failure = error !== null && (error || t('questions.answerFailed'));
  const errors = [attachments.error, state === 'error' && dictation.error, failure].filter(Boolean);
  const canSend = !busy && (text.trim() !== '' || attachments.files.length > 0);
  return (
    <div
      className="question"
      {...(!busy && { onDragOver: attachments.onDragOver, onDrop: attachments.onDrop, onPaste: attachments.onPaste })}
    >
      <p className="question-text">
        <CircleQuestionMark className="icon" />
        <span>{question.text}</span>
      </p>
      <div className="question-tools">
        {state === 'recording' && <AudioLevelBars analyser={dictation.analyser} bars={10} />}
        <DictationButton dictation={dictation} disabled={busy} />
        <IconButton label={t('attachments.attach')} disabled={busy} onClick={() => void attachments.pick()}>
          <Paperclip className="icon" />
        </IconButton>
      </div>
      <textarea
        ref={field}
        className="input input-compact text-13"
        rows={2}
        aria-label={question.text}
        placeholder={t('questions.answerPlaceholder')}
        readOnly={busy}
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <AttachmentChips files={attachments.files} onRemove={attachments.remove} compact />
      {errors.map((error) => (
        <Problem key={String(error)}>{error}</Problem>
      ))}
      <div className="row justify-end">
        <Button disabled={busy} onClick={() => run(() => evu.board.skipQuestion(card.id, question.id))}>
          {t('questions.skip')}
        </Button>
        <Button variant="primary" disabled={!canSend} onClick={send}>
          {busy && <i className="spinner" />}
          {t('questions.send')}
        </Button>
      </div>
    </div>
  );
}

export function ResolvedQuestion({ card, question }: QuestionProps) {
  const t = useText();
  const { answer } = question;
  if (question.status === 'skipped') {
    return (
      <div className="answered is-skipped row">
        <Ban className="icon" />
        <span className="cut grow" title={question.text}>
          {question.text}
        </span>
        <span>{t('questions.skipped')}</span>
      </div>
    );
  }
  return (
    <div className="answered">
      <p className="row">
        <Check className="icon online" />
        <span className="cut" title={question.text}>
          {question.text}
        </span>
      </p>
      {answer?.text && <p className="answer-text">{answer.text}</p>}
      <AttachmentList
        ownerId={card.id}
        attachments={card.attachments.filter(({ id }) => answer?.attachmentIds.includes(id))}
      />
    </div>
  );
}
