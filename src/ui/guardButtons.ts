/**
 * Nobody presses a button that they have not seen.
 *
 * - The first press of a double click may close a pane, answer a question or remove a row. Its second one then meets the
 *   button that has come into that place. One that stays where it was can be pressed fast.
 * - A held Enter key would press again and again, and so confirm what the first press has asked.
 */
export const guardButtons = (): void => {
  let pressed: Element | null = null;
  const buttonOf = ({ target }: Event) => (target as Element).closest('button');
  const guardClick = (event: MouseEvent) => {
    const button = buttonOf(event);
    if (event.detail === 1) pressed = button;
    else if (event.detail > 1 && button && button !== pressed) {
      event.preventDefault(); // or it would send its form
      event.stopPropagation();
    }
  };
  const guardKey = (event: KeyboardEvent) => {
    if (event.repeat && event.key === 'Enter' && buttonOf(event)) event.preventDefault();
  };
  addEventListener('click', guardClick, { capture: true });
  addEventListener('keydown', guardKey, { capture: true });
};
