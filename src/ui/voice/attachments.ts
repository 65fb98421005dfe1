import { type Attachment, MAX_ATTACHMENT_BYTES } from '@halvek/shared/domain/attachment';
import { type ClipboardEvent, type DragEvent, useState } from 'react';
import { useDraftFiles } from '../store/drafts.ts';
import { currentText } from '../texts.ts';

export const MAX_MB = MAX_ATTACHMENT_BYTES / (1024 * 1024);

/** The file's name; a pasted picture without one gets a name from the time. */
export const displayName = (file: File): string => {
  if (file.name) return file.name;
  const extension = /\/([a-z0-9]+)/i.exec(file.type)?.[1] ?? 'bin';
  return `colado-${Date.now()}.${extension}`;
};

export const toBase64 = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve((reader.result as string).replace(/^[^,]*,/, ''));
    reader.onerror = () => reject(reader.error ?? new Error('leitura falhou'));
    reader.readAsDataURL(file);
  });

const NONE: Attachment[] = [];

/**
 * The files of a message that is being written: picked, pasted or dropped. The main process keeps a copy of each. They stay
 * with the message's text, which has the same `draftId`.
 */
export const useAttachments = (missionId: string | undefined, draftId: string) => {
  const files = useDraftFiles((drafts) => drafts[draftId]) ?? NONE;
  const setFiles = (change: (list: Attachment[]) => Attachment[]) =>
    useDraftFiles.setState((drafts) => ({ [draftId]: change(drafts[draftId] ?? NONE) }));
  const [error, setError] = useState<string | null>(null);
  const add = (added: Attachment[]) => setFiles((list) => [...list, ...added]);

  const pick = async () => {
    setError(null);
    try {
      add((await evu.attachment.pick(missionId)).files);
    } catch {
      setError(currentText()('attachments.failed'));
    }
  };

  /** One after the other, so that they keep their order. */
  const save = async (dropped: File[]) => {
    setError(null);
    for (const file of dropped) {
      const name = displayName(file);
      if (file.size > MAX_ATTACHMENT_BYTES) {
        setError(currentText()('attachments.tooBig', { name, max: MAX_MB }));
        continue;
      }
      try {
        add([await evu.attachment.saveData(name, await toBase64(file), missionId)]);
      } catch (failure) {
        setError((failure instanceof Error && failure.message) || currentText()('attachments.failed'));
      }
    }
  };

  const take = (event: ClipboardEvent | DragEvent, data: DataTransfer | null) => {
    const dropped = [...(data?.files ?? [])];
    if (dropped.length === 0) return;
    event.preventDefault();
    void save(dropped);
  };

  return {
    files,
    error,
    pick,
    remove: (path: string) => {
      setFiles((list) => list.filter((file) => file.path !== path));
      setError(null);
    },
    clear: () => {
      setFiles(() => NONE);
      setError(null);
    },
    onPaste: (event: ClipboardEvent) => take(event, event.clipboardData),
    onDragOver: (event: DragEvent) => event.preventDefault(), // or nothing could be dropped here
    onDrop: (event: DragEvent) => take(event, event.dataTransfer),
  };
};
