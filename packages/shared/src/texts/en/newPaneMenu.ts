export const newPaneMenu = {
  open: 'Choose CLI and model for the new pane',
  title: 'New pane in…',
  detecting: 'Detecting the CLIs on this computer…',
  noClis: 'No agent CLI is installed and ready. Set one up in Settings.',
  default: 'default',
  shell: 'Terminal (shell)',
  manage: 'Manage CLIs and accounts…',
  tier: {
    frontier: 'frontier',
    standard: 'everyday',
    fast: 'fast',
  },
} as const;
