/** Where every request of the UI is checked, handed to its handler and answered. */
import { CHANNELS, type ChannelName, type Handlers } from '@halvek/shared/ipc/channels/index';
import type { IpcReply } from '@halvek/shared/ipc/reply';
import type { Window } from '../../../runtime/window.ts';
import { DomainError } from '../../common/domainError.ts';
import { say } from '../texts.ts';

export type AnswerRequest = (sender: Window, channel: string, input: unknown) => Promise<IpcReply>;

const failure = (code: string, message: string): IpcReply => ({ ok: false, code, message });

/** The two limits that a person can run into name their sentence. */
const inputFault = (message = 'badInput'): string =>
  message === 'badInput' || message === 'attachmentTooLarge' || message === 'audioTooLarge' ? say(message) : message;

const messageOf = (error: unknown): string => {
  if ((error as NodeJS.ErrnoException | undefined)?.code === 'ENOSPC') return say('diskFull');
  return error instanceof Error ? error.message : String(error);
};

export const answerWith = (handlers: Handlers<ChannelName, Window>): AnswerRequest => {
  const table = new Map(Object.entries(handlers)) as Map<string, (input: unknown, sender: Window) => unknown>;
  return async (sender, channel, raw) => {
    const handler = table.get(channel);
    if (!handler) return failure('NO_HANDLER', `${channel}: nothing answers this request`);
    const { input, output } = CHANNELS[channel as ChannelName];

    const given = input.safeParse(raw);
    if (!given.success) {
      return failure('BAD_INPUT', `${channel}: ${inputFault(given.error.issues[0]?.message)}`);
    }
    let result: unknown;
    try {
      result = await handler(given.data, sender);
    } catch (error) {
      if (error instanceof DomainError) return failure(error.code, error.message);
      return failure('HANDLER_ERROR', messageOf(error));
    }
    const checked = output.safeParse(result);
    if (checked.success) return { ok: true, data: checked.data };
    // Without the values: they may be secrets.
    const issues = checked.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`);
    console.error(`[ipc] saída inválida em ${channel}:`, issues);
    return failure('BAD_OUTPUT', say('badOutput', { channel }));
  };
};
