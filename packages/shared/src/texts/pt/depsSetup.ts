import type { depsSetup as en } from '../en/depsSetup.ts';
import type { Translation } from '../translation.ts';

export const depsSetup: Translation<typeof en> = {
  title: 'Configurar dependências',
  subtitle:
    'O Halvek precisa de pelo menos um CLI de IA para rodar o maestro, e do Playwright para os fluxos de teste automatizados.',
  cliSectionTitle: 'CLIs de IA',
  cliHint: 'Escolha pelo menos um CLI para o maestro usar.',
  installed: 'Instalado',
  notInstalled: 'Não instalado',
  playwrightTitle: 'Playwright (testes automatizados)',
  playwrightHint: 'Instalado automaticamente — necessário para os fluxos de teste end-to-end.',
  detecting: 'Detectando…',
  install: 'Instalar',
  installing: 'Instalando…',
  continue: 'Continuar',
  skip: 'Pular por enquanto',
  needOne: 'Selecione pelo menos um CLI.',
  errorPrefix: 'Falha',
  manualHint: 'Instale manualmente:',
  done: 'Pronto',
  incomplete: 'Nem tudo foi instalado',
};
