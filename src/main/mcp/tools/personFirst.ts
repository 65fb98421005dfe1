import { MISSION_ENDED } from '@halvek/shared/domain/mission';
import type { ToolKit } from '../kit/index.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import type { ToolCallContext } from '../tool.ts';
import type { BrowserPanes } from './browserPorts.ts';

/**
 * While the person types in a page, an agent neither takes the focus there nor leaves it. That can last a minute, so this
 * ends the call when the agent may not act any more afterwards.
 */
export const personFirst = async (
  { state, guardPane, workspaceFor }: Pick<ToolKit, 'state' | 'guardPane' | 'workspaceFor'>,
  ctx: ToolCallContext,
  browser: BrowserPanes,
  paneId: string,
): Promise<void> => {
  ctx.signal?.throwIfAborted();
  if (!browser.personTypes(paneId)) return;
  const rests = await browser.untilPersonRests(paneId, ctx.signal);
  workspaceFor(ctx); // the mission may have been deleted
  guardPane(ctx, paneId);
  const status = state.missions.findMission(ctx.missionId)?.status;
  if (status && (status === 'paused' || MISSION_ENDED.includes(status)))
    throw new ToolRefusal('MISSION_PAUSED', `The mission is ${status}, so nothing was done in the page.`);
  if (!rests)
    throw new ToolRefusal('USER_TYPES', 'The user is typing in this page, so nothing was done there. Try again later.');
};
