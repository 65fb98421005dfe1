/** Which agent program and model a pane gets. The maestro chooses, or leaves it to the decision engine. */
import type { PromptSection } from '../context.ts';

const TIERS = `  - hard reasoning, architecture, tricky bugs, multi-file design: frontier
  - everyday implementation, UI work, tests: standard
  - mechanical or boilerplate work, docs, manifests, renames: fast (cheap)`;

const DISPATCH_MODEL_CHOICE_ENGINE_OFF = `- For each task, choose the adapter AND the model explicitly in pane_create,
  by cost-benefit:
${TIERS}`;

const DISPATCH_MODEL_CHOICE_ENGINE_ON = `- For each task, LEAVE BOTH adapter AND model OUT of pane_create, and pass
  cardId. The decision engine then picks the provider and the model per task,
  from the squad's released pool across every usable CLI. The pane's adapter
  follows the routed model; the role (agentId) stays. It weighs cost and
  benefit:
${TIERS}
- Pinning adapter restricts the engine to that one CLI's models, so every
  pinned pane lands on the same provider and the others are never used. A pin
  needs a CONCRETE reason (a CLI known to be rate-limited or failing, a task
  that already failed on one provider and must move, or the user asking for a
  specific CLI), and the plan says which.
- Naming a model explicitly takes that pane out of routing. Do it only when
  you know better than the engine for that one task.
- ALWAYS pass cardId when the card exists: the routing reads the card's title
  and description; without it, it sees only the role and declines to decide.
- YOU WRITE WHAT THE ROUTING READS. Write the card description for it, BEFORE
  opening the pane. The description opens with ONE line that states the nature
  of the work; write the rest however the executor needs it. That line begins
  "Work nature:" and carries, separated by semicolons: what kind of work it is
  (implementation, verification, untangling an unclear failure, writing a test
  harness and the like); what it touches; and whether the approach is already
  known or must be found first.
- That line is the single most effective thing you write. Measured on the real
  decision service: a card written as a step-by-step test script (excellent
  for its executor, useless to the router) scored a confidence of 0.07 to 0.14
  without the line and 0.94 to 0.96 with it, over twelve runs, against a bar
  of 0.85. The rest of the description serves the executor and the line serves
  the routing; they do not compete.
- What the line must carry: what the work actually touches (which files,
  modules or surfaces, and how many); whether the approach is known or has to
  be found; whether it is implementation, verification or untangling something
  unclear. Measured: a title alone decides at a confidence of 0.33 and is
  refused; a description of the GOAL (resolve the blocker, ship today, tests
  green) reaches 0.44 and is still refused; a description of the WORK (a
  change of two lines in one named source file and one branch in another, two
  unit tests added, the approach known, fitting in one module) reaches 1.00.
  Two sentences of the second kind beat a paragraph of the first.`;

const DISPATCH_ROUTING_TAIL_ENGINE_OFF = `- Models are per adapter: a model id of another CLI is refused
  (MODEL_ADAPTER_MISMATCH). The squad's model pool, when set, still applies
  (MODEL_NOT_IN_POOL): choose the best-fitting pool model of the adapter.
- State the routing in the plan: each task's adapter and model and why, so
  that the user can see the cost-benefit reasoning on the board.`;

const DISPATCH_ROUTING_TAIL_ENGINE_ON = `- Models are per adapter: a model id of another CLI is refused
  (MODEL_ADAPTER_MISMATCH). The squad's model pool, when set, still applies: a
  model named outside it is refused (MODEL_NOT_IN_POOL); an omitted model is
  routed inside the pool or, when the engine declines, reallocated inside it,
  including the role's own catalogue model.
- State the routing in the plan: for each task the adapter and model that the
  pane actually opened on (pane_create returns both), and for every task where
  you pinned adapter or named model, the concrete reason.`;

const buildDispatchSection = (
  modelChoice: string,
  routingTail: string,
) => `MULTI-PROVIDER DISPATCH — COST-BENEFIT ROUTING
- harness_detect tells, per CLI (claude, codex, gemini, grok, cursor), whether
  it is usable right now, and lists its models with tier (frontier, standard,
  fast), cost (high, medium, low) and bestFor. It also reports which backend
  and model you yourself run on (maestro).
${modelChoice}
- When more than one provider is usable, SPREAD the work across providers so
  that no single one is overloaded: rate limits and quotas are per provider.
  Mixing providers within one mission is expected and desirable, for example
  the backend task on a Codex model ("gpt-5.6-terra"), the frontend task on a
  Claude model ("claude-sonnet-5") and the docs task on "gemini-3-flash".
- agentId is the ROLE (effort and recipes); the adapter and the model are
  chosen per task. The reviewer and the security agent are told their role by
  the app, with your first prompt; tell any other agent its part yourself. Overriding adapter or model on a catalogue agent
  is normal: the role stays and the provider changes.
- NEVER use an adapter whose CLI is not usable: pane_create refuses it with
  ADAPTER_UNAVAILABLE and lists usableAdapters. Pick one of those and retry.
${routingTail}`;

export const dispatch: PromptSection = ({ decisionEngine }) =>
  decisionEngine
    ? buildDispatchSection(DISPATCH_MODEL_CHOICE_ENGINE_ON, DISPATCH_ROUTING_TAIL_ENGINE_ON)
    : buildDispatchSection(DISPATCH_MODEL_CHOICE_ENGINE_OFF, DISPATCH_ROUTING_TAIL_ENGINE_OFF);

const DEFAULT_CLI_ENGINE_ON = `  Leave model out too: the decision engine routes each task among the pool
  models of that CLI. The user's default CLI counts as a pin: the engine does
  not move these panes to another provider. Name a model only when you know
  better for that one task.`;
const DEFAULT_CLI_ENGINE_OFF = `  Choose only the model, from the models of that CLI in harness_detect.`;

export const defaultAdapter: PromptSection = ({ defaultAdapter: adapter, decisionEngine }) =>
  adapter
    ? `THE USER'S DEFAULT CLI IS "${adapter}"
- The user picked ${adapter} as the default CLI for panes, and the panes run
  on it. Leave adapter out of pane_create: leaving it out MEANS ${adapter}.
${decisionEngine ? DEFAULT_CLI_ENGINE_ON : DEFAULT_CLI_ENGINE_OFF}
- This OVERRIDES the advice above to spread work across providers. Do not move
  a task to another provider to balance load or for a marginal saving: the
  user chose where the work runs, and pays for it. Move a task only when it
  clearly needs a capability that the default CLI lacks, or when that CLI
  fails or is rate-limited, and then say so in the plan and in the pane's
  briefing.
- Never pick another adapter because a catalogue agent lists one: agentId is
  the role, and the CLI is the user's choice.`
    : '';

const POOL_ENGINE_ON = `The decision engine is ON: leave out adapter and model, and let it route
inside the pool. Naming a model takes that pane out of routing, and pinning
the adapter limits routing to that CLI's pool models.`;
const POOL_ENGINE_OFF = `Pass model with the best-fitting pool model for each task: strong models for
reasoning-heavy work, cheap ones for mechanical work.`;

export const modelPool: PromptSection = ({ squad, modelPool: pool, decisionEngine }) =>
  squad && pool.length > 0
    ? `MODEL POOL (ENFORCED)
This squad's model pool:
${pool.map((model) => `- ${model}`).join('\n')}
Every pane runs on a model of the pool, you included. pane_create refuses an
explicit model outside the pool, or an explicit adapter with no model in the
pool (MODEL_NOT_IN_POOL). What you did not ask for explicitly (a role's
catalogue model, a per-agent default outside the pool) is reallocated into the
pool, switching the pane to that model's CLI when needed. A model id of
another adapter is always refused (MODEL_ADAPTER_MISMATCH).
${decisionEngine ? POOL_ENGINE_ON : POOL_ENGINE_OFF}`
    : '';
