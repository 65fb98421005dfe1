import { setTimeout as sleep } from 'node:timers/promises';
import { BUSY_MISSION, MISSION_ENDED } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import type { SendOptions } from '../../panes/contract.ts';
import type { StateContext } from '../core/context.ts';
import type { InboxReport } from '../inbox/index.ts';
import type { Panes } from './index.ts';
import { standingOf } from './standing.ts';

interface WaitingPrompt {
  /** Whose maestro has sent it. The pane itself may be the user's own, and of no mission. */
  missionId: string;
  prompt: string;
  options: SendOptions;
  onTaken: () => void;
  /** What the next maestro is told if the app ends first. */
  reserveId: string;
}

/** An agent that has just come to rest may go on by itself. */
const REST_MS = 300;
/** After a refusal, which no change of a record may follow: a menu was open, or the person typed. */
const RETRY_MS = 2000;

/** With the whole prompt: the maestro that reads it may be another than the one that wrote it. */
const lost = ({ id, label }: Pane, { missionId, prompt }: Pick<WaitingPrompt, 'missionId' | 'prompt'>, how: string) =>
  ({
    missionId,
    paneId: 'evu',
    status: 'blocked',
    summary: `A prompt that waited for ${label} (${id}) ${how}. Send it again if it still counts: "${prompt}"`,
  }) satisfies InboxReport;

/** Prompts for panes that work. They wait until the work is finished, and none is lost without the maestro's knowledge. */
export const paneLine = ({
  state,
  store,
}: StateContext<'inbox' | 'missions' | 'panes'>): Pick<
  Panes,
  'sendInTurn' | 'waitingPrompts' | 'hasNextPrompt' | 'takeBackWaitingPrompts'
> => {
  const lines = new Map<string, WaitingPrompt[]>();

  const reportLost = (pane: Pane, prompts: readonly WaitingPrompt[], why: string) => {
    for (const one of prompts) state.inbox.inboxPush(lost(pane, one, `did NOT reach it: ${why}`), one.reserveId);
  };

  const statusOf = ({ missionId }: WaitingPrompt) => state.missions.findMission(missionId)?.status;
  const isOver = (prompt: WaitingPrompt) => MISSION_ENDED.includes(statusOf(prompt) ?? 'aborted');
  /** Nothing new begins in a mission that is paused. */
  const mayGo = (prompt: WaitingPrompt) => BUSY_MISSION.includes(statusOf(prompt) ?? 'aborted');

  const hasNextPrompt = (paneId: string) => lines.get(paneId)?.some(mayGo) ?? false;

  /** `first`: the pane, whose label is still needed when it is closed. */
  const serve = async (first: Pane, line: WaitingPrompt[]) => {
    const { id: paneId } = first;
    const remove = (prompt: WaitingPrompt) => {
      const at = line.indexOf(prompt); // it may have been taken back meanwhile
      if (at >= 0) line.splice(at, 1);
      return at >= 0;
    };
    try {
      while (line.length > 0) {
        await sleep(REST_MS, undefined, { ref: false });
        const pane = state.panes.findPane(paneId);
        if (!pane) return reportLost(first, line, 'the pane was closed');
        // Who goes on with the mission plans anew, and may give the work to another.
        reportLost(pane, line.filter(isOver).filter(remove), 'the mission was stopped');
        const next = line.find(mayGo);
        if (!next || standingOf(pane.status, false) === 'works') {
          if (line.length > 0) await store.nextChange();
          continue;
        }
        const delivery = await state.panes.sendToPane(paneId, next.prompt, { ...next.options, mayInterrupt: false });
        if (delivery === 'busy' || delivery === 'asks') {
          await Promise.race([store.nextChange(), sleep(RETRY_MS, undefined, { ref: false })]);
          continue;
        }
        if (!remove(next)) continue;
        if (delivery === 'taken') {
          state.inbox.inboxWithdraw(next.missionId, next.reserveId);
          next.onTaken();
        } else reportLost(pane, [next], state.panes.whyRefused(paneId) ?? 'the agent did not take it');
      }
    } finally {
      if (lines.get(paneId) === line) lines.delete(paneId);
    }
  };

  return {
    async sendInTurn({ paneId, missionId }, prompt, options, onTaken) {
      if (!hasNextPrompt(paneId)) {
        const delivery = await state.panes.sendToPane(paneId, prompt, { ...options, mayInterrupt: false });
        if (delivery === 'taken') onTaken();
        if (delivery !== 'busy') return delivery;
      }
      const pane = state.panes.findPane(paneId);
      if (!pane) return 'takenBack';
      const line = lines.get(paneId) ?? [];
      const how = 'had not reached it, as far as is known, when the app ended';
      const reserveId = state.inbox.inboxReserve(lost(pane, { missionId, prompt }, how));
      line.push({ missionId, prompt, options, onTaken, reserveId });
      if (!lines.has(paneId)) {
        lines.set(paneId, line);
        serve(pane, line).catch((error) => {
          console.error(`[panes] the line of ${pane.label} has ended:`, error);
          reportLost(pane, line, 'the app failed to deliver it');
        });
      }
      return { place: line.length };
    },
    waitingPrompts: (paneId, missionId) =>
      (lines.get(paneId) ?? []).filter((prompt) => missionId === undefined || prompt.missionId === missionId).length,
    hasNextPrompt,
    takeBackWaitingPrompts(paneId, why) {
      const pane = state.panes.findPane(paneId);
      const prompts = lines.get(paneId)?.splice(0) ?? [];
      lines.delete(paneId);
      if (pane) reportLost(pane, prompts, why);
    },
  };
};
