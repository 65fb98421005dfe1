import type { depsSetup as en } from '../en/depsSetup.ts';
import type { Translation } from '../translation.ts';

export const depsSetup: Translation<typeof en> = {
  title: 'Set up dependencies',
  subtitle:
    'O Halvek precisa de pelo menos um CLI de IA para rodar o maestro, e do Playwright para os fluxos de teste automatizados.',
  cliSectionTitle: 'AI CLIs',
  cliHint: 'Escolha pelo menos um CLI para o maestro usar.',
  installed: 'Installed',
  notInstalled: 'Not installed',
  playwrightTitle: 'Playwright (automated testing)',
  playwrightHint: 'Instalado automaticamente — necessário para os fluxos de teste end-to-end.',
  detecting: 'Detecting…',
  install: 'Install',
  installing: 'Installing…',
  continue: 'Continue',
  skip: 'Skip for now',
  needOne: 'Selecione pelo menos um CLI.',
  errorPrefix: 'Falha',
  manualHint: 'Instale manualmente:',
  done: 'Done',
};
