import { z } from 'zod';
import {
  BrowserAnnotateSendResult,
  BrowserAnnotateState,
  BrowserAnnotateTarget,
  BrowserRect,
  MAX_BROWSER_ANNOTATE_NOTE,
  MAX_BROWSER_ANNOTATION_COMMENT,
} from '../../domain/browserAnnotation.ts';
import { PageDownloadAction } from '../../domain/pageDownload.ts';
import { text, trimmedText } from '../../schema.ts';
import { channel } from '../channel.ts';
import { PaneIdInput } from '../records.ts';

const PinInput = z.object({ paneId: z.string(), id: z.string() });

export const browserChannels = {
  'browser:bounds': channel(
    PaneIdInput.extend({ ...BrowserRect.shape, visible: z.boolean() }),
    z.object({ ok: z.boolean() }),
  ),
  'browser:state': channel(PaneIdInput, BrowserAnnotateState),
  'browser:navigate': channel(
    z.object({ paneId: z.string(), url: trimmedText(1, 8192) }),
    z.object({ ok: z.boolean(), url: z.string().optional(), message: z.string().optional() }),
  ),
  'browser:history': channel(
    z.object({ paneId: z.string(), action: z.enum(['back', 'forward', 'reload']) }),
    z.object({ ok: z.boolean() }),
  ),
  'browser:answer': channel(
    z.object({ paneId: z.string(), questionId: z.int(), accept: z.boolean(), text: z.string().optional() }),
    z.object({ ok: z.boolean() }),
  ),
  'browser:download': channel(
    z.object({ paneId: z.string(), id: z.string(), action: PageDownloadAction }),
    z.object({ ok: z.boolean() }),
  ),
  /** The titles of those with unsaved text, and the names of all files that are still being saved. */
  'browser:unsaved': channel(
    z.object({ paneIds: z.array(z.string()) }),
    z.object({ titles: z.array(z.string()), downloads: z.array(z.string()) }),
  ),
  'browser:annotate:setMode': channel(z.object({ paneId: z.string(), enabled: z.boolean() }), BrowserAnnotateState),
  'browser:annotate:update': channel(
    PinInput.extend({ comment: text(MAX_BROWSER_ANNOTATION_COMMENT) }),
    BrowserAnnotateState,
  ),
  'browser:annotate:remove': channel(PinInput, BrowserAnnotateState),
  'browser:annotate:clear': channel(PaneIdInput, BrowserAnnotateState),
  'browser:annotate:send': channel(
    z.object({
      paneId: z.string(),
      note: text(MAX_BROWSER_ANNOTATE_NOTE).optional(),
      target: BrowserAnnotateTarget,
    }),
    BrowserAnnotateSendResult,
  ),
  'browser:openApp': channel(
    z.object({ workspaceId: z.string(), missionId: z.string().nullable().optional() }),
    z.object({ paneId: z.string(), url: z.string() }),
  ),
};
