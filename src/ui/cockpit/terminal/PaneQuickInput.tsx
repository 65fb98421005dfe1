import { QUESTION_TITLE } from '@halvek/adapters/specs';
import type { Pane } from '@halvek/shared/domain/pane';
import { CornerDownLeft, Lock, Paperclip, Square } from 'lucide-react';
import { type KeyboardEvent, type MouseEvent, useEffect, useState } from 'react';
import { usePublishedDictation } from '../../assistant/usePublishedDictation.ts';
import { IconButton, Problem, RequestButton, useQuery, useSendOnce, useSharedKeyboard } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useDraft, useDrafts, usePaneDrafts } from '../../store/drafts.ts';
import { useText } from '../../texts.ts';
import {
  appendDictation,
  AttachmentChips,
  AudioLevelBars,
  DictationButton,
  useAttachments,
  useDictation,
} from '../../voice/index.ts';
import { canInterrupt, hasEnded, placeholderKey } from './quickInput.ts';
import { keepKeyboard } from './terminals.ts';

interface PaneQuickInputProps {
  pane: Pane;
  accent: string;
}

/** What the program asks. Its pane may be too small to show it. */
const useQuestion = (pane: Pane) => {
  const { id, status } = pane;
  const waits = status === 'waiting_for_input';
  const asked = useApp((state) => (waits ? state.promptKinds : null));
  const { data, reload } = useQuery(waits ? id : null, () => evu.pane.question(id));
  useEffect(reload, [asked, pane, reload]); // the next question may follow at once
  if (!data?.question) return null;
  const { question, choices, firstNumber, takesAnswer } = data;
  return { question, takesAnswer, choices: choices.map((choice, at) => `${firstNumber + at}. ${choice}`) };
};

const onEnter = (act: () => void) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
  event.preventDefault();
  act();
};

/** Who is typing when a password is asked for goes on with it, as in any terminal. What stood so long is a draft. */
const AHEAD_MS = 2000;

/** By path: what is on its way is sent once, also when its field has gone and come back meanwhile. */
const filesUnderway = new Set<string>();

/** The line below a pane: a message for its agent, an address for its page or, when its program asks, a password. */
export function PaneQuickInput({ pane, accent }: PaneQuickInputProps) {
  const t = useText();
  const asksPassword = useApp((state) => state.promptKinds[pane.id] === 'password');
  const speaksAtOnce = useApp((state) => pane.engine === 'maestro' && state.settings?.maestroVoiceEnabled === true);
  const asks = useQuestion(pane);
  // A maestro gets a new pane whenever its mission goes on.
  const maestroOf = pane.engine === 'maestro' ? pane.missionId : null;
  const draftId = maestroOf ?? pane.id;
  const [text, setText] = useDraft(draftId, maestroOf ? useDrafts : usePaneDrafts);
  const isDraft = text !== '';
  const hasAgent = pane.engine === 'real' && pane.missionId !== null;
  useEffect(() => {
    if (hasAgent) evu.pane.drafting(pane.id, isDraft).catch(() => {}); // the pane has gone
  }, [hasAgent, pane.id, isDraft]);
  const [refusal, setRefusal] = useState<{ why?: string | undefined }>();
  const question = asks?.takesAnswer ? asks.question : '';
  /** What was asked when the text was begun. It answers no question that has come meanwhile, and is no message. */
  const [answered, setAnswered] = useDraft(`${pane.id} answers`, usePaneDrafts);
  const [hasFocus, setFocus] = useState(false);
  const keyboard = useSharedKeyboard(maestroOf); // a message that makes its mission go on replaces this line
  /** Something is being typed: a draft that only stands there, or is on its way, does not count. */
  const [isTyping, setTyping] = useState(false);
  const isShell = pane.adapter === 'shell';
  const attachments = useAttachments(pane.missionId ?? undefined, draftId);

  const deliver = async (message: string): Promise<boolean> => {
    // Blanks and empty lines can matter there, but the break behind a copied line would answer the next question.
    const prompt = isShell ? message.replace(/\n\s*$/, '') : message.trim();
    // What its question did not take can be tried again there, and is a message once that has gone.
    const asked = prompt && (refusal && answered !== question ? '' : answered);
    if (asked && asked !== question) {
      setRefusal({});
      return false;
    }
    const files = asked ? [] : attachments.files.filter(({ path }) => !filesUnderway.has(path));
    if (!prompt && files.length === 0 && !isShell) return false;
    for (const { path } of files) filesUnderway.add(path);
    const sent = asked ? evu.pane.answer(pane.id, asked, prompt.trim()) : evu.pane.send(pane.id, prompt, files);
    const refused = { accepted: false, why: undefined }; // the field tells both
    let { accepted, why } = await sent.catch(() => refused);
    if (!accepted && isShell && !asked && files.length === 0) {
      // Its program may have asked for a password before this field knew: then nothing else was typed here.
      ({ accepted } = await evu.pane.sendSecret(pane.id, prompt).catch(() => refused));
    }
    for (const { path } of files) {
      filesUnderway.delete(path);
      if (accepted) attachments.remove(path);
    }
    setRefusal(accepted ? undefined : { why });
    if (accepted) setAnswered('');
    return accepted;
  };
  const { submit, sending, unsent } = useSendOnce(text, setText, deliver, draftId, isShell);

  /** The last letter was typed a moment ago. */
  const [isFresh, setFresh] = useState(false);
  useEffect(() => {
    const timer = isFresh ? setTimeout(setFresh, AHEAD_MS, false) : undefined;
    return () => clearTimeout(timer);
  }, [isFresh, text]);
  const [askedPassword, setAskedPassword] = useState(asksPassword);
  const [beginOfPassword, setBeginOfPassword] = useState('');
  if (askedPassword !== asksPassword) {
    const isAhead = asksPassword && isTyping && isFresh;
    setAskedPassword(asksPassword);
    setBeginOfPassword(isAhead ? unsent(text) : '');
    setTyping(isAhead);
    // The rest of a password would go to an agent, and that of a message be tried as the password.
    if (isTyping && !isAhead) setFocus(false);
  }
  useEffect(() => {
    if (beginOfPassword) setText((now) => now.slice(0, now.lastIndexOf(beginOfPassword)));
  }, [beginOfPassword, setText]);

  /** Who had typed the begin of it, and waited for the question, has typed it anew. */
  const forgetBeginOf = (secret: string) =>
    setText((now) => (secret.startsWith(unsent(now).trimEnd()) ? now.slice(0, now.length - unsent(now).length) : now));

  // A number is meant for a choice. The next one would be typed behind it: "2" and "1" answered "21".
  const isRefusedNumber = refusal !== undefined && question !== '' && /^\s*\d+\s*$/.test(text);
  useEffect(() => {
    if (isRefusedNumber) setText('');
  }, [isRefusedNumber, setText]);

  /** A dictated message to the maestro goes out on its own, and takes the place of what stood in the field. */
  const say = async (said: string) => {
    if (await deliver(said)) setText((now) => (now.startsWith(text) ? now.slice(text.length) : now));
  };
  const change = (value: string) => {
    const isBegunAnew = value[0] !== text[0];
    if (isBegunAnew || (refusal && answered)) setAnswered(question); // a refusal shows it
    setText(value);
    setRefusal(undefined);
  };
  const dictate = (said: string) => {
    if (speaksAtOnce) void say(said);
    else change(appendDictation(text, said, ' '));
  };

  const hint = asks?.question.replace(QUESTION_TITLE, '').replace(/\s+/g, ' ') ?? t(placeholderKey(pane));
  const withExtras = !asksPassword && pane.engine !== 'browser';
  // An address that was broken into lines is still one.
  const Line = (pane.engine === 'browser' ? 'input' : 'textarea') as 'textarea';
  const isBusy = !asksPassword && canInterrupt(pane);
  const look = asksPassword ? 'is-secret' : refusal ? 'is-refused' : '';
  /** A file is attached in the midst of a message, which goes on afterwards. */
  const press = (event: MouseEvent) => {
    if (hasFocus && !(event.target as Element).matches('input, textarea')) event.preventDefault();
  };
  const field = {
    autoFocus: hasFocus, // the password field takes the place of the other one, and gives it back
    onFocus: () => {
      keyboard.onFocus();
      setFocus(true);
    },
    onBlur: () => {
      keyboard.onBlur();
      setFocus(false);
    },
  };
  return (
    <div
      className="quick-area"
      style={{ '--agent': accent }}
      {...(withExtras && { onDragOver: attachments.onDragOver, onDrop: attachments.onDrop })}
    >
      {withExtras && <AttachmentChips files={attachments.files} onRemove={attachments.remove} compact />}
      {look === 'is-refused' && (
        <Problem>
          {question && asks?.choices.length
            ? t('pane.answerFirst', { question: hint, choices: asks.choices.join(' ') })
            : hasEnded(pane)
              ? t('pane.ended')
              : (refusal?.why ?? t('pane.sendFailed'))}
        </Problem>
      )}
      <div className={`quick ${look}`} onMouseDown={press}>
        {asksPassword ? <Lock className="icon warn" /> : <span className="prompt">❯</span>}
        {asksPassword ? (
          <PasswordInput
            paneId={pane.id}
            begin={beginOfPassword}
            onTyping={setTyping}
            onSend={forgetBeginOf}
            {...field}
          />
        ) : (
          <Line
            {...field}
            ref={keyboard.ref}
            rows={1}
            aria-label={hint}
            placeholder={hint}
            title={asks ? [asks.question, ...asks.choices].join('\n') : undefined}
            aria-invalid={refusal !== undefined}
            value={text}
            onChange={({ currentTarget: { value } }) => {
              if (isShell) setFresh(true);
              change(value);
              setTyping(value !== '');
            }}
            onKeyDown={onEnter(() => {
              setTyping(false);
              setFresh(false);
              void (text.trim() || isShell ? submit() : deliver(''));
            })}
            onPaste={withExtras ? attachments.onPaste : undefined}
          />
        )}
        {withExtras && (
          <>
            <IconButton
              small
              label={attachments.error ?? t('attachments.attach')}
              className={attachments.error ? 'text-error' : ''}
              onClick={() => void attachments.pick()}
            >
              <Paperclip className="icon" />
            </IconButton>
            <Dictation onText={dictate} shownAs={speaksAtOnce ? pane.id : null} />
          </>
        )}
        {isBusy && (
          <RequestButton
            small
            label={t('pane.interrupt')}
            icon={<Square className="icon" />}
            request={() => evu.pane.interrupt(pane.id)}
            onMouseDown={keepKeyboard}
          />
        )}
        {(sending || !isBusy) && (
          <span className="enter">{sending ? <i className="spinner" /> : <CornerDownLeft className="icon" />}</span>
        )}
      </div>
    </div>
  );
}

interface PasswordInputProps {
  paneId: string;
  /** What was typed of it before it was asked for. */
  begin: string;
  /** True while something stands in it that was not sent. */
  onTyping: (isTyping: boolean) => void;
  onSend: (secret: string) => void;
  autoFocus: boolean;
  onFocus: () => void;
  onBlur: () => void;
}

/** The password lives in here alone, and ends with the program's question. */
function PasswordInput({ paneId, begin, onTyping, onSend, ...field }: PasswordInputProps) {
  const t = useText();
  const [secret, setSecret] = useState(begin.replaceAll('\n', '')); // as its field shows it
  const change = (value: string) => {
    setSecret(value);
    onTyping(value !== '');
  };
  const send = () => {
    onSend(secret);
    change(''); // an empty one, too: new keys may go without a passphrase
    evu.pane.sendSecret(paneId, secret).catch(() => {}); // the program asks again
    // What is typed from now on is no part of it: the next command, or the password once more.
    useApp.setState(({ promptKinds }) => ({ promptKinds: { ...promptKinds, [paneId]: null } }));
  };
  return (
    <input
      {...field}
      type="password"
      autoComplete="off"
      aria-label={t('pane.sudoPlaceholder')}
      placeholder={t('pane.sudoPlaceholder')}
      value={secret}
      onChange={(event) => change(event.target.value)}
      onKeyDown={onEnter(send)}
    />
  );
}

/** The microphone. A recording ends when this button goes, as when the program asks for a password. */
function Dictation({ onText, shownAs }: { onText: (text: string) => void; shownAs: string | null }) {
  const dictation = useDictation((said) => {
    if (said.trim()) onText(said.trim());
  });
  usePublishedDictation(shownAs, dictation);
  const { state, error, analyser } = dictation;
  return (
    <>
      {state === 'recording' && <AudioLevelBars analyser={analyser} bars={8} />}
      <DictationButton
        small
        dictation={dictation}
        {...(state === 'error' && error && { label: error, className: 'text-error' })}
      />
    </>
  );
}
