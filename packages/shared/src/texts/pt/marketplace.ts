import type { marketplace as en } from '../en/marketplace.ts';
import type { Translation } from '../translation.ts';

export const marketplace: Translation<typeof en> = {
  title: 'Squads, skills and recipes',
  subtitle: 'One click installs it. Zero YAML, zero CLI config.',
  squads: 'Squads',
  skills: 'Skills',
  recipes: 'Recipes',
  install: 'Install',
  installed: 'Installed',
  activate: 'Ativar',
  tier: {
    free: 'FREE',
    pro: 'PRO',
    ultra: 'ULTRA',
  },
};
