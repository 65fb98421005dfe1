import { decidePaneAdmission } from './admission.ts';
import type { PaneDecisions, Recorder, ReportJudge } from './contract.ts';
import { debugDecision, type MaestroDecisionEngine } from './engine.ts';
import { evaluateOutcome, suggestedNextActionOf } from './outcome.ts';
import { routeAgent, routeModel } from './routing.ts';

/** What the maestro's tools leave to the decision engine. Without one, everything is refused at once. */
export const createMaestroDecisions = (
  engine: () => MaestroDecisionEngine | null,
  log?: Pick<Recorder, 'recordEvaluation'>,
): PaneDecisions & ReportJudge => ({
  enabled: () => engine()?.enabled() ?? false,

  async routeModel(request) {
    const routing = await routeModel(engine(), request);
    const adapter = request.crossProvider ? `cross>${routing.adapter ?? '-'}` : request.adapter;
    debugDecision('which_model', routing, adapter, outcomeWord(routing.model, routing), offeredWord(routing));
    return routing;
  },

  async routeAgent(request) {
    const routing = await routeAgent(engine(), request);
    debugDecision('which_agent', routing, outcomeWord(routing.agentId, routing), offeredWord(routing));
    return routing;
  },

  async admitPane(request) {
    const result = await decidePaneAdmission(engine(), request);
    const { admit, decidedBy } = result.verdict;
    const verdict = `${admit ? 'admit' : 'refuse'} by=${decidedBy} ovix=${outcomeWord(result.outcome, result)}`;
    debugDecision('admit_pane', result, `${request.adapter}/${request.paneKind}`, verdict);
    return result;
  },

  async suggestNextAction(report, site) {
    const evaluation = await evaluateOutcome(engine(), report);
    log?.recordEvaluation(site, evaluation);
    const { verdict, downgraded, suggestedModel, suggestedAgent } = evaluation;
    const extras = { downgraded, model: suggestedModel, agent: suggestedAgent };
    const words = Object.entries(extras).map(([name, value]) => value && `${name}=${value}`);
    debugDecision('next_action', evaluation, outcomeWord(verdict, evaluation), ...words);
    return suggestedNextActionOf(evaluation);
  },
});

const outcomeWord = (outcome: string | null, { refusal }: { refusal: string | null }) => outcome ?? `- (${refusal})`;
const offeredWord = ({ candidatesOffered }: { candidatesOffered: string[] }) => `offered=[${candidatesOffered.join()}]`;
