/**
 * The maestro's standing instructions. Every tool, field and refusal that they name is one that our tools serve: the two
 * change together.
 */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import { resolveAgentModel, resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import { agentById } from '../../catalogue/agents.ts';
import type {
  FigmaPromptSource,
  PromptContext,
  PromptSection,
  SupabasePromptConnection,
  VercelPromptConnection,
} from './context.ts';
import { agentEvolution, executorReports, missionBoard } from './sections/board.ts';
import { contextEngine } from './sections/contextEngine.ts';
import { defaultAdapter, dispatch, modelPool } from './sections/dispatch.ts';
import { continuousQa, economyRules, mockContracts, parallelDispatch, rotationChecklist } from './sections/fleet.ts';
import { figmaSources, nativeIntegrations } from './sections/integrations.ts';
import { projectMemory, skillReviewMissions, skills } from './sections/knowledge.ts';
import { endToEndFlow, qaFlow, securityGate } from './sections/quality.ts';
import { existingProject, inviolableRule, languagePolicy, opening } from './sections/role.ts';
import { squad, turnSection } from './sections/squad.ts';
import { decisionsAndStalls, otherRules, userMessages } from './sections/user.ts';
import { workCycle } from './sections/workCycle.ts';

const SECTIONS: readonly PromptSection[] = [
  opening,
  inviolableRule,
  languagePolicy,
  existingProject,
  projectMemory,
  skills,
  skillReviewMissions,
  workCycle,
  parallelDispatch,
  mockContracts,
  continuousQa,
  rotationChecklist,
  missionBoard,
  executorReports,
  agentEvolution,
  qaFlow,
  securityGate,
  endToEndFlow,
  economyRules,
  dispatch,
  defaultAdapter,
  figmaSources,
  nativeIntegrations,
  contextEngine,
  decisionsAndStalls,
  userMessages,
  otherRules,
  squad,
  modelPool,
  turnSection,
];

export type PromptExtras = {
  figma?: readonly FigmaPromptSource[];
  supabase?: readonly SupabasePromptConnection[];
  vercel?: readonly VercelPromptConnection[];
  contextEngine?: boolean;
  /** Whether the app chooses the program and model of panes; asked anew at each start. */
  decisionEngine?: boolean;
  agentEvolution?: boolean;
  mission?: { modelPool?: readonly string[]; agentModels?: Readonly<Record<string, string>> };
  defaultAdapter?: AdapterId | null;
  /** The maestro's own program; absent for those that run as Claude Code does. */
  backend?: MaestroBackend | undefined;
};

export const buildSystemPrompt = (
  team: Squad | null | undefined,
  locale: string,
  extras: PromptExtras = {},
): string => {
  const { mission, backend = 'claude-code' } = extras;
  const context: PromptContext = {
    squad: team ?? null,
    roster: (team?.agentIds ?? []).flatMap((id) => {
      const agent = agentById(id);
      if (!agent) return [];
      const model = resolveAgentModel(id, mission?.agentModels, team?.agentModels, agent.model);
      return [{ ...agent, model: model ?? agent.model }];
    }),
    modelPool: resolveModelPool(mission?.modelPool, team?.modelPool),
    locale,
    backend,
    isClaudeFamily: backend === 'claude-code',
    contextEngine: extras.contextEngine === true,
    decisionEngine: extras.decisionEngine === true,
    agentEvolution: extras.agentEvolution === true,
    defaultAdapter: extras.defaultAdapter ?? null,
    figma: extras.figma ?? [],
    supabase: extras.supabase ?? [],
    vercel: extras.vercel ?? [],
  };
  return SECTIONS.map((section) => section(context))
    .filter(Boolean)
    .join('\n\n');
};
