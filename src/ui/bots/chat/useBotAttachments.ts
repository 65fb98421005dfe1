import {
  type BotMessageAttachment,
  MAX_BOT_ATTACHMENT_BYTES,
  MAX_BOT_ATTACHMENTS,
} from '@halvek/shared/domain/bot/conversation';
import { own } from '@halvek/shared/values';
import { useEffect, useRef, useState } from 'react';
import { ipcCode } from '../../kit/index.ts';
import { toBase64 } from '../../voice/attachments.ts';
import { currentText } from '../texts.ts';

export const MAX_ATTACHMENT_MB = MAX_BOT_ATTACHMENT_BYTES / 1024 ** 2;

export interface PendingAttachment {
  key: number;
  name: string;
  /** Once it is uploaded. */
  attachment?: BotMessageAttachment;
}

const REFUSAL_KEYS = {
  'bots/attachment-too-big': 'tooBig',
  'bots/attachment-too-many': 'tooMany',
  'bots/attachment-empty': 'empty',
  'bots/attachment-gone': 'gone',
  'bots/attachment-invalid': 'unsupported',
} as const;

const displayName = ({ name, type }: File) =>
  name || `pasted-${Date.now()}.${/\/([a-z\d]+)/i.exec(type)?.[1] ?? 'bin'}`;

/** What the main process keeps longer, it deletes by itself. */
const discard = (conversationId: string, attachment: BotMessageAttachment | undefined) => {
  if (attachment) evu.bots.attachmentDiscard(conversationId, attachment.id).catch(() => {});
};

let seq = 0;

/** The files of the message that is being written. Each is uploaded at once, and deleted when it is no longer wanted. */
export const useBotAttachments = (conversationId: string | undefined) => {
  const wanted = useRef(new Map<number, PendingAttachment>());
  const [pending, setPending] = useState<PendingAttachment[]>([]);
  const [error, setError] = useState<string | null>(null);
  const show = () => setPending([...wanted.current.values()]);
  const refuse = (why: (typeof REFUSAL_KEYS)[keyof typeof REFUSAL_KEYS] | 'failed', name: string) =>
    setError(
      currentText()(`bots.chat.attachment.${why}`, {
        name,
        max: why === 'tooBig' ? MAX_ATTACHMENT_MB : MAX_BOT_ATTACHMENTS,
      }),
    );

  useEffect(() => {
    const entries = wanted.current;
    return () => {
      if (conversationId) for (const { attachment } of entries.values()) discard(conversationId, attachment);
      entries.clear();
      setPending([]);
      setError(null);
    };
  }, [conversationId]);

  const upload = async (into: string, file: File, name: string) => {
    const key = ++seq;
    wanted.current.set(key, { key, name });
    show();
    try {
      const { attachment } = await evu.bots.attachmentUpload(into, name, await toBase64(file));
      if (wanted.current.has(key)) wanted.current.set(key, { key, name: attachment.name, attachment });
      else discard(into, attachment);
    } catch (failure) {
      if (wanted.current.delete(key)) refuse(own(REFUSAL_KEYS, ipcCode(failure)) ?? 'failed', name);
    }
    show();
  };

  return {
    pending,
    error,
    uploading: pending.some(({ attachment }) => !attachment),
    ready: pending.flatMap(({ attachment }) => attachment ?? []),
    add: (files: Iterable<File>) => {
      if (!conversationId) return;
      setError(null);
      for (const file of files) {
        const name = displayName(file);
        if (wanted.current.size >= MAX_BOT_ATTACHMENTS) return refuse('tooMany', name);
        if (file.size > MAX_BOT_ATTACHMENT_BYTES) refuse('tooBig', name);
        else void upload(conversationId, file, name);
      }
    },
    remove: (key: number) => {
      if (conversationId) discard(conversationId, wanted.current.get(key)?.attachment);
      wanted.current.delete(key);
      setError(null);
      show();
    },
    /** After a send: the files belong to the message now. */
    reset: () => {
      wanted.current.clear();
      setError(null);
      show();
    },
  };
};
