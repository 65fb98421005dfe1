import type { ComponentProps, MouseEvent } from 'react';
import { openLink } from './openLink.ts';

/**
 * A link to the web. It opens in the person's own browser, and never takes the app off its page. Its text may come from
 * an agent and name another place, so the pointer shows the true one.
 */
export function ExternalLink({ href = '', ...props }: ComponentProps<'a'>) {
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (event.button < 2) openLink(href); // the left and the middle button
  };
  return <a {...props} href={href} title={href} target="_blank" rel="noreferrer" onClick={open} onAuxClick={open} />;
}
