import type { Terminal } from '@xterm/xterm';
import { openLink } from '../../kit/index.ts';
import { createWebLinks } from './emulator.ts';
import { DOUBLE_CLICK_MS } from './markedText.ts';

/** A hand moves so far while it clicks. */
const CLICK_PX = 4;

/**
 * Opens the link that is clicked on. Who marks it, by a double click or by dragging, wants to copy it: opening uses up a login
 * link that is good for one time. For a terminal that was opened.
 */
export const followLinks = (terminal: Terminal): void => {
  const element = terminal.element!;
  let [x, y, clicks] = [0, 0, 0];
  let opening: ReturnType<typeof setTimeout> | undefined;
  const press = (event: MouseEvent) => {
    [x, y, clicks] = [event.clientX, event.clientY, event.detail];
    if (clicks > 1) clearTimeout(opening);
  };
  const follow = ({ button, clientX, clientY }: MouseEvent, url: string) => {
    const isClick = button === 0 && clicks === 1 && Math.hypot(clientX - x, clientY - y) < CLICK_PX;
    if (isClick) opening = setTimeout(() => openLink(url), DOUBLE_CLICK_MS);
  };
  element.addEventListener('mousedown', press, { capture: true }); // programs with a mouse of their own keep the press
  terminal.loadAddon(createWebLinks(follow));
  // Links that a program sets itself: their text can name another place than the one that they lead to.
  const tell = (target: string) => (element.title = target);
  terminal.options.linkHandler = {
    activate: follow,
    hover: (_, url) => tell(url),
    leave: () => tell(''),
  };
};
