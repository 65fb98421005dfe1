import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const mission = ({ call }: Wire) => ({
  create: (input: Arg<'mission:create'>) => call('mission:create', input),
  leader: (choices: Arg<'mission:leader'>) => call('mission:leader', choices),
  start: (missionId: string) => call('mission:start', { missionId }),
  pause: (missionId: string) => call('mission:pause', { missionId }),
  resume: (missionId: string) => call('mission:resume', { missionId }),
  abort: (missionId: string) => call('mission:abort', { missionId }),
  archive: (missionId: string) => call('mission:archive', { missionId }),
  delete: (missionId: string) => call('mission:delete', { missionId }),
  close: (missionId: string) => call('mission:close', { missionId }),
  sendMessage: (missionId: string, text: string, attachments?: Arg<'mission:sendMessage'>['attachments']) =>
    call('mission:sendMessage', { missionId, text, attachments }),
  setBudget: (missionId: string, maxUsd: number | null) => call('mission:setBudget', { missionId, maxUsd }),
  skillReview: (workspaceId: string) => call('mission:skillReview', { workspaceId }),
});
