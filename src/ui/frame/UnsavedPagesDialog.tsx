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

function Question({ titles, downloads, answer }: UnsavedPages) {
  const t = useText();
  useSuspendNativeViews(true);
  return (
    <ConfirmDialog
      title={titles.length > 0 ? t('browser.question.leaves', { count: titles.length }) : t('browser.question.ends')}
      confirm={t('browser.question.leave')}
      cancel={t('browser.question.stay')}
      onConfirm={() => answer(true)}
      onClose={() => answer(false)}
    >
      <Loss text={t('browser.question.unsaved')} names={titles} />
      <Loss text={t('browser.question.downloads')} names={downloads} />
    </ConfirmDialog>
  );
}

function Loss({ text, names }: { text: string; names: string[] }) {
  if (names.length === 0) return null;
  return (
    <>
      <p>{text}</p>
      <ul className="list-disc pl-5 text-ink">
        {names.map((name, at) => (
          <li key={at}>{name}</li>
        ))}
      </ul>
    </>
  );
}
