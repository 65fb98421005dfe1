import type { newPaneMenu as en } from '../en/newPaneMenu.ts';
import type { Translation } from '../translation.ts';

export const newPaneMenu: Translation<typeof en> = {
  open: 'Escolher o CLI e o modelo do novo pane',
  title: 'Novo pane em…',
  detecting: 'Detectando os CLIs deste computador…',
  noClis: 'Nenhum CLI de agente instalado e pronto. Configure um nos Ajustes.',
  default: 'padrão',
  shell: 'Terminal (shell)',
  manage: 'Gerenciar CLIs e contas…',
  tier: {
    frontier: 'fronteira',
    standard: 'dia a dia',
    fast: 'rápido',
  },
};
