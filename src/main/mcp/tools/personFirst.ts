import { missionStopped } from '@halvek/shared/domain/mission';
import type { BrowserPane } from '../../browser/pane.ts';
import { TYPING_MAX_WAIT_MS } from '../../common/personTypes.ts';
import type { ToolKit } from '../kit/index.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import type { ToolCallContext } from '../tool.ts';

/** Make this as a call begins, and ask it after each wait: the person may have stopped the mission meanwhile. */
export const mayGoOn = ({ state }: Pick<ToolKit, 'state'>, { missionId, signal }: ToolCallContext): (() => boolean) => {
  const mission = () => state.missions.findMission(missionId);
  const before = mission()?.status;
  return () => {
    const now = mission();
    return !signal?.aborted && (now?.status === before || (now !== undefined && !missionStopped(now)));
  };
};

export const missionStoppedMeanwhile = () =>
  new ToolRefusal('MISSION_PAUSED', 'The mission was stopped meanwhile, so the page was left alone.');

/**
 * While the person types in a page, an agent neither takes the focus there nor leaves it. Make this as a call begins, and
 * ask it right before each step: that waits for the person, and ends the call when the agent may not act any more. A click
 * or key also takes the window's keyboard, so that waits while they type anywhere in the window.
 */
export const personFirst = (
  kit: Pick<ToolKit, 'state' | 'guardPane' | 'workspaceFor'>,
  ctx: ToolCallContext,
  pane: BrowserPane,
  takesKeyboard = false,
): (() => Promise<void>) => {
  const goesOn = mayGoOn(kit, ctx);
  return async () => {
    ctx.signal?.throwIfAborted();
    const end = performance.now() + TYPING_MAX_WAIT_MS;
    const rests =
      (await pane.untilPersonRests(ctx.signal, end)) &&
      (!takesKeyboard || !pane.hasPage || (await pane.page().untilKeyboardRests(end, ctx.signal)));
    kit.workspaceFor(ctx); // the mission may have been deleted
    kit.guardPane(ctx, pane.id);
    if (!goesOn()) throw missionStoppedMeanwhile();
    if (!rests)
      throw new ToolRefusal(
        'USER_TYPES',
        'The user is typing in this page or beside it, or answers what it asks, so it was left alone. Try again later.',
      );
  };
};
