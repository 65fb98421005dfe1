/** The person at a page in a view. What `View` itself types and clicks counts as an agent's. */
import type { View } from '../../src/runtime/view.ts';
import type { Window } from '../../src/runtime/window.ts';

/** The views that this window gets from now on. */
export const viewsOf = (window: Window): View[] => {
  const views: View[] = [];
  const add = window.addView.bind(window);
  window.addView = async (options) => {
    const view = await add(options);
    views.push(view);
    return view;
  };
  return views;
};

/** Digits are pressed on the number pad. */
export const typeAsPerson = async (view: View, text: string): Promise<void> => {
  const page = await view.debug();
  await view.focus();
  for (const key of text) {
    const event = { key, ...(/\d/.test(key) && { code: `Numpad${key}`, isKeypad: true }) };
    await page.send('Input.dispatchKeyEvent', { type: 'keyDown', ...event, text: key });
    await page.send('Input.dispatchKeyEvent', { type: 'keyUp', ...event });
  }
};

export const clickAsPerson = async (view: Pick<View, 'debug'>, x: number, y: number): Promise<void> => {
  const page = await view.debug();
  for (const type of ['mousePressed', 'mouseReleased'] as const)
    await page.send('Input.dispatchMouseEvent', { type, x, y, button: 'left', clickCount: 1 });
};
