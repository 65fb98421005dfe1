import type { Wire } from './wire.ts';

export const skills = ({ call }: Wire) => ({
  list: () => call('skill:list'),
  view: (skillId: string, file?: string) => call('skill:view', { skillId, file }),
  installLink: (link: string) => call('skill:installLink', { link }),
  installUpload: () => call('skill:installUpload'),
  remove: (skillId: string) => call('skill:remove', { skillId }),
});
