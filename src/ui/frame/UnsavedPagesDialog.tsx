import { useEffect } from 'react';
import { ConfirmDialog } from '../kit/index.ts';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { closeWindow, type UnsavedPages, useUnsavedPages } from '../store/unsavedPages.ts';
import { useText } from '../texts.ts';

/** Before panes are closed in which something typed is not saved. */
export function UnsavedPagesDialog() {
  useEffect(() => {
    const end = evu.window.onClosing(() => void closeWindow());
    return () => {
      end();
      window.onbeforeunload = null; // else nobody could close the window any more
    };
  }, []);
  const asked = useUnsavedPages((state) => state.asked);
  return asked && <Question {...asked} />;
}

function Question({ titles, answer }: UnsavedPages) {
  const t = useText();
  useSuspendNativeViews(true);
  return (
    <ConfirmDialog
      title={t('browser.question.leaves', { count: titles.length })}
      confirm={t('browser.question.leave')}
      cancel={t('browser.question.stay')}
      onConfirm={() => answer(true)}
      onClose={() => answer(false)}
    >
      <p>{t('browser.question.unsaved')}</p>
      <ul className="list-disc pl-5 text-ink">
        {titles.map((title, at) => (
          <li key={at}>{title}</li>
        ))}
      </ul>
    </ConfirmDialog>
  );
}
