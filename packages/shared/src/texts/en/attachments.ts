export const attachments = {
  attach: 'Attach files',
  remove: 'Remove attachment',
  tooBig: '"{{name}}" is over the {{max}} MB per-attachment limit.',
  failed: 'Could not attach the file — try again.',
} as const;
