import type { DesktopStrip } from '@halvek/shared/ipc/pushes';
import { lazy, Suspense, useEffect, useState } from 'react';
import { apply, begin, useDesktopControl } from './store.ts';

const Bar = lazy(async () => ({ default: (await import('./Bar.tsx')).Bar }));
const Strip = lazy(async () => ({ default: (await import('./Strip.tsx')).Strip }));

/** The small window above all others, while the main process keeps it open. */
const useStripWindow = () => {
  const [opened, setOpened] = useState<Window | null>(null);
  useEffect(() => {
    const { documentPictureInPicture: source } = window as { documentPictureInPicture?: EventTarget };
    const enter = (event: Event) => {
      const small = (event as Event & { window: Window }).window;
      small.addEventListener('pagehide', () => setOpened((now) => (now === small ? null : now)));
      setOpened(small);
    };
    source?.addEventListener('enter', enter);
    return () => source?.removeEventListener('enter', enter);
  }, []);
  return opened;
};

/** Tells, on every screen and above all other windows, that a bot controls the computer. */
export function DesktopControlIndicator() {
  const isActing = useDesktopControl(({ runs }) => runs.size > 0);
  const [strip, setStrip] = useState<DesktopStrip | null>(null);
  const stripWindow = useStripWindow();
  useEffect(() => evu.bots.onEvent(apply), []);
  useEffect(
    () =>
      evu.bots.onDesktopStrip((shown) => {
        setStrip(shown);
        begin(shown);
      }),
    [],
  );
  return (
    <>
      <Suspense>{isActing && <Bar />}</Suspense>
      <Suspense>{strip && stripWindow && <Strip strip={strip} into={stripWindow} />}</Suspense>
    </>
  );
}
