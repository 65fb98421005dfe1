import { formatAttachments } from '@halvek/shared/domain/attachment';
import type { StateContext } from '../core/context.ts';
import type { Panes } from './index.ts';
import type { PaneFacts } from './facts.ts';

type PaneIo = Pick<
  Panes,
  | 'sendToPane'
  | 'whyRefused'
  | 'writeToPane'
  | 'sendSecretToPane'
  | 'interruptPane'
  | 'scrollback'
  | 'screenText'
  | 'lastAnswer'
  | 'scrollbackWithEnd'
  | 'resizePane'
  | 'pendingPrompt'
  | 'whenPaneReady'
  | 'answerPane'
  | 'paneSilentMs'
  | 'paneStatusChanges'
  | 'paneFilesTouched'
>;

export const paneIo = ({ state, panes, now }: StateContext<'panes'>, facts: PaneFacts): PaneIo => ({
  sendToPane: (paneId, prompt, { attachments = [], ...options } = {}) =>
    panes.send(paneId, prompt + formatAttachments(attachments), options),
  whyRefused: (paneId) => panes.whyRefused(paneId),
  writeToPane: (paneId, data) => panes.write(paneId, data),
  sendSecretToPane: (paneId, secret) => panes.sendSecret(paneId, secret),
  interruptPane(paneId) {
    state.panes.takeBackWaitingPrompts(paneId, 'the user has stopped the agent');
    return panes.interrupt(paneId);
  },
  scrollback: (paneId) => panes.scrollback(paneId),
  scrollbackWithEnd: (paneId) => ({
    data: panes.droppedModes(paneId) + panes.scrollback(paneId),
    end: facts.paneOffsets.get(paneId) ?? 0,
  }),
  screenText: (paneId) => panes.screenText(paneId),
  lastAnswer: (paneId) => panes.lastAnswer(paneId),
  resizePane: (paneId, cols, rows) => panes.resize(paneId, cols, rows),
  pendingPrompt: (paneId) => panes.pendingPrompt(paneId),
  whenPaneReady: (paneId) => panes.whenReady(paneId),
  answerPane: (paneId, choice, text) => panes.answer(paneId, choice, text),
  paneSilentMs(paneId) {
    const at = facts.paneActivityAt.get(paneId);
    return at === undefined ? null : now() - at;
  },
  paneStatusChanges: (paneId) => facts.paneStatusChanges.get(paneId) ?? 0,
  paneFilesTouched: (paneId) => [...(facts.paneFilesTouched.get(paneId) ?? [])],
});
