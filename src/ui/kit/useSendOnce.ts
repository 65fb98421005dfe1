import { useState } from 'react';
import { createSendQueue } from './sendQueue.ts';

/** Where a draft outlives its field, so does what of it is on its way. */
const queues = new Map<string, ReturnType<typeof createSendQueue>>();
const queueOf = (draftId: string) => {
  const queue = queues.get(draftId) ?? createSendQueue();
  queues.set(draftId, queue);
  return queue;
};

/**
 * Sends a field's text when Enter is pressed, and what is on its way only once. When `send` resolves to true, exactly
 * what was sent leaves the field; on a refusal or failure everything stays, and a failure goes on to the caller. All fields
 * of one `draftId` count as one.
 */
export const useSendOnce = (
  text: string,
  setText: (change: (text: string) => string) => void,
  send: (text: string) => Promise<boolean>,
  draftId?: string,
  mayBeBlank = false,
): { submit: () => Promise<void>; sending: boolean; unsent: (text: string) => string } => {
  const [ownQueue] = useState(createSendQueue);
  const queue = draftId === undefined ? ownQueue : queueOf(draftId);
  const [underway, setUnderway] = useState(0);
  const submit = async () => {
    const part = queue.take(text, mayBeBlank);
    if (part === null) return;
    setUnderway((count) => count + 1);
    let accepted = false;
    try {
      accepted = await send(part);
    } finally {
      const remove = queue.settle(part);
      if (accepted) setText(remove);
      setUnderway((count) => count - 1);
    }
  };
  return { submit, sending: underway > 0, unsent: queue.unsent };
};
