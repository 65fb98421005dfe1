/** How a maestro whose program takes no message during a turn hears the user: by the results of its tools. */
import { asUserMessage } from '../../maestro/brief/brief.ts';
import type { AppState } from '../../state/index.ts';
import type { ToolCallContext, ToolDefinition } from '../tool.ts';

type State = { maestros: Pick<AppState['maestros'], 'hasUnheard' | 'takeUnheard'> };

/** Whether the caller should stop waiting, and read what the user has written. */
export const userWaits = ({ maestros }: State, { caller, missionId }: ToolCallContext): boolean =>
  caller === 'maestro' && missionId !== null && maestros.hasUnheard(missionId);

export const handingOverMessages =
  (state: State) =>
  (tool: ToolDefinition): ToolDefinition => ({
    ...tool,
    async handler(args, context) {
      const result = await tool.handler(args, context);
      // Nobody would read them in a result that is no longer awaited.
      if (!userWaits(state, context) || context.signal?.aborted) return result;
      const userMessages = state.maestros.takeUnheard(context.missionId!).map(asUserMessage);
      return { userMessages, ...(result as object) };
    },
  });
