import type { PageQuestion } from '@halvek/shared/domain/browserAnnotation';
import { useEffect, useRef, useState } from 'react';
import { Button } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { isFreeFor } from './pageOfPane.ts';

interface PageQuestionBarProps {
  question: PageQuestion;
  /** Resolves when the page goes on. */
  onAnswer: (accept: boolean, text?: string) => Promise<void>;
}

/** What the page asks. It lies above the page, not over it: what the question is about stays in view. */
export function PageQuestionBar({ question, onAnswer }: PageQuestionBarProps) {
  const { kind, url, text, suggestion } = question;
  const t = useText();
  const form = useRef<HTMLFormElement>(null);
  const [typed, setTyped] = useState(suggestion);
  /** Ours, about a way that the person has chosen. */
  const way =
    kind === 'leave'
      ? {
          title: t('browser.question.leaves', { count: 1 }),
          text: t('browser.question.unsaved'),
          no: t('browser.question.stay'),
          yes: t('browser.question.leave'),
        }
      : kind === 'resend'
        ? {
            title: t('browser.question.sendsAgain'),
            text: t('browser.question.repeated'),
            no: t('browser.question.cancel'),
            yes: t('browser.question.resend'),
          }
        : null;
  const isOurs = way !== null;
  const title = way?.title ?? t('browser.question.title', { page: URL.parse(url)?.host || url });

  const [focusBefore] = useState(() => document.activeElement);
  const answer = async (accept: boolean) => {
    await onAnswer(accept, kind === 'prompt' ? typed : undefined);
    // Never earlier: a page that asks the next question takes the focus, and then no key or click.
    const isFree = document.activeElement?.matches('body, .page-question *');
    if (isFree) (focusBefore as HTMLElement | null)?.focus();
  };

  useEffect(() => {
    // Nobody's keys in a terminal may answer it. But who has pressed "Back" beside the page is asked there.
    const pane = form.current!.parentElement!;
    if (!isFreeFor(pane) && !(isOurs && pane.contains(document.activeElement))) return;
    form.current!.querySelector<HTMLElement>(isOurs ? 'button' : 'input, [type=submit]')!.focus();
  }, [isOurs]);

  return (
    <form
      ref={form}
      className="page-question"
      role="alertdialog"
      aria-label={title}
      onSubmit={(event) => {
        event.preventDefault();
        void answer(true);
      }}
      onKeyDown={(event) => event.key === 'Escape' && void answer(false)}
    >
      <h3 className="cut">{title}</h3>
      <p>{way?.text ?? text}</p>
      {kind === 'prompt' && (
        <input className="input" aria-label={text} value={typed} onChange={(event) => setTyped(event.target.value)} />
      )}
      <footer>
        {kind !== 'alert' && (
          <Button size="xs" variant="outline" onClick={() => void answer(false)}>
            {way?.no ?? t('browser.question.cancel')}
          </Button>
        )}
        <Button size="xs" variant="primary" type="submit">
          {way?.yes ?? t('browser.question.ok')}
        </Button>
      </footer>
    </form>
  );
}
