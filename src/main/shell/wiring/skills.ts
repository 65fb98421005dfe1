import path from 'node:path';
import type { Window } from '../../../runtime/window.ts';
import { lazy } from '../../common/lazy.ts';
import type { SkillInstalls } from '../../mcp/tools/skillPorts.ts';
import { skillHandlers } from '../../skills/handlers.ts';
import { SkillStore } from '../../skills/store.ts';
import type { AppState } from '../../state/index.ts';

/** The person's skills, with those that come with the app. */
export const wireSkills = async (state: AppState, resources: string, getWindow: () => Window | null) => {
  const store = new SkillStore();
  state.attachSkills(store);
  await store.seedBuiltins(path.join(resources, 'skills'));

  const loaded = lazy(async () => new (await import('../../skills/installer.ts')).SkillInstaller(store));
  const installer: SkillInstalls = {
    installFromLink: async (...asked) => (await loaded()).installFromLink(...asked),
    installFromPath: async (...asked) => (await loaded()).installFromPath(...asked),
  };
  return { store, installer, handlers: skillHandlers(store, installer, getWindow) };
};
