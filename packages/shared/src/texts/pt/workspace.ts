import type { workspace as en } from '../en/workspace.ts';
import type { Translation } from '../translation.ts';

export const workspace: Translation<typeof en> = {
  open: 'Abrir uma pasta',
  containerTitle: 'Esta pasta contém projetos',
  containerHint: 'Escolha em qual projeto você quer trabalhar — missões, worktrees e panes são por projeto.',
  openAnyway: 'Abrir esta pasta mesmo assim',
};
