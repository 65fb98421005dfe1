import { useEffect, useState } from 'react';

/** A picture of a conversation, as a data URL: undefined while it loads, null when it is gone. */
export const useStoredImage = (conversationId: string, imageId: string): string | null | undefined => {
  const [read, setRead] = useState<{ imageId: string; src: string | null }>();
  useEffect(() => {
    let isWanted = true;
    void evu.bots
      .imageRead(conversationId, imageId)
      .catch(() => null)
      .then((image) => isWanted && setRead({ imageId, src: image?.dataUrl ?? null }));
    return () => {
      isWanted = false;
    };
  }, [conversationId, imageId]);
  return read?.imageId === imageId ? read.src : undefined;
};
