export const titlebar = {
  minimize: 'Minimize',
  maximize: 'Maximize',
  close: 'Close',
} as const;
