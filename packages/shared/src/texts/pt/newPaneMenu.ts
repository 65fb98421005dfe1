import type { newPaneMenu as en } from '../en/newPaneMenu.ts';
import type { Translation } from '../translation.ts';

export const newPaneMenu: Translation<typeof en> = {
  open: 'Choose CLI and model for the new pane',
  title: 'New pane in…',
  detecting: 'Detecting the CLIs on this computer…',
  noClis: 'Nenhum CLI de agente instalado e pronto. Configure um nos Ajustes.',
  default: 'default',
  shell: 'Terminal (shell)',
  manage: 'Manage CLIs and accounts…',
  tier: {
    frontier: 'fronteira',
    standard: 'dia a dia',
    fast: 'rápido',
  },
};
