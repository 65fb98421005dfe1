import { missionStopped } from '@halvek/shared/domain/mission';
import type { StateContext } from '../core/context.ts';
import type { ContextFeed, RecycleResult } from './index.ts';

type Uses = 'announceVoice' | 'contextEngine' | 'contextFeed' | 'maestros' | 'missions' | 'notify';

export const createRecycler = ({ state, now }: StateContext<Uses>): ContextFeed['recycleMaestro'] => {
  const pause = (missionId: string, name: string, message: string) => {
    state.missions.pauseMission(missionId);
    state.notify(`Mission "${name}" paused: ${message}`, 'error', { missionId });
    state.announceVoice(missionId, `Attention: the mission was paused — ${message}`, 'error');
  };

  return async (missionId, reason = null): Promise<RecycleResult> => {
    if (!state.missions.findMission(missionId)) {
      return { ok: false, code: 'NO_MISSION', message: `Mission "${missionId}" does not exist.` };
    }
    const engine = state.contextEngine;
    if (!engine) {
      throw new Error('recycleMaestro: no context engine attached — the caller must gate this on the engine being on.');
    }

    const live = await state.contextFeed.contextLive(missionId);
    const mission = state.missions.requireMission(missionId);
    const { contextTokens } = live.maestro;
    const entry = {
      missionId,
      at: now(),
      contextTokens,
      limit: engine.settings.maestroContextLimit ?? contextTokens,
      briefText: '',
      briefTokens: 0,
    };
    const refuse = (code: string, message: string): RecycleResult => {
      engine.recycle.record({ ...entry, outcome: code === 'MISSION_PAUSED' ? 'paused' : 'refused', reason: message });
      return { ok: false, code, message };
    };

    const waiting = live.livePanes.find(({ pendingPrompt, byPerson }) => pendingPrompt && !byPerson);
    if (waiting) {
      const message = `Pane "${waiting.paneId}" has a pending prompt — answer it before recycling the maestro.`;
      return refuse('PANE_WAITING', message);
    }
    const gate = engine.recycle.canRecycle(missionId, entry.at);
    if (!gate.ok) {
      if (gate.code === 'MISSION_PAUSED' && !missionStopped(mission)) pause(missionId, mission.name, gate.message);
      return refuse(gate.code, gate.message);
    }
    // To look at the branch takes a moment, in which the person or the cost ceiling may have stopped the mission.
    if (missionStopped(mission)) return refuse('MISSION_PAUSED', `The mission is ${mission.status}, and stays so.`);

    const brief = engine.recycle.brief(live, state.missions.resumeContext(missionId));
    engine.recycle.record({
      ...entry,
      briefText: brief.text,
      briefTokens: brief.tokens,
      outcome: 'restarted',
      reason,
    });
    // This ends the caller too, a tool of the maestro: so nobody else would tell of a failed start.
    state.maestros.stopMaestro(missionId);
    state.missions.clearTimers(missionId);
    const { status } = await state.maestros.runMaestroMission(mission, brief.text, true);
    if (status === 'failed') state.maestros.maestroNotResumed(mission);
    return { ok: true, briefTokens: brief.tokens };
  };
};
