import { z } from 'zod';
import { channel } from '../channel.ts';

export const onboardingChannels = {
  'onboarding:complete': channel(z.void(), z.object({ onboarded: z.boolean() })),
};
