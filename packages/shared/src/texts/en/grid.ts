export const grid = {
  layout: 'Layout',
  focus: 'Focus',
} as const;
