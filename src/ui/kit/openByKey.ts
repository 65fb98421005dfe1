import type { KeyboardEvent } from 'react';

/** For a list whose choice acts at once, an `act-select`: keys that would choose while it is closed open it instead. */
export const openByKey = (event: KeyboardEvent<HTMLSelectElement>): void => {
  const { key, ctrlKey, altKey, metaKey, target, currentTarget } = event;
  const isOpen = target !== currentTarget; // an option has the focus
  if (isOpen || ctrlKey || altKey || metaKey || !/^(Arrow\w+|Page\w+|Home|End|\S)$/.test(key)) return;
  event.preventDefault();
  currentTarget.showPicker();
};
