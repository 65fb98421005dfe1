import type { common as en } from '../en/common.ts';
import type { Translation } from '../translation.ts';

export const common: Translation<typeof en> = {
  close: 'Fechar',
  back: 'Voltar',
  loading: 'Carregando…',
  error: 'Algo deu errado',
  retry: 'Tentar de novo',
  previousPicture: 'Anterior',
  nextPicture: 'Próxima',
  unsaved:
    'Não foi possível salvar as mudanças; talvez o disco esteja cheio. Libere espaço e deixe o app aberto: ele tenta de novo sozinho.',
  unsavedSecrets:
    'Seu chaveiro não entregou a chave do app: chaves e tokens novos duram só até o app fechar. Desbloqueie-o, abra o Halvek Evu de novo e informe-os outra vez.',
  cancel: 'Cancelar',
  changed: 'Alterações não salvas',
  discardConfirm: 'Confirmar descarte',
  session: 'sessão',
  mission: 'missão',
  in: 'entrada',
  out: 'saída',
};
