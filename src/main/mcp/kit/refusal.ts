import { DomainError } from '../../common/domainError.ts';
import { BoardError, SkillReviewError } from '../../state/core/errors.ts';
import { fail, type ToolDefinition } from '../tool.ts';

/** Ends a call from wherever its rule is checked. The agent gets it as an ordinary result, never as an error. */
export class ToolRefusal extends DomainError {
  readonly details: object;

  constructor(code: string, message: string, details: object = {}) {
    super(code, message);
    this.details = details;
  }
}

/** Makes the tool answer with what a guard, the board or a skill review refuses. Other errors pass. */
export const answeringRefusals = (tool: ToolDefinition): ToolDefinition => ({
  ...tool,
  async handler(args, context) {
    try {
      return await tool.handler(args, context);
    } catch (error) {
      if (error instanceof ToolRefusal) return { ...fail(error.code, error.message), ...error.details };
      if (error instanceof BoardError || error instanceof SkillReviewError) return fail(error.code, error.message);
      throw error;
    }
  },
});
