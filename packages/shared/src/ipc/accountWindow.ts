/** Between the main process and the frame of a web account's own window, which can ask for nothing else. */
import { z } from 'zod';
import type { PageQuestion } from '../domain/browserAnnotation.ts';
import { type PageDownload, PageDownloadAction } from '../domain/pageDownload.ts';
import type { Locale } from '../texts/locale.ts';

/** Makes the UI draw that frame instead of the app. */
export const ACCOUNT_WINDOW_PAGE = '?account';

/** The reply to "accountWindow:state", and the push of that name. */
export interface AccountWindowState {
  label: string;
  /** The person is teaching a bot in it, and the label is its whole title. */
  isRecording: boolean;
  url: string;
  canGoBack: boolean;
  question: PageQuestion | null;
  downloads: readonly PageDownload[];
  locale: Locale;
}

/** What "accountWindow:place" carries. */
export const PagePlace = z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() });
/** What "accountWindow:move" carries. */
export const PageMove = z.enum(['back', 'reload']);
/** What "accountWindow:download" carries. */
export const PageDownloadRequest = z.object({ id: z.string(), action: PageDownloadAction });
/** What "accountWindow:answer" carries. */
export const PageAnswer = z.object({ questionId: z.int(), accept: z.boolean(), text: z.string().optional() });
