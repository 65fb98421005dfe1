import type { common as en } from '../en/common.ts';
import type { Translation } from '../translation.ts';

export const common: Translation<typeof en> = {
  close: 'Close',
  back: 'Back',
  loading: 'Loading…',
  error: 'Algo deu errado',
  retry: 'Retry',
  session: 'sessão',
  mission: 'missão',
  in: 'in',
  out: 'out',
};
