import type { AdapterId } from '@halvek/shared/domain/adapter';
import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendAdapter, resolveMaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Settings } from '@halvek/shared/ipc/settings';
import { useApp } from './store/app.ts';

/**
 * The program of a pane for which none was picked. "claude" is what the settings begin with, so where Claude Code is not
 * ready, it gives way to the maestro's program, or else to the first one that is.
 */
export const usualAdapter = async ({ defaultAdapter, maestro, maestroModel }: Settings): Promise<AdapterId> => {
  if (defaultAdapter !== 'claude') return defaultAdapter;
  const known = useApp.getState().clis;
  const clis = known.length > 0 ? known : await evu.app.detectClis().catch(() => []);
  if (clis.some((cli) => cli.adapter === 'claude' && isCliUsable(cli))) return defaultAdapter;
  const { backend } = resolveMaestroBackend(maestro, clis, maestroModel);
  const leader = backend === null || backend === 'mock' ? resolveMaestroBackend('auto', clis).backend : backend;
  return (leader && backendAdapter(leader)) ?? defaultAdapter;
};
