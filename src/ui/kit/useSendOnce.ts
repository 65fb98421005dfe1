import { useState } from 'react';
import { createSendQueue } from './sendQueue.ts';

/**
 * Sends a field's text when Enter is pressed, and what is on its way only once. When `send` resolves to true, exactly
 * what was sent leaves the field; on a refusal or failure everything stays, and a failure goes on to the caller.
 */
export const useSendOnce = (
  text: string,
  setText: (change: (text: string) => string) => void,
  send: (text: string) => Promise<boolean>,
): { submit: () => Promise<void>; sending: boolean } => {
  const [queue] = useState(createSendQueue);
  const [underway, setUnderway] = useState(0);
  const submit = async () => {
    const part = queue.take(text);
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
  return { submit, sending: underway > 0 };
};
