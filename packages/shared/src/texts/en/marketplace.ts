export const marketplace = {
  title: 'Squads, skills and recipes',
  subtitle: 'One click installs it. Zero YAML, zero CLI config.',
  squads: 'Squads',
  skills: 'Skills',
  recipes: 'Recipes',
  install: 'Install',
  installed: 'Installed',
  activate: 'Activate',
  tier: {
    free: 'FREE',
    pro: 'PRO',
    ultra: 'ULTRA',
  },
} as const;
