import { setTimeout as sleep } from 'node:timers/promises';
import { BUSY_MISSION, MISSION_ENDED } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import { cutText } from '@halvek/shared/values';
import type { SendOptions } from '../../panes/contract.ts';
import type { StateContext } from '../core/context.ts';
import type { Panes } from './index.ts';
import { standingOf } from './standing.ts';

interface WaitingPrompt {
  prompt: string;
  options: SendOptions;
  onTaken: () => void;
}

/** An agent that has just come to rest may go on by itself. */
const REST_MS = 300;
/** After a refusal, which no change of a record may follow: a menu was open, or the person typed. */
const RETRY_MS = 2000;
const QUOTED_CHARS = 200;

/** Prompts for panes that work. They wait until the work is finished, and none is lost without the maestro's knowledge. */
export const paneLine = ({
  state,
  store,
}: StateContext<'inbox' | 'missions' | 'panes'>): Pick<
  Panes,
  'sendInTurn' | 'waitingPrompts' | 'takeBackWaitingPrompts'
> => {
  const lines = new Map<string, WaitingPrompt[]>();

  const reportLost = ({ id, label, missionId }: Pane, prompts: readonly WaitingPrompt[], why: string) => {
    if (missionId === null) return;
    for (const { prompt } of prompts) {
      const quoted = cutText(prompt, QUOTED_CHARS);
      const summary = `A prompt that waited for ${label} (${id}) did NOT reach it: ${why}. Send it again if it still counts: "${quoted}${quoted === prompt ? '' : '…'}"`;
      state.inbox.inboxPush({ missionId, paneId: 'evu', status: 'blocked', summary });
    }
  };

  /** `first`: the pane, whose label is still needed when it is closed. */
  const serve = async (first: Pane, line: WaitingPrompt[]) => {
    const { id: paneId, missionId } = first;
    try {
      while (line.length > 0) {
        await sleep(REST_MS, undefined, { ref: false });
        const pane = state.panes.findPane(paneId);
        const mission = state.missions.findMission(missionId);
        if (!pane) return reportLost(first, line, 'the pane was closed');
        // Who goes on with the mission plans anew, and may give the work to another.
        if (mission && MISSION_ENDED.includes(mission.status)) return reportLost(pane, line, 'the mission was stopped');
        const next = line[0];
        if (!next) return;
        const isPaused = mission && !BUSY_MISSION.includes(mission.status); // nothing new begins then
        if (isPaused || standingOf(pane.status, false) === 'works') {
          await store.nextChange();
          continue;
        }
        const delivery = await state.panes.sendToPane(paneId, next.prompt, { ...next.options, mayInterrupt: false });
        if (delivery === 'busy' || delivery === 'asks') {
          await Promise.race([store.nextChange(), sleep(RETRY_MS, undefined, { ref: false })]);
          continue;
        }
        if (line[0] !== next) continue;
        line.shift();
        if (delivery === 'taken') next.onTaken();
        else reportLost(pane, [next], state.panes.whyRefused(paneId) ?? 'the agent did not take it');
      }
    } finally {
      if (lines.get(paneId) === line) lines.delete(paneId);
    }
  };

  return {
    async sendInTurn(paneId, prompt, options, onTaken) {
      if (!lines.has(paneId)) {
        const delivery = await state.panes.sendToPane(paneId, prompt, { ...options, mayInterrupt: false });
        if (delivery === 'taken') onTaken();
        if (delivery !== 'busy') return delivery;
      }
      const pane = state.panes.findPane(paneId);
      if (!pane) return 'takenBack';
      const line = lines.get(paneId) ?? [];
      line.push({ prompt, options, onTaken });
      if (!lines.has(paneId)) {
        lines.set(paneId, line);
        serve(pane, line).catch((error) => {
          console.error(`[panes] the line of ${pane.label} has ended:`, error);
          reportLost(pane, line, 'the app failed to deliver it');
        });
      }
      return { place: line.length };
    },
    waitingPrompts: (paneId) => lines.get(paneId)?.length ?? 0,
    takeBackWaitingPrompts(paneId, why) {
      const pane = state.panes.findPane(paneId);
      const prompts = lines.get(paneId)?.splice(0) ?? [];
      lines.delete(paneId);
      if (pane) reportLost(pane, prompts, why);
    },
  };
};
