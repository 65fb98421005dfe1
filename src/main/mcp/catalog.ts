import type { AppState } from '../state/index.ts';
import { createToolKit } from './kit/index.ts';
import { answeringRefusals } from './kit/refusal.ts';
import type { ToolServices } from './kit/services.ts';
import type { ToolDefinition } from './tool.ts';
import { assistantTools } from './tools/assistant.ts';
import { contextTools } from './tools/context.ts';
import { harnessTools } from './tools/harness.ts';
import { paneTools } from './tools/panes.ts';
import { securitySkillTools } from './tools/securitySkills.ts';
import { skillReviewTools } from './tools/skillReview.ts';
import { skillTools } from './tools/skills.ts';
import { userTools } from './tools/user.ts';

/** All tools, in the order in which agents see them. Built once, when the bridge starts. */
export const buildToolCatalog = (state: AppState, services: ToolServices = {}): ToolDefinition[] => {
  const kit = createToolKit(state, services);
  return [
    ...paneTools(kit),
    ...contextTools(kit),
    ...assistantTools(kit),
    ...skillTools(kit),
    ...skillReviewTools(kit),
    ...securitySkillTools(kit),
    ...harnessTools(kit),
    ...userTools(kit),
  ].map(answeringRefusals);
};
