/** What the CLIs that can lead a mission share. */
import { backendAdapter, modelAdapter, type MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { McpServerSpec } from './mcp.ts';

/** On Windows the CLIs are often scripts, which only the system shell can start. */
export const versionProbeOptions = (): { shell: boolean } => ({ shell: process.platform === 'win32' });

interface ModelChoice {
  /** Null asks for the CLI's own default. */
  model?: string | null;
  squad?: { maestroModel?: string | null } | null;
}

/** The chosen model; without a choice, the squad's model when it belongs to the backend's CLI. */
export const modelForBackend = (options: ModelChoice, backend: MaestroBackend): string | null => {
  if (options.model !== undefined) return options.model;
  const model = options.squad?.maestroModel ?? null;
  const adapter = modelAdapter(model);
  return adapter !== null && adapter === backendAdapter(backend) ? model : null;
};

export const extraMcpServers = <T>(
  options: { extraMcpServers?: Readonly<Record<string, McpServerSpec>> },
  shape: (spec: McpServerSpec) => T,
): Record<string, T> =>
  Object.fromEntries(Object.entries(options.extraMcpServers ?? {}).map(([name, spec]) => [name, shape(spec)]));

const filled = <T>(list: readonly T[] | null | undefined) => (list?.length ? list : undefined);

export const figmaPromptContext = <T>(options: { figma?: readonly T[] | null }) => filled(options.figma);
export const supabasePromptContext = <T>(options: { supabase?: readonly T[] | null }) => filled(options.supabase);
export const vercelPromptContext = <T>(options: { vercel?: readonly T[] | null }) => filled(options.vercel);
