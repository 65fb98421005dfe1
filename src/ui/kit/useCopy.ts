import { useEffect, useState } from 'react';

const COPIED_MS = 1500;

/** Copies a text; `isCopied` confirms that for a moment. */
export const useCopy = (): { isCopied: boolean; copy: (text: string) => void } => {
  const [isCopied, setCopied] = useState(false);
  useEffect(() => {
    if (!isCopied) return;
    const timer = setTimeout(() => setCopied(false), COPIED_MS);
    return () => clearTimeout(timer);
  }, [isCopied]);
  const copy = (text: string) => {
    navigator.clipboard.writeText(text).then(
      () => setCopied(true),
      () => {}, // only a copy is confirmed
    );
  };
  return { isCopied, copy };
};
