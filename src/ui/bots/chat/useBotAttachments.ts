import {
  type BotMessageAttachment,
  MAX_BOT_ATTACHMENT_BYTES,
  MAX_BOT_ATTACHMENTS,
} from '@halvek/shared/domain/bot/conversation';
import { own } from '@halvek/shared/values';
import { ipcCode } from '../../kit/index.ts';
import { toBase64 } from '../../voice/attachments.ts';
import { type AppState, useApp } from '../../store/app.ts';
import { EMPTY_TRAY, type PendingAttachment, type Tray, useBots, useFailedSends } from '../store/bots.ts';
import { discardUpload } from '../store/threads.ts';
import { currentText } from '../texts.ts';

export const MAX_ATTACHMENT_MB = MAX_BOT_ATTACHMENT_BYTES / 1024 ** 2;

const REFUSAL_KEYS = {
  'bots/attachment-too-big': 'tooBig',
  'bots/attachment-too-many': 'tooMany',
  'bots/attachment-empty': 'empty',
  'bots/attachment-gone': 'gone',
  'bots/attachment-invalid': 'unsupported',
} as const;

const displayName = ({ name, type }: File) =>
  name || `pasted-${Date.now()}.${/\/([a-z\d]+)/i.exec(type)?.[1] ?? 'bin'}`;

/** The files of messages that were refused before a restart: they go out with those. */
const ofUnsent = new Set(
  Object.values(useFailedSends.getState()).flatMap((all = []) =>
    all.flatMap(({ attachments = [] }) => attachments.map(({ id }) => id)),
  ),
);

/** Before this page has changed anything there: what was attached before a restart. */
const keptTray = (kept: readonly BotMessageAttachment[] = []): Tray => ({
  files: kept.flatMap((attachment) =>
    ofUnsent.has(attachment.id) ? [] : { key: attachment.id, name: attachment.name, attachment },
  ),
  error: null,
});
const keptIn = (conversationId: string | undefined) => (state: AppState) =>
  state.botConversations.find(({ id }) => id === conversationId)?.draftAttachments;
const trayOf = (conversationId: string): Tray =>
  useBots.getState().trays[conversationId] ?? keptTray(keptIn(conversationId)(useApp.getState()));
const setTray = (conversationId: string, patch: Partial<Tray>) =>
  useBots.setState(({ trays }) => ({
    trays: { ...trays, [conversationId]: { ...trayOf(conversationId), ...patch } },
  }));

const refuse = (
  conversationId: string,
  why: (typeof REFUSAL_KEYS)[keyof typeof REFUSAL_KEYS] | 'failed',
  name: string,
) => {
  const max = why === 'tooBig' ? MAX_ATTACHMENT_MB : MAX_BOT_ATTACHMENTS;
  setTray(conversationId, { error: currentText()(`bots.chat.attachment.${why}`, { name, max }) });
};

/** It goes on while another screen shows. */
const upload = async (conversationId: string, file: File, name: string) => {
  const key = crypto.randomUUID();
  const isWanted = () => trayOf(conversationId).files.some((entry) => entry.key === key);
  const replace = (...by: PendingAttachment[]) =>
    setTray(conversationId, {
      files: trayOf(conversationId).files.flatMap((entry) => (entry.key === key ? by : [entry])),
    });
  setTray(conversationId, { files: [...trayOf(conversationId).files, { key, name }] });
  try {
    const { attachment } = await evu.bots.attachmentUpload(conversationId, name, await toBase64(file));
    if (isWanted()) replace({ key, name: attachment.name, attachment });
    else discardUpload(conversationId, attachment);
  } catch (failure) {
    if (!isWanted()) return;
    replace();
    refuse(conversationId, own(REFUSAL_KEYS, ipcCode(failure)) ?? 'failed', name);
  }
};

/**
 * The files of the message that is being written. Each is uploaded at once, and deleted when it is no longer wanted. They
 * stay with the message's text.
 */
export const useBotAttachments = (conversationId: string | undefined) => {
  const kept = useApp(keptIn(conversationId));
  const { files: pending, error } = useBots((state) => state.trays[conversationId ?? '']) ?? keptTray(kept);
  return {
    pending,
    error,
    uploading: pending.some(({ attachment }) => !attachment),
    ready: pending.flatMap(({ attachment }) => attachment ?? []),
    add: (files: Iterable<File>) => {
      if (!conversationId) return;
      setTray(conversationId, { error: null });
      for (const file of files) {
        const name = displayName(file);
        if (trayOf(conversationId).files.length >= MAX_BOT_ATTACHMENTS) return refuse(conversationId, 'tooMany', name);
        if (file.size > MAX_BOT_ATTACHMENT_BYTES) refuse(conversationId, 'tooBig', name);
        else void upload(conversationId, file, name);
      }
    },
    remove: (key: string) => {
      if (!conversationId) return;
      const { files } = trayOf(conversationId);
      const attachment = files.find((entry) => entry.key === key)?.attachment;
      if (attachment) discardUpload(conversationId, attachment);
      setTray(conversationId, { files: files.filter((entry) => entry.key !== key), error: null });
    },
    /** After a send: the files belong to the message now. */
    reset: () => {
      if (conversationId) setTray(conversationId, EMPTY_TRAY);
    },
  };
};
