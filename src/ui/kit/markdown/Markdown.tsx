import { memo, useEffect, useState } from 'react';
import type { MarkdownProps } from './Rendered.tsx';

let library: typeof import('./Rendered.tsx') | undefined;

/** The first screen does not wait for the library; it is loaded soon after. */
export const loadMarkdown = async () => (library = await import('./Rendered.tsx'));

/** What agents write. HTML in it stays text. */
export const Markdown = memo(function Markdown(props: MarkdownProps) {
  const [loaded, setLoaded] = useState(library);
  useEffect(() => {
    if (!loaded) void loadMarkdown().then(setLoaded);
  }, [loaded]);
  return loaded ? <loaded.Rendered {...props} /> : <p className="whitespace-pre-wrap">{props.text}</p>;
});
