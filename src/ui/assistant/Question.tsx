import { type MouseEvent, useState } from 'react';
import { Button, useAction } from '../kit/index.ts';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { useHalvek } from './store.ts';
import { useText } from './texts.ts';

/** What an agent wants done is asked here too, in the app's own words, so that it can be seen and answered by hand. */
export function Question() {
  const t = useText();
  const question = useHalvek((state) => state.question);
  const { busy, run } = useAction();
  const [failure, setFailure] = useState('');
  /** The second click of a double click may meet the next question, which nobody has read. */
  const answer = (isYes: boolean, { detail: clicks }: MouseEvent) =>
    clicks < 2 &&
    run(async () => {
      const { ok, say } = await evu.halvek.answer({ isYes });
      setFailure(ok ? '' : say);
    });
  const text = question ?? failure; // an answer that could not be carried out says so
  useSuspendNativeViews(text !== '');
  if (!text) return null;
  return (
    <section className="toast halvek-question" role="alertdialog" aria-label={text}>
      <p key={text} className="wrap-anywhere">
        {text}
      </p>
      <div className="row justify-end">
        {question === null ? (
          <Button onClick={() => setFailure('')}>{t('common.close')}</Button>
        ) : (
          <>
            <Button disabled={busy} onClick={(event) => answer(false, event)}>
              {t('halvek.cancel')}
            </Button>
            <Button variant="primary" disabled={busy} onClick={(event) => answer(true, event)}>
              {t('halvek.confirm')}
            </Button>
          </>
        )}
      </div>
    </section>
  );
}
