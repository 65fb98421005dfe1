import { webSessions } from '../../texts/en/webSessions.ts';

type Leaf = keyof typeof webSessions.error;

/** The text under `webSessions.error` that explains a refusal's code. */
export const webRefusalLeaf = (code: string): Leaf => {
  const leaf = /^web\/(.+)/.exec(code)?.[1]?.replace(/-([a-z])/g, (_, letter: string) => letter.toUpperCase());
  return leaf && Object.hasOwn(webSessions.error, leaf) ? (leaf as Leaf) : 'generic';
};
