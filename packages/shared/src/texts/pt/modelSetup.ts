import type { modelSetup as en } from '../en/modelSetup.ts';
import type { Translation } from '../translation.ts';

export const modelSetup: Translation<typeof en> = {
  title: 'Escolha o modelo padrão do maestro',
  subtitle:
    'Escolha o modelo que planeja e delega suas missões. Pule para manter o default de cada CLI — nada é pré-selecionado por você.',
  detecting: 'Detectando os CLIs instalados…',
  notInstalled: 'Não instalado',
  needsSetup: 'Precisa da configuração inicial',
  cost: { high: 'custo alto', medium: 'custo médio', low: 'custo baixo' },
  confirm: 'Usar este modelo',
  skip: 'Pular — manter o default do CLI',
};
