import { figmaPromptContext, supabasePromptContext, vercelPromptContext } from '@halvek/adapters/maestro';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { MaestroConfigureOptions } from '../contract.ts';
import { buildSystemPrompt } from '../prompt/systemPrompt.ts';

/** The standing instructions of a run. Without a backend they are those for Claude Code. */
export const systemPromptFor = (options: MaestroConfigureOptions, backend?: MaestroBackend): string =>
  buildSystemPrompt(options.squad, options.locale, {
    figma: figmaPromptContext(options),
    supabase: supabasePromptContext(options),
    vercel: vercelPromptContext(options),
    contextEngine: options.contextEngine,
    decisionEngine: options.decisionEngine,
    agentEvolution: options.agentEvolution,
    mission: options.mission,
    defaultAdapter: options.defaultAdapter,
    backend,
  });
