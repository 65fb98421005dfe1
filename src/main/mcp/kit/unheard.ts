/** What a maestro hears in the middle of a turn, by the results of its tools. */
import { asUserMessage } from '../../maestro/brief/brief.ts';
import type { AppState } from '../../state/index.ts';
import type { ToolCallContext, ToolDefinition } from '../tool.ts';

type State = {
  maestros: Pick<AppState['maestros'], 'hasUnheard' | 'takeUnheard'> & {
    news: Pick<AppState['maestros']['news'], 'isFreed' | 'takeFreed'>;
  };
};

const maestrosMission = ({ caller, missionId }: ToolCallContext) => (caller === 'maestro' ? missionId : null);

/** Whether the caller should read what the user has written. Its program may take no message during a turn. */
export const userWaits = ({ maestros }: State, context: ToolCallContext): boolean => {
  const missionId = maestrosMission(context);
  return missionId !== null && maestros.hasUnheard(missionId);
};

/** Whether the caller should stop waiting: the user has written, or done what its merge waits for. */
export const isCalled = (state: State, context: ToolCallContext): boolean => {
  const missionId = maestrosMission(context);
  return userWaits(state, context) || (missionId !== null && state.maestros.news.isFreed(missionId));
};

export const handingOverMessages =
  (state: State) =>
  (tool: ToolDefinition): ToolDefinition => ({
    ...tool,
    async handler(args, context) {
      const result = await tool.handler(args, context);
      // Nobody would read them in a result that is no longer awaited.
      if (!isCalled(state, context) || context.signal?.aborted) return result;
      const missionId = context.missionId!;
      const userMessages = userWaits(state, context) ? state.maestros.takeUnheard(missionId).map(asUserMessage) : [];
      const appMessage = state.maestros.news.takeFreed(missionId);
      return {
        ...(userMessages.length > 0 && { userMessages }),
        ...(appMessage !== null && { appMessage }),
        ...(result as object),
      };
    },
  });
