import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const pane = ({ call }: Wire) => ({
  create: (input: Arg<'pane:create'>) => call('pane:create', input),
  close: (paneId: string) => call('pane:close', { paneId }),
  send: (paneId: string, prompt: string, attachments?: Arg<'pane:send'>['attachments']) =>
    call('pane:send', { paneId, prompt, attachments }),
  sendSecret: (paneId: string, secret: string) => call('pane:sendSecret', { paneId, secret }),
  write: (paneId: string, data: string) => call('pane:write', { paneId, data }),
  interrupt: (paneId: string) => call('pane:interrupt', { paneId }),
  setEffort: (paneId: string, effort: Arg<'pane:setEffort'>['effort']) => call('pane:setEffort', { paneId, effort }),
  scrollback: (paneId: string) => call('pane:scrollback', { paneId }),
  answer: (paneId: string, question: string, text: string) => call('pane:answer', { paneId, question, text }),
  question: (paneId: string) => call('pane:question', { paneId }),
  drafting: (paneId: string, isDrafting: boolean) => call('pane:drafting', { paneId, isDrafting }),
  resize: (paneId: string, cols: number, rows: number) => call('pane:resize', { paneId, cols, rows }),
});
