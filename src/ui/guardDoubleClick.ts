/**
 * The first press of a double click may close a pane, answer a question or remove a row. Its second one then meets the
 * button that has come into that place, which nobody has seen. One that stays where it was can be pressed fast.
 */
export const guardDoubleClick = (): void => {
  let pressed: Element | null = null;
  const guard = (event: MouseEvent) => {
    const button = (event.target as Element).closest('button');
    if (event.detail < 2) pressed = button;
    else if (button && button !== pressed) {
      event.preventDefault(); // or it would send its form
      event.stopPropagation();
    }
  };
  addEventListener('click', guard, { capture: true });
};
