export const workspace = {
  open: 'Open a folder',
  containerTitle: 'This folder contains projects',
  containerHint: 'Pick the project you want to work on — missions, worktrees and panes are scoped per project.',
  openAnyway: 'Open this folder anyway',
} as const;
