import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const skills = ({ call }: Wire) => ({
  list: () => call('skill:list'),
  view: (skillId: string, file?: string) => call('skill:view', { skillId, file }),
  installLink: (link: string, replace?: string[]) => call('skill:installLink', { link, replace }),
  installUpload: (input: Arg<'skill:installUpload'>) => call('skill:installUpload', input),
  remove: (skillId: string) => call('skill:remove', { skillId }),
});
