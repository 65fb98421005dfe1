import { BUSY_MISSION, type Mission, MISSION_LIVE_STATUSES, type MissionStatus } from '@halvek/shared/domain/mission';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import type { AppState } from '../../state/index.ts';

export const CONTROL_ACTIONS = ['pause', 'resume', 'abort', 'close'] as const;
type ControlAction = (typeof CONTROL_ACTIONS)[number];

const ALLOWED_FROM: Record<ControlAction, readonly MissionStatus[]> = {
  pause: BUSY_MISSION,
  resume: ['paused', 'failed', 'aborted'],
  abort: [...MISSION_LIVE_STATUSES, 'draft', 'failed'],
  close: MISSION_LIVE_STATUSES,
};

/** One rule for the web companion and the phone. */
export const applyControl = async (
  state: Pick<AppState, 'missions' | 'uiLocale'>,
  { id, status }: Readonly<Mission>,
  action: ControlAction,
): Promise<Mission> => {
  if (!ALLOWED_FROM[action].includes(status)) {
    const message = `Cannot ${action} a mission that is ${action === 'abort' ? 'already ' : ''}"${status}".`;
    throw new SaasBridgeError(409, 'INVALID_TRANSITION', message);
  }
  const { missions } = state;
  if (action === 'pause') return missions.pauseMission(id);
  if (action === 'resume') return missions.resumeMission(id);
  if (action === 'close') return missions.closeMissionByUser(id);
  return missions.abortMission(id, state.uiLocale() === 'pt-BR' ? 'abortada pelo usuário' : 'aborted by the user');
};
