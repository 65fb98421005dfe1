import type { grid as en } from '../en/grid.ts';
import type { Translation } from '../translation.ts';

export const grid: Translation<typeof en> = {
  layout: 'Layout',
  focus: 'Foco',
  memory: {
    title: 'Memória:',
    level: { ok: 'ok', tight: 'apertada', critical: 'crítica' },
    free: '{{free}} livres / {{total}}',
    more: '+{{others}} outros',
  },
};
