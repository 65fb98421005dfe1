import type { Wire } from './wire.ts';

export const skills = ({ call }: Wire) => ({
  list: () => call('skill:list'),
  view: (skillId: string, file?: string) => call('skill:view', { skillId, file }),
  installLink: (link: string, replace?: string[]) => call('skill:installLink', { link, replace }),
  installUpload: (replace?: string[]) => call('skill:installUpload', { replace }),
  remove: (skillId: string) => call('skill:remove', { skillId }),
});
