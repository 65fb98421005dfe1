import type { marketplace as en } from '../en/marketplace.ts';
import type { Translation } from '../translation.ts';

export const marketplace: Translation<typeof en> = {
  title: 'Squads, skills e recipes',
  subtitle: 'Um clique instala. Zero YAML, zero configuração de CLI.',
  squads: 'Squads',
  skills: 'Skills',
  recipes: 'Recipes',
  install: 'Instalar',
  installed: 'Instalado',
  activate: 'Ativar',
  tier: {
    free: 'FREE',
    pro: 'PRO',
    ultra: 'ULTRA',
  },
};
