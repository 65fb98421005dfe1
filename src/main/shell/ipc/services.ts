/**
 * What the handlers ask of services that may be absent. Their inputs and results are those of the contract, so that a
 * handler is one line.
 */
import type { ChannelName, Input, Result } from '@halvek/shared/ipc/channels/index';
import { DomainError } from '../../common/domainError.ts';

type Answer<C extends ChannelName> = Result<C> | Promise<Result<C>>;

export interface TeachServicePort {
  start(input: Input<'bots:teachStart'>): Answer<'bots:teachStart'>;
  stop(recordingId: string): Answer<'bots:teachStop'>;
  cancel(recordingId: string): Answer<'bots:teachCancel'>;
  recording(recordingId?: string): Answer<'bots:teachRecording'>;
  save(recordingId: string, draft: Input<'bots:teachSave'>['draft'], botIds?: string[]): Answer<'bots:teachSave'>;
  discard(recordingId: string): Answer<'bots:teachDiscard'>;
  list(): Answer<'bots:taughtSkills'>;
  get(skillId: string): Answer<'bots:taughtSkill'>;
  update(skillId: string, patch: Input<'bots:taughtSkillUpdate'>['patch']): Answer<'bots:taughtSkillUpdate'>;
  setBots(skillId: string, botIds: string[]): Answer<'bots:taughtSkillSetBots'>;
  delete(skillId: string): Answer<'bots:taughtSkillDelete'>;
}

/** What the start hands to the handlers. A service that is absent is answered for as its channels say. */
export interface RegisterIpcOptions {
  teach?: () => TeachServicePort | null;
}

/** Stands for a service that is absent: each of its operations refuses with this error. */
export const refusing = <T extends object>(code: string, message: string): T =>
  new Proxy({} as T, {
    get: () => () => {
      throw new DomainError(code, message);
    },
  });
