import { homedir } from 'node:os';
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import { chooseFolder } from '../../runtime/dialogs.ts';
import type { Window } from '../../runtime/window.ts';
import type { SkillInstalls } from '../mcp/tools/skillPorts.ts';
import { say } from '../state/texts.ts';
import type { SkillStore } from './store.ts';

export const skillHandlers = (store: SkillStore, installer: SkillInstalls, getWindow: () => Window | null) => {
  let uploaded = '';
  return {
    'skill:list': () => store.list(),
    'skill:view': async ({ skillId, file }) => ({ content: await store.view(skillId, file) }),
    'skill:installLink': ({ link, replace }) => installer.installFromLink(link, { replace }),
    'skill:installUpload': async ({ from, replace }) => {
      // A replacement follows on an upload, and means the same source.
      if (!replace) {
        const window = getWindow();
        const chosen =
          from === 'folder'
            ? window && (await chooseFolder(say('pickSkillFolder'), homedir(), say('noFolderDialog')))
            : (await window?.chooseFiles())?.[0];
        if (!chosen) return { installed: [], replaced: [], left: [], skipped: [], canceled: true };
        uploaded = chosen;
      }
      return { ...(await installer.installFromPath(uploaded, { replace })), canceled: false };
    },
    'skill:remove': async ({ skillId }) => ({ removed: await store.remove(skillId) }),
  } satisfies Handlers<Extract<ChannelName, `skill:${string}`>, Window>;
};
