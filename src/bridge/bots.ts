import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const bots = ({ call, on }: Wire) => ({
  list: () => call('bots:list'),
  create: (input: Arg<'bots:create'>) => call('bots:create', input),
  update: (botId: string, patch: Arg<'bots:update'>['patch']) => call('bots:update', { botId, patch }),
  remove: (botId: string) => call('bots:delete', { botId }),

  conversations: (botId?: string) => call('bots:conversations', { botId }),
  createConversation: (botId: string, title?: string) => call('bots:conversationCreate', { botId, title }),
  deleteConversation: (conversationId: string) => call('bots:conversationDelete', { conversationId }),
  clearConversation: (conversationId: string) => call('bots:conversationClear', { conversationId }),
  messages: (input: Arg<'bots:messages'>) => call('bots:messages', input),
  imageRead: (conversationId: string, imageId: string) => call('bots:imageRead', { conversationId, imageId }),
  imageSave: (conversationId: string, imageId: string) => call('bots:imageSave', { conversationId, imageId }),
  /** `data` is base64. */
  attachmentUpload: (conversationId: string, name: string, data: string) =>
    call('bots:attachmentUpload', { conversationId, name, data }),
  attachmentDiscard: (conversationId: string, attachmentId: string) =>
    call('bots:attachmentDiscard', { conversationId, attachmentId }),

  send: (conversationId: string, text: string, attachmentIds: string[] = []) =>
    call('bots:send', { conversationId, text, attachmentIds }),
  cancel: (runId: string) => call('bots:cancel', { runId }),
  activeRuns: () => call('bots:activeRuns'),
  approve: (delegationId: string, decision: Arg<'bots:approve'>['decision']) =>
    call('bots:approve', { delegationId, decision }),
  retryDelegation: (delegationId: string) => call('bots:delegationRetry', { delegationId }),
  skipDelegation: (delegationId: string) => call('bots:delegationSkip', { delegationId }),
  cancelDelegation: (delegationId: string) => call('bots:delegationCancel', { delegationId }),
  setGrant: (fromBotId: string, toBotId: string, mode: Arg<'bots:grantSet'>['mode']) =>
    call('bots:grantSet', { fromBotId, toBotId, mode }),
  revokeGrant: (fromBotId: string, toBotId: string) => call('bots:grantRevoke', { fromBotId, toBotId }),

  schedules: (botId?: string) => call('bots:schedules', { botId }),
  scheduleCreate: (input: Arg<'bots:scheduleCreate'>) => call('bots:scheduleCreate', input),
  scheduleUpdate: (scheduleId: string, patch: Arg<'bots:scheduleUpdate'>['patch']) =>
    call('bots:scheduleUpdate', { scheduleId, patch }),
  scheduleDelete: (scheduleId: string) => call('bots:scheduleDelete', { scheduleId }),
  scheduleRunNow: (scheduleId: string) => call('bots:scheduleRunNow', { scheduleId }),

  harness: (scheduleId: string) => call('bots:harness', { scheduleId }),
  harnessFactCreate: (input: Arg<'bots:harnessFactCreate'>) => call('bots:harnessFactCreate', input),
  harnessFactUpdate: (scheduleId: string, factId: string, patch: Arg<'bots:harnessFactUpdate'>['patch']) =>
    call('bots:harnessFactUpdate', { scheduleId, factId, patch }),
  harnessFactDelete: (scheduleId: string, factId: string) => call('bots:harnessFactDelete', { scheduleId, factId }),
  harnessClear: (scheduleId: string) => call('bots:harnessClear', { scheduleId }),
  harnessSetEnabled: (scheduleId: string, enabled: boolean) => call('bots:harnessSetEnabled', { scheduleId, enabled }),

  journey: (scheduleId: string) => call('bots:journey', { scheduleId }),
  journeySetEnabled: (scheduleId: string, enabled: boolean) => call('bots:journeySetEnabled', { scheduleId, enabled }),
  journeyPlaybookSet: (scheduleId: string, playbook: Arg<'bots:journeyPlaybookSet'>['playbook']) =>
    call('bots:journeyPlaybookSet', { scheduleId, playbook }),
  journeyEntities: (query: Arg<'bots:journeyEntities'>) => call('bots:journeyEntities', query),
  journeyEntity: (scheduleId: string, entityId: string) => call('bots:journeyEntity', { scheduleId, entityId }),
  journeyEntityUpdate: (scheduleId: string, entityId: string, patch: Arg<'bots:journeyEntityUpdate'>['patch']) =>
    call('bots:journeyEntityUpdate', { scheduleId, entityId, patch }),
  journeyEntityDelete: (scheduleId: string, entityId: string) =>
    call('bots:journeyEntityDelete', { scheduleId, entityId }),
  journeyClear: (scheduleId: string, keepOptOuts?: boolean) => call('bots:journeyClear', { scheduleId, keepOptOuts }),
  optOuts: (keys: string[], lift?: boolean) => call('bots:optOuts', { keys, lift }),

  teachStart: (input: Arg<'bots:teachStart'>) => call('bots:teachStart', input),
  teachStop: (recordingId: string) => call('bots:teachStop', { recordingId }),
  teachCancel: (recordingId: string) => call('bots:teachCancel', { recordingId }),
  /** Without an id: the live recording, or the last one that was not saved. */
  teachRecording: (recordingId?: string) => call('bots:teachRecording', { recordingId: recordingId || undefined }),
  teachSave: (recordingId: string, draft: Arg<'bots:teachSave'>['draft'], botIds?: string[]) =>
    call('bots:teachSave', { recordingId, draft, botIds }),
  teachDiscard: (recordingId: string) => call('bots:teachDiscard', { recordingId }),
  taughtSkills: () => call('bots:taughtSkills', {}),
  taughtSkill: (skillId: string) => call('bots:taughtSkill', { skillId }),
  taughtSkillUpdate: (skillId: string, patch: Arg<'bots:taughtSkillUpdate'>['patch']) =>
    call('bots:taughtSkillUpdate', { skillId, patch }),
  taughtSkillSetBots: (skillId: string, botIds: string[]) => call('bots:taughtSkillSetBots', { skillId, botIds }),
  taughtSkillDelete: (skillId: string) => call('bots:taughtSkillDelete', { skillId }),

  onEvent: (listener: Listener<'bots:event'>) => on('bots:event', listener),
  onDesktopStrip: (listener: Listener<'bots:desktopStrip'>) => on('bots:desktopStrip', listener),
});
