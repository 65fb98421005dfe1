import type { BrowserRect } from '@halvek/shared/domain/browserAnnotation';
import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const browser = ({ call, on }: Wire) => ({
  setBounds: (paneId: string, { x, y, width, height }: BrowserRect, visible: boolean) =>
    call('browser:bounds', { paneId, x, y, width, height, visible }),
  state: (paneId: string) => call('browser:state', { paneId }),
  navigate: (paneId: string, url: string) => call('browser:navigate', { paneId, url }),
  history: (paneId: string, action: Arg<'browser:history'>['action']) => call('browser:history', { paneId, action }),
  answer: (paneId: string, questionId: number, accept: boolean, text?: string) =>
    call('browser:answer', { paneId, questionId, accept, text }),
  download: (paneId: string, id: string, action: Arg<'browser:download'>['action']) =>
    call('browser:download', { paneId, id, action }),
  /** The pages in these panes whose text would be lost. */
  unsaved: (paneIds: string[]) => call('browser:unsaved', { paneIds }),
  setAnnotateMode: (paneId: string, enabled: boolean) => call('browser:annotate:setMode', { paneId, enabled }),
  updateAnnotation: (paneId: string, id: string, comment: string) =>
    call('browser:annotate:update', { paneId, id, comment }),
  removeAnnotation: (paneId: string, id: string) => call('browser:annotate:remove', { paneId, id }),
  clearAnnotations: (paneId: string) => call('browser:annotate:clear', { paneId }),
  sendAnnotations: (paneId: string, input: Omit<Arg<'browser:annotate:send'>, 'paneId'>) =>
    call('browser:annotate:send', { ...input, paneId }),
  openApp: (input: Arg<'browser:openApp'>) => call('browser:openApp', input),
  onAnnotateState: (listener: Listener<'browser:annotate:state'>) => on('browser:annotate:state', listener),
});
