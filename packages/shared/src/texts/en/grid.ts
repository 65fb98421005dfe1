export const grid = {
  layout: 'Layout',
  focus: 'Focus',
  memory: {
    title: 'Memory:',
    level: { ok: 'ok', tight: 'tight', critical: 'critical' },
    free: '{{free}} free / {{total}}',
    more: '+{{others}} more',
  },
} as const;
