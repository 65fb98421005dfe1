import type { tasks as en } from '../en/tasks.ts';
import type { Translation } from '../translation.ts';

export const tasks: Translation<typeof en> = {
  pending: 'pendente',
  running: 'rodando',
  blocked: 'bloqueada',
  done: 'concluída',
  failed: 'falhou',
  unassigned: 'sem pane',
};
