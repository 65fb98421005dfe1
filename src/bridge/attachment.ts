import type { Wire } from './wire.ts';

export const attachment = ({ call }: Wire) => ({
  pick: (missionId?: string) => call('attachment:pick', { missionId }),
  /** `data` is base64. */
  saveData: (name: string, data: string, missionId?: string) => call('attachment:saveData', { missionId, name, data }),
});
