import type { attachments as en } from '../en/attachments.ts';
import type { Translation } from '../translation.ts';

export const attachments: Translation<typeof en> = {
  attach: 'Anexar arquivos',
  remove: 'Remover anexo',
  tooBig: '"{{name}}" passa do limite de {{max}} MB por anexo.',
  failed: 'Não deu para anexar o arquivo — tente de novo.',
};
