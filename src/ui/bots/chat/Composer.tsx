import { type Bot, MAX_BOT_MESSAGE } from '@halvek/shared/domain/bot/bot';
import { ArrowUp, Paperclip, Square, X } from 'lucide-react';
import {
  type ClipboardEvent,
  type DragEvent,
  type KeyboardEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { Button, goToEnd, IconButton, Problem, RequestButton, takeLostFocus } from '../../kit/index.ts';
import { useDraft } from '../../store/drafts.ts';
import { AttachmentThumb, FileChip } from '../pictures/attachments.tsx';
import { disarm, type PendingAttachment, useBots } from '../store/bots.ts';
import { send, stopRun } from '../store/threads.ts';
import { useHasCards } from '../store/waits.ts';
import { useText } from '../texts.ts';
import { MAX_ATTACHMENT_MB, useBotAttachments } from './useBotAttachments.ts';

interface ComposerProps {
  bot: Bot;
  /** undefined while it is being made: the text then waits. */
  conversationId: string | undefined;
  activeRunId: string | undefined;
  disabledReason: string | null;
  onSend: () => void;
}

export function Composer({ bot, conversationId, activeRunId, disabledReason, onSend }: ComposerProps) {
  const t = useText();
  const hintId = useId();
  const box = useRef<HTMLTextAreaElement>(null);
  const picker = useRef<HTMLInputElement>(null);
  const ofSchedule = useBots((state) => state.chatConversationId);
  const [text, setText] = useDraft(ofSchedule ? `${bot.id} ${ofSchedule}` : bot.id); // where its files are, too
  const [dragging, setDragging] = useState(false);
  const files = useBotAttachments(conversationId);
  const asks = useHasCards(conversationId);

  useLayoutEffect(() => {
    goToEnd(box.current);
    takeLostFocus(box.current);
  }, [bot.id]);
  useLayoutEffect(() => {
    if (!asks) takeLostFocus(box.current); // of an answered card's button. One that comes leaves marked text marked
  }, [asks]);
  useEffect(() => {
    const take = ({ armed } = useBots.getState()) => {
      const offered = armed[bot.id];
      if (offered === undefined) return;
      disarm(bot.id);
      if (offered) setText(offered);
      box.current?.focus();
    };
    take();
    return useBots.subscribe((state) => take(state));
  }, [bot.id, setText]);

  const isOpen = conversationId !== undefined && disabledReason === null;
  const canSend = isOpen && !activeRunId && !files.uploading && (text.trim() !== '' || files.ready.length > 0);
  // Its one button then means the other thing, or is disabled: the next key belongs to the next message.
  const backToText = () => box.current?.focus();
  const submit = () => {
    if (!canSend) return;
    backToText();
    void send(conversationId, text.trim(), files.ready);
    onSend();
    setText('');
    files.reset();
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    submit();
  };
  const takeFiles = (event: DragEvent | ClipboardEvent, list: FileList) => {
    setDragging(false);
    if (!isOpen || list.length === 0) return;
    event.preventDefault();
    files.add([...list]);
  };
  const onDragOver = (event: DragEvent) => {
    if (!isOpen || !event.dataTransfer.types.includes('Files')) return;
    event.preventDefault();
    setDragging(true);
  };

  const attach = t('bots.chat.attachment.attach');
  return (
    <footer
      className="composer"
      onDragOver={onDragOver}
      onDragLeave={() => setDragging(false)}
      onDrop={(event) => takeFiles(event, event.dataTransfer.files)}
    >
      <div className={`input ${dragging ? 'border-dashed border-accent' : ''} ${disabledReason ? 'opacity-50' : ''}`}>
        {conversationId && files.pending.length > 0 && (
          <ul className="chips" aria-label={t('bots.chat.attachment.listLabel')}>
            {files.pending.map((entry) => (
              <PendingChip
                key={entry.key}
                conversationId={conversationId}
                entry={entry}
                onRemove={() => files.remove(entry.key)}
              />
            ))}
          </ul>
        )}
        <textarea
          ref={box}
          rows={1}
          value={text}
          maxLength={MAX_BOT_MESSAGE}
          disabled={disabledReason !== null}
          aria-label={t('bots.a11y.composer', { name: bot.name })}
          aria-describedby={hintId}
          placeholder={t('bots.chat.placeholder', { name: bot.name })}
          onChange={(event) => setText(event.target.value)}
          onKeyDown={onKeyDown}
          onPaste={(event) => takeFiles(event, event.clipboardData.files)}
        />
        <div className="row">
          <IconButton
            label={attach}
            title={`${attach} — ${t('bots.chat.attachment.attachHint', { max: MAX_ATTACHMENT_MB })}`}
            disabled={!isOpen}
            onClick={() => picker.current?.click()}
          >
            <Paperclip className="icon" />
          </IconButton>
          <input
            ref={picker}
            type="file"
            multiple
            hidden
            onChange={({ target }) => {
              files.add([...(target.files ?? [])]);
              target.value = ''; // the same file can be picked again
            }}
          />
          <span className="grow" />
          {activeRunId ? (
            <RequestButton
              variant="outline"
              title={`${t('bots.chat.stop')} (Ctrl+.)`}
              icon={<Square className="icon icon-12" />}
              request={() => {
                backToText();
                return stopRun(activeRunId);
              }}
            >
              {t('bots.chat.stop')}
            </RequestButton>
          ) : (
            <Button variant={asks ? 'outline' : 'primary'} disabled={!canSend} onClick={submit}>
              <ArrowUp className="icon icon-12" />
              {t('bots.chat.send')}
            </Button>
          )}
        </div>
      </div>
      <Problem className="mt-1.5">{files.error}</Problem>
      <p id={hintId} className="faint mt-1.5 text-11">
        {dragging ? t('bots.chat.attachment.dropHere') : (disabledReason ?? t('bots.chat.hint'))}
      </p>
    </footer>
  );
}

function PendingChip({
  conversationId,
  entry: { name, attachment },
  onRemove,
}: {
  conversationId: string;
  entry: PendingAttachment;
  onRemove: () => void;
}) {
  const t = useText();
  return (
    <li className="chip chip-file">
      {!attachment && (
        <i className="spinner">
          <span className="hidden-text">{t('bots.chat.attachment.uploading')}</span>
        </i>
      )}
      {attachment?.kind === 'image' && (
        <AttachmentThumb conversationId={conversationId} attachment={attachment} className="size-5" />
      )}
      {attachment?.kind === 'file' ? (
        <FileChip attachment={attachment} />
      ) : (
        <span className="cut max-w-48">{name}</span>
      )}
      <IconButton small label={t('bots.chat.attachment.remove', { name })} onClick={onRemove}>
        <X className="icon icon-12" />
      </IconButton>
    </li>
  );
}
