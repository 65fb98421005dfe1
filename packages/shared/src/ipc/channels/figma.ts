import { z } from 'zod';
import { FigmaTestResult } from '../../domain/integrations.ts';
import { channel } from '../channel.ts';

export const figmaChannels = {
  'figma:test': channel(z.object({ workspaceId: z.string(), sourceId: z.string() }), FigmaTestResult),
};
