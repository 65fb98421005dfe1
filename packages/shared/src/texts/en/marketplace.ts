export const marketplace = {
  title: 'Squads, skills and recipes',
  subtitle: 'What is installed is ready to use. Zero YAML, zero CLI config.',
  squads: 'Squads',
  skills: 'Skills',
  recipes: 'Recipes',
  installed: 'Installed',
  source: {
    builtin: 'builtin',
    marketplace: 'marketplace',
    generated: 'generated',
  },
  activate: 'Activate',
  tier: {
    free: 'FREE',
    pro: 'PRO',
    ultra: 'ULTRA',
  },
} as const;
