export const skills = {
  title: 'Skills',
  subtitle:
    'Reusable procedures (SKILL.md format) the maestro can hand to agents when a task needs one. Install from a link or upload — the maestro decides when to use them.',
  install: 'Install a skill',
  installLink: 'Install',
  upload: 'Upload',
  installed: 'Installed',
  linkPlaceholder: 'owner/repo (GitHub), repo URL, or .zip URL',
  installHint:
    'GitHub owner/repo, a repository URL, or a .zip. Upload accepts a folder with SKILL.md or a .zip. Skills never run on their own — only when an agent uses one.',
  empty: 'No skills installed yet.',
  reportInstalled: '{{number}} installed: {{names}}',
  reportReplaced: '{{number}} replaced: {{names}}',
  reportLeft: '{{number}} not installed, as you have other skills with these names: {{names}}',
  replace: 'Replace mine',
  reportSkipped: '{{number}} skipped',
  reportNothing: 'nothing installed',
  source: {
    builtin: 'builtin',
    github: 'github',
    url: 'url',
    upload: 'upload',
    taught: 'taught',
  },
  view: 'View',
  remove: 'Remove',
  removeConfirm: 'Confirm removal',
} as const;
