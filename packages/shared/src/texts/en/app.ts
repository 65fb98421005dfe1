export const app = {
  name: 'Halvek',
  tagline: 'A room full of agents, working on your project',
} as const;
