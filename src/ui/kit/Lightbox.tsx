import { type ComponentProps, useRef } from 'react';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { useText } from '../texts.ts';
import { Overlay } from './Overlay.tsx';
import { useDismiss } from './useDismiss.ts';

/** One picture over the whole window; any press and Escape close it. */
export function Lightbox({ onClose, ...image }: ComponentProps<'img'> & { onClose: () => void }) {
  const t = useText();
  const view = useRef<HTMLButtonElement>(null);
  useSuspendNativeViews(true);
  useDismiss(view, true, onClose);
  return (
    <Overlay>
      <button ref={view} type="button" className="lightbox" aria-label={t('common.close')} onClick={onClose}>
        <img alt="" {...image} />
      </button>
    </Overlay>
  );
}
