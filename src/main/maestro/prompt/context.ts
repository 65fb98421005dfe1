/** What the maestro's standing instructions depend on. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { FigmaMode, VercelAuthMode } from '@halvek/shared/domain/integrations';
import type { Agent, Squad } from '@halvek/shared/domain/squad';

export type FigmaPromptSource = {
  serverName: string;
  name: string;
  mode: FigmaMode;
  fileUrls: readonly string[];
  notes: string;
};
export type SupabasePromptConnection = {
  serverName: string;
  name: string;
  readOnly: boolean;
  projectRef?: string | null;
  notes: string;
};
export type VercelPromptConnection = {
  serverName: string;
  name: string;
  authMode: VercelAuthMode;
  authorized: boolean;
  projectName?: string | null;
  projectId?: string | null;
  teamId?: string | null;
  notes: string;
};

export type PromptContext = {
  squad: Squad | null;
  /** The squad's roles, each with the model that it runs on in this mission. */
  roster: readonly Agent[];
  modelPool: readonly string[];
  locale: string;
  backend: MaestroBackend;
  /** It waits for the next message by itself; the others end when their turn does. */
  isClaudeFamily: boolean;
  contextEngine: boolean;
  /** Whether the app chooses the program and model of each pane. */
  decisionEngine: boolean;
  /** Whether agents are improved by what they did. */
  agentEvolution: boolean;
  defaultAdapter: AdapterId | null;
  figma: readonly FigmaPromptSource[];
  supabase: readonly SupabasePromptConnection[];
  vercel: readonly VercelPromptConnection[];
};

/** A part of the instructions; empty where it has nothing to say. */
export type PromptSection = (context: PromptContext) => string;
