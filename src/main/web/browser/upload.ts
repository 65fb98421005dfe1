import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import { WebSessionError } from '../../state/core/errors.ts';
import { click, type Progress, step } from './act.ts';
import { WebClickSentError } from './refusals.ts';
import type { Visit } from './scan.ts';

const FILE_CHOOSER_WAIT_MS = 5000;

export interface WebUpload {
  /** A position in the page. */
  index: number;
  files: string[];
  /** Keeps a frame of somebody else from catching the file. */
  frameOk: (url: string) => boolean;
}

/** Clicks what opens a file chooser, which is decided before the click, and hands that the files. */
export const performUpload = async (visit: Visit, { index, files, frameOk }: WebUpload, progress: Progress) => {
  await step(visit, 'picker', index);
  const trigger = () => click(visit, index, progress);
  const outcome = await visit.pane.page().offerFiles({
    files,
    frameOk,
    trigger,
    waitMs: FILE_CHOOSER_WAIT_MS,
    signal: visit.signal,
  });
  if (outcome === 'given') return;
  throw new WebClickSentError(
    CODES.NOT_ACTIONABLE,
    outcome === 'foreign-frame'
      ? 'The click WAS sent and opened a file picker inside a part of the page that belongs to another site, so the file was NOT given to it.'
      : `The click on element ${index} WAS sent, but it did not open a file picker, so nothing was attached. Read the page again before anything else: that click may have done whatever the element does.`,
  );
};

/** Whatever fails after the click, the bot must know of the click. */
export const afterClick = (error: unknown): WebClickSentError =>
  error instanceof WebClickSentError
    ? error
    : new WebClickSentError(
        error instanceof WebSessionError ? error.code : CODES.NOT_ACTIONABLE,
        'The click WAS sent, but the upload did not finish cleanly. Read the page again to see what the click did and whether the image is there.',
      );
