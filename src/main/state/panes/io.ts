import { formatAttachments } from '@halvek/shared/domain/attachment';
import type { StateContext } from '../core/context.ts';
import type { Panes } from './index.ts';
import type { PaneFacts } from './facts.ts';
import { shellPath } from './shellPath.ts';

type PaneIo = Pick<
  Panes,
  | 'sendToPane'
  | 'whyRefused'
  | 'whyNotSent'
  | 'writeToPane'
  | 'sendSecretToPane'
  | 'noteDraft'
  | 'holdsText'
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
  | 'forgetFilesTouched'
>;

export const paneIo = ({ state, panes, now }: StateContext<'panes'>, facts: PaneFacts): PaneIo => ({
  async sendToPane(paneId, prompt, { attachments = [], ...options } = {}) {
    const pane = state.panes.findPane(paneId);
    if (pane?.adapter !== 'shell') return panes.send(paneId, prompt + formatAttachments(attachments), options);
    const paths = attachments.map(({ path }) => shellPath(path)).join(' ');
    if (prompt || !paths) return panes.send(paneId, [prompt, paths].filter(Boolean).join(' '), options);
    // As when a file is dropped onto any terminal: an Enter behind it would run it.
    await panes.whenReady(paneId);
    if (!panes.panePids().some((running) => running.paneId === paneId)) return 'takenBack';
    panes.write(paneId, `${paths} `);
    return 'taken';
  },
  whyRefused: (paneId) => panes.whyRefused(paneId),
  whyNotSent: (paneId) => panes.whyNotSent(paneId),
  writeToPane: (paneId, data) => panes.write(paneId, data),
  sendSecretToPane: (paneId, secret) => panes.sendSecret(paneId, secret),
  noteDraft: (paneId, isDrafting) => void facts.drafts[isDrafting ? 'add' : 'delete'](paneId),
  holdsText: async (paneId) => facts.drafts.has(paneId) || (await panes.holdsText(paneId)),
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
  forgetFilesTouched: (paneId) => void facts.paneFilesTouched.delete(paneId),
});
