import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import { openExternal } from '../../runtime/openExternal.ts';
import { websiteUrl } from '../common/endpoints.ts';
import type { UpdateCheckService } from './check.ts';
import type { AppUpdaterService } from './updater.ts';

const websitePages = { download: '/download', 'release-notes': '/download/versoes' };

export const updateHandlers = (
  updates: UpdateCheckService,
  updater: AppUpdaterService,
): Handlers<ChannelsOf<'update'>> => ({
  'update:getStatus': () => updates.getStatus(),
  'update:check': () => updates.check(),
  'update:download': () => {
    updater.download();
    return updates.getStatus();
  },
  'update:install': () => updater.install(),
  'update:openPage': async ({ page }) => {
    const website = websiteUrl();
    if (!website) throw new Error('The address of the website is not known in this build.');
    await openExternal(new URL(websitePages[page], website).href);
    return { opened: true };
  },
});
