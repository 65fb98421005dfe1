import { z } from 'zod';
import { DependencyId, DependencyInstallResult, DependencyStatus } from '../../domain/dependencies.ts';
import { channel } from '../channel.ts';

export const setupChannels = {
  'setup:detectDependencies': channel(z.void(), z.array(DependencyStatus)),
  'setup:installDependencies': channel(
    z.object({ ids: z.array(DependencyId) }),
    z.object({ results: z.array(DependencyInstallResult) }),
  ),
};
