import type { marketplace as en } from '../en/marketplace.ts';
import type { Translation } from '../translation.ts';

export const marketplace: Translation<typeof en> = {
  title: 'Squads, skills e recipes',
  subtitle: 'O que está instalado está pronto para usar. Zero YAML, zero configuração de CLI.',
  squads: 'Squads',
  skills: 'Skills',
  recipes: 'Recipes',
  installed: 'Instalado',
  source: {
    builtin: 'incluída',
    marketplace: 'marketplace',
    generated: 'gerada',
  },
  activate: 'Ativar',
  tier: {
    free: 'FREE',
    pro: 'PRO',
    ultra: 'ULTRA',
  },
};
