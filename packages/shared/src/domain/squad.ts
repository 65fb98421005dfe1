import { z } from 'zod';
import { count } from '../schema.ts';
import { own } from '../values.ts';
import { AdapterId, Effort } from './adapter.ts';

/** A role of the catalogue with what it runs on by default. */
export const Agent = z.object({
  id: z.string(),
  name: z.string(),
  shortLabel: z.string(), // the badge in the pane header
  adapter: AdapterId,
  model: z.string(),
  effort: Effort,
  systemPrompt: z.string(),
  skills: z.array(z.string()),
  accent: z.string(), // a colour token of the style sheet, or a hexadecimal colour
  description: z.string(),
});
export type Agent = z.infer<typeof Agent>;

/** Which agent takes a kind of task. */
export const Recipe = z.object({
  id: z.string(),
  taskType: z.string(),
  agentId: z.string(),
  notes: z.string(), // a hint for the maestro
});
export type Recipe = z.infer<typeof Recipe>;

export const Skill = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  source: z.enum(['builtin', 'marketplace', 'generated']),
});
export type Skill = z.infer<typeof Skill>;

/** A reusable team: a fixed row of the catalogue ("template"), or one that the user made. */
export const Squad = z.object({
  id: z.string(),
  name: z.string(),
  outcome: z.string(),
  description: z.string(),
  maestroAgentId: z.string(),
  agentIds: z.array(z.string()),
  recipeIds: z.array(z.string()),
  briefTemplate: z.string(), // the user replaces its placeholders by hand
  tier: z.enum(['free', 'pro', 'ultra']), // a label only
  expectedPanes: z.int().min(1),
  gates: count(),
  source: z.enum(['template', 'custom']).default('template'),
  maestroModel: z.string().nullable().default(null), // null: what the settings choose
  modelPool: z.array(z.string()).default([]), // empty: every model
  agentModels: z.record(z.string(), z.string()).default({}), // by agent id
  agentEfforts: z.record(z.string(), Effort).default({}), // by agent id; the maestro's own stands under its agent
});
export type Squad = z.infer<typeof Squad>;

/** The models that a mission may use, always a new list; empty means every model. */
export const resolveModelPool = (missionPool?: readonly string[], squadPool?: readonly string[]): string[] => [
  ...((missionPool?.length ? missionPool : squadPool) ?? []),
];

export const resolveAgentModel = (
  agentId: string,
  missionAgentModels?: Readonly<Record<string, string>>,
  squadAgentModels?: Readonly<Record<string, string>>,
  catalogDefault?: string | null,
): string | null =>
  own(missionAgentModels ?? {}, agentId) ?? own(squadAgentModels ?? {}, agentId) ?? catalogDefault ?? null;

export const resolveAgentEffort = (
  agentId: string | null | undefined,
  squadAgentEfforts?: Readonly<Record<string, Effort>>,
  catalogDefault?: Effort | null,
): Effort | null => (agentId ? own(squadAgentEfforts ?? {}, agentId) : undefined) ?? catalogDefault ?? null;
