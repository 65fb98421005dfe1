import type { workspace as en } from '../en/workspace.ts';
import type { Translation } from '../translation.ts';

export const workspace: Translation<typeof en> = {
  open: 'Open a folder',
  containerTitle: 'This folder contains projects',
  containerHint: 'Escolha em qual projeto você quer trabalhar — missões, worktrees e panes são por projeto.',
  openAnyway: 'Open this folder anyway',
};
