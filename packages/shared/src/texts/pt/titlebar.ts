import type { titlebar as en } from '../en/titlebar.ts';
import type { Translation } from '../translation.ts';

export const titlebar: Translation<typeof en> = {
  minimize: 'Minimize',
  maximize: 'Maximize',
  close: 'Close',
};
