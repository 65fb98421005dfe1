import type { UpdateStatus } from '@halvek/shared/domain/appUpdate';
import { useEffect, useState } from 'react';
import { mayEndApp } from '../../store/unsavedPages.ts';
import { type LiveWork, useLiveWork } from './liveWork.ts';

/** The updater's status as its pushes tell it, and what replaces it with an answer of our own. */
export const useUpdateStatus = (): [UpdateStatus | null, (status: UpdateStatus) => void] => {
  const [status, setStatus] = useState<UpdateStatus | null>(null);
  useEffect(() => {
    let isShown = true;
    const end = evu.update.onChanged(setStatus);
    evu.update.getStatus().then(
      (first) => isShown && setStatus(first),
      () => {}, // a push may still come
    );
    return () => {
      isShown = false;
      end();
    };
  }, []);
  return [status, setStatus];
};

export interface UpdateActions {
  busy: boolean;
  confirmOpen: boolean;
  liveWork: LiveWork;
  startDownload: () => Promise<void>;
  /** Restarts into the new version; asks first when that would interrupt something. */
  requestInstall: () => void;
  confirmInstall: () => Promise<void>;
  cancelConfirm: () => void;
}

/** How it goes on comes with the pushes, also when something fails. */
export const useUpdateActions = (apply: (status: UpdateStatus) => void): UpdateActions => {
  const [busy, setBusy] = useState(false);
  const [confirmOpen, setConfirmOpen] = useState(false);
  const liveWork = useLiveWork();

  const run = async (request: () => Promise<unknown>) => {
    setBusy(true);
    await request().catch((error: unknown) => console.error(error));
    setBusy(false);
  };
  const confirmInstall = () => {
    setConfirmOpen(false);
    return run(async () => (await mayEndApp()) && evu.update.install());
  };
  return {
    busy,
    confirmOpen,
    liveWork,
    startDownload: () => run(async () => apply(await evu.update.download())),
    requestInstall: () => {
      if (liveWork.panes > 0 || liveWork.missions > 0) setConfirmOpen(true);
      else void confirmInstall();
    },
    confirmInstall,
    cancelConfirm: () => setConfirmOpen(false),
  };
};

const ignore = () => {}; // there is nothing to say: no browser opened

export const openDownloadPage = (): void => void evu.update.openDownload().catch(ignore);
export const openReleaseNotes = (): void => void evu.update.openReleaseNotes().catch(ignore);
