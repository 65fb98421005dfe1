/** How the maestro takes part in agent evolution. */
import { EVOLUTION_ERROR_CODES } from '@halvek/shared/domain/evolution/settings';
import { text, trimmedText } from '@halvek/shared/schema';
import { z } from 'zod';
import type { ToolKit } from '../mcp/kit/index.ts';
import { defineTool, fail } from '../mcp/tool.ts';
import { EvolutionError, messageOf } from './error.ts';
import type { EvolutionEngine } from './load.ts';

const id = z.string().min(1);

const MaestroDecision = z.object({
  candidateId: id,
  action: z.enum(['apply', 'await_approval', 'test', 'promote', 'reject']),
  reason: text(2000).default(''),
});
export type MaestroDecision = z.infer<typeof MaestroDecision>;

export const evolutionTools =
  (loadEngine: () => Promise<EvolutionEngine | null>) =>
  ({ guardCardAccess }: Pick<ToolKit, 'guardCardAccess'>) => {
    const answer = async (ask: (engine: EvolutionEngine) => object) => {
      try {
        const engine = await loadEngine();
        if (engine) return { ok: true, ...ask(engine) };
        return fail(EVOLUTION_ERROR_CODES.NOT_IMPLEMENTED, 'The Evolution Engine is not available in this build.');
      } catch (error) {
        return fail(error instanceof EvolutionError ? error.code : 'EVOLUTION_FAILED', messageOf(error));
      }
    };

    return [
      defineTool({
        name: 'evolution_request_analysis',
        title: 'Request an Agent Evolution analysis',
        description:
          'Asks the Evolution Engine to analyse one catalog agent (e.g. "pilot") from the evidence of its real executions. Use it when the same agent keeps failing in the same way across cards: repeated QA rejections or trips through the "bug" column, security failures, abandoned tasks, runaway costs. Never use it after one bad run. The analysis runs in the background: the engine needs a recurring pattern, proposes a candidate version, benchmarks it against history and leaves it for a decision. Follow up with evolution_status. Pass cardId, a card of your own mission, when a card prompted the request.',
        input: z.object({ agentId: id, reason: trimmedText(1, 2000), cardId: id.optional() }),
        destructive: true,
        handler: ({ agentId, reason: why, cardId }, context) => {
          if (cardId) guardCardAccess(context, cardId);
          const note = `[maestro${cardId ? `, card ${cardId}` : ''}] ${why}`;
          return answer((engine) => {
            const { accepted, eventId, reason, code } = engine.requestAnalysis({ agentId, note }, 'engine');
            if (!accepted)
              return { accepted, eventId, reason, code, hint: 'Refused — see `reason`. Nothing was started.' };
            const hint = 'Analysis running in the background. Check evolution_status later; do not wait on it.';
            return { accepted, eventId, hint };
          });
        },
      }),
      defineTool({
        name: 'evolution_status',
        title: 'Agent Evolution status',
        description:
          "Read-only. Reports an agent's active version, how much evidence there is, its recurring failure patterns, its open candidates (status, required approvals, benchmark verdict, score and guard flags), suggestions about squad handoffs, whether its evolution is paused, and the result of the last analysis.",
        input: z.object({ agentId: id }),
        handler: ({ agentId }) => answer((engine) => engine.status(agentId)),
      }),
      defineTool({
        name: 'evolution_decide',
        title: 'Decide an Agent Evolution candidate',
        description:
          'Acts on a candidate whose id comes from evolution_status. "test" runs its benchmark again. "await_approval" leaves it for the user; tell them. "reject" rejects it and needs a reason. "apply" approves and promotes it. "promote" promotes one that is approved. "apply" and "promote" work only in autonomous mode, only when the benchmark cleared the policy, and never for a change that needs the user (permissions, secrets, production, security policy, tools, a cost increase): those answer evolution/approval_required; then use "await_approval" and ask the user. With auto-promote off, promotion belongs to the user: "apply" only approves (the candidate waits in APPROVED; tell the user) and "promote" is refused.',
        input: MaestroDecision,
        destructive: true,
        handler: (decision) =>
          answer((engine) => {
            const { candidate, note } = engine.decideAsMaestro(decision);
            return { candidateId: candidate.id, status: candidate.status, note };
          }),
      }),
    ];
  };
