import type { modelSetup as en } from '../en/modelSetup.ts';
import type { Translation } from '../translation.ts';

export const modelSetup: Translation<typeof en> = {
  title: "Pick the maestro's default model",
  subtitle:
    'Escolha o modelo que planeja e delega suas missões. Pule para manter o default de cada CLI — nada é pré-selecionado por você.',
  detecting: 'Detecting installed CLIs…',
  notInstalled: 'Não instalado',
  needsSetup: 'Precisa da configuração inicial',
  confirm: 'Use this model',
  skip: 'Pular — manter o default do CLI',
};
