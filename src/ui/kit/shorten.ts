import { cutText } from '@halvek/shared/values';

/** For drawings, which cannot cut a text by themselves. */
export const shorten = (text: string, max: number): string =>
  text.length > max ? `${cutText(text, max - 1).trimEnd()}…` : text;
