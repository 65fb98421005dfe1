import path from 'node:path';
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../runtime/window.ts';
import type { SkillInstalls } from '../mcp/tools/skillPorts.ts';
import { SKILL_FILE, type SkillStore } from './store.ts';

export const skillHandlers = (store: SkillStore, installer: SkillInstalls, getWindow: () => Window | null) => {
  let uploaded = '';
  return {
    'skill:list': () => store.list(),
    'skill:view': async ({ skillId, file }) => ({ content: await store.view(skillId, file) }),
    'skill:installLink': ({ link, replace }) => installer.installFromLink(link, { replace }),
    'skill:installUpload': async ({ replace }) => {
      // A replacement follows on an upload, and means the same file.
      if (!replace) {
        const [chosen] = (await getWindow()?.chooseFiles()) ?? [];
        if (!chosen) return { installed: [], replaced: [], left: [], skipped: [], canceled: true };
        // The dialog shows files only: a skill's folder is chosen by the SKILL.md in it.
        uploaded = path.basename(chosen) === SKILL_FILE ? path.dirname(chosen) : chosen;
      }
      return { ...(await installer.installFromPath(uploaded, { replace })), canceled: false };
    },
    'skill:remove': async ({ skillId }) => ({ removed: await store.remove(skillId) }),
  } satisfies Handlers<Extract<ChannelName, `skill:${string}`>, Window>;
};
