import type { titlebar as en } from '../en/titlebar.ts';
import type { Translation } from '../translation.ts';

export const titlebar: Translation<typeof en> = {
  minimize: 'Minimizar',
  maximize: 'Maximizar',
  close: 'Fechar',
};
