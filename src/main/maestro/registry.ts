import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import { ClaudeCodeMaestro } from './backends/claudeCode.ts';
import { CodexMaestro } from './backends/codex.ts';
import { CursorMaestro } from './backends/cursor.ts';
import { EvuAgentMaestro } from './backends/evuAgent.ts';
import { GeminiMaestro } from './backends/gemini.ts';
import { GrokMaestro } from './backends/grok.ts';
import type { Maestro, MaestroRegistry } from './contract.ts';

/** All CLIs that can lead a mission, the primary one first. */
export const createMaestroRegistry = (primary: Maestro): MaestroRegistry => {
  const others: Maestro[] = [
    new ClaudeCodeMaestro(),
    new CodexMaestro(),
    new GeminiMaestro(),
    new GrokMaestro(),
    new CursorMaestro(),
    new EvuAgentMaestro(),
  ];
  const registry = new Map<MaestroBackend, Maestro>([[primary.id, primary]]);
  for (const maestro of others) if (!registry.has(maestro.id)) registry.set(maestro.id, maestro);
  return registry;
};
