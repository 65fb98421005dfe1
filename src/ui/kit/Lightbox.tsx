import { ChevronLeft, ChevronRight, X } from 'lucide-react';
import { type ComponentProps, useEffect, useRef } from 'react';
import { useSuspendNativeViews } from '../store/nativeViews.ts';
import { useText } from '../texts.ts';
import { IconButton } from './IconButton.tsx';
import { Overlay } from './Overlay.tsx';
import { useDismiss } from './useDismiss.ts';

interface LightboxProps extends ComponentProps<'img'> {
  onClose: () => void;
  /** For one of several: -1 and 1, by buttons and arrow keys. */
  onStep?: ((step: number) => void) | undefined;
}

/** One picture over the whole window, below a head of `children`; a press on it and Escape close it. */
export function Lightbox({ onClose, onStep, children, ...image }: LightboxProps) {
  const t = useText();
  const view = useRef<HTMLDivElement>(null);
  useSuspendNativeViews(true);
  useDismiss(view, true, onClose);
  useEffect(() => {
    const onKeyDown = ({ key }: KeyboardEvent) => {
      if (key === 'ArrowLeft' || key === 'ArrowRight') onStep?.(key === 'ArrowLeft' ? -1 : 1);
    };
    addEventListener('keydown', onKeyDown, { capture: true });
    return () => removeEventListener('keydown', onKeyDown, { capture: true });
  }, [onStep]);
  return (
    <Overlay>
      <div ref={view}>
        <button type="button" className="lightbox" aria-label={t('common.close')} onClick={onClose}>
          <img alt="" {...image} />
        </button>
        {children && (
          <header className="lightbox-head row">
            {children}
            {onStep && (
              <>
                <IconButton label={t('common.previousPicture')} onClick={() => onStep(-1)}>
                  <ChevronLeft className="icon" />
                </IconButton>
                <IconButton label={t('common.nextPicture')} onClick={() => onStep(1)}>
                  <ChevronRight className="icon" />
                </IconButton>
              </>
            )}
            <IconButton label={t('common.close')} onClick={onClose}>
              <X className="icon" />
            </IconButton>
          </header>
        )}
      </div>
    </Overlay>
  );
}
