import type { common as en } from '../en/common.ts';
import type { Translation } from '../translation.ts';

export const common: Translation<typeof en> = {
  close: 'Fechar',
  back: 'Voltar',
  loading: 'Carregando…',
  error: 'Algo deu errado',
  retry: 'Tentar de novo',
  session: 'sessão',
  mission: 'missão',
  in: 'entrada',
  out: 'saída',
};
