import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Wire } from './wire.ts';

export const workspace = ({ call }: Wire) => ({
  pick: () => call('workspace:pick'),
  inspect: (path: string) => call('workspace:inspect', { path }),
  open: (path: string) => call('workspace:open', { path }),
  activate: (workspaceId: string) => call('workspace:activate', { workspaceId }),
  close: (workspaceId: string) => call('workspace:close', { workspaceId }),
  skillReviewOffered: (workspaceId: string) => call('workspace:skillReviewOffered', { workspaceId }),
  setFigmaSources: (workspaceId: string, sources: Arg<'workspace:setFigmaSources'>['sources']) =>
    call('workspace:setFigmaSources', { workspaceId, sources }),
  setAppUrl: (workspaceId: string, appUrl: string | null) => call('workspace:setAppUrl', { workspaceId, appUrl }),
  testFigma: (workspaceId: string, sourceId: string) => call('figma:test', { workspaceId, sourceId }),
});
