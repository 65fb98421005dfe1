import { missionStopped } from '@halvek/shared/domain/mission';
import type { ToolKit } from '../kit/index.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import type { ToolCallContext } from '../tool.ts';
import type { BrowserPanes } from './browserPorts.ts';

/**
 * While the person types in a page, an agent neither takes the focus there nor leaves it. Make this as a call begins, and
 * ask it right before each step: that waits for the person, and ends the call when the agent may not act any more.
 */
export const personFirst = (
  { state, guardPane, workspaceFor }: Pick<ToolKit, 'state' | 'guardPane' | 'workspaceFor'>,
  ctx: ToolCallContext,
  browser: BrowserPanes,
  paneId: string,
): (() => Promise<void>) => {
  const mission = () => state.missions.findMission(ctx.missionId);
  const statusBefore = mission()?.status;
  return async () => {
    ctx.signal?.throwIfAborted();
    const rests = !browser.personTypes(paneId) || (await browser.untilPersonRests(paneId, ctx.signal));
    workspaceFor(ctx); // the mission may have been deleted
    guardPane(ctx, paneId);
    const now = mission();
    if (now && now.status !== statusBefore && missionStopped(now))
      throw new ToolRefusal('MISSION_PAUSED', `The mission is ${now.status} by now, so the page was left alone.`);
    if (!rests)
      throw new ToolRefusal(
        'USER_TYPES',
        'The user is typing in this page, or answers what it asks, so it was left alone. Try again later.',
      );
  };
};
