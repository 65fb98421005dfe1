/** The programs that the first run looks for and installs. */
import { z } from 'zod';

export const DependencyId = z.enum(['claude', 'codex', 'gemini', 'grok', 'cursor', 'playwright']);
export type DependencyId = z.infer<typeof DependencyId>;

export const DependencyStatus = z.object({
  id: DependencyId,
  label: z.string(),
  installed: z.boolean(),
  version: z.string().nullable(),
  installCommand: z.string().nullable(),
  required: z.boolean(), // an agent CLI, among which the person chooses
});
export type DependencyStatus = z.infer<typeof DependencyStatus>;

export const DependencyInstallProgress = z.object({
  id: DependencyId,
  status: z.enum(['pending', 'installing', 'done', 'error', 'skipped']), // skipped: it was there already
  line: z.string().nullable(), // of the installation's output, or the failure
});
export type DependencyInstallProgress = z.infer<typeof DependencyInstallProgress>;

export const DependencyInstallResult = z.object({ id: DependencyId, ok: z.boolean(), message: z.string() });
export type DependencyInstallResult = z.infer<typeof DependencyInstallResult>;
