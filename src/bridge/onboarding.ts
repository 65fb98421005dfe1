import type { Wire } from './wire.ts';

export const onboarding = ({ call }: Wire) => ({
  complete: () => call('onboarding:complete'),
});
