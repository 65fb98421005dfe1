import type { AppState } from '../state/index.ts';
import { createToolKit } from './kit/index.ts';
import { answeringRefusals } from './kit/refusal.ts';
import type { ToolServices } from './kit/services.ts';
import type { ToolDefinition } from './tool.ts';
import { assistantTools } from './tools/assistant.ts';
import { boardTools } from './tools/board.ts';
import { browserTools } from './tools/browser.ts';
import { contextTools } from './tools/context.ts';
import { desktopTools } from './tools/desktop.ts';
import { gitTools } from './tools/git.ts';
import { harnessTools } from './tools/harness.ts';
import { imageTools } from './tools/images.ts';
import { projectMemoryTools, sharedMemoryTools } from './tools/memory.ts';
import { missionTools } from './tools/missions.ts';
import { paneTools } from './tools/panes.ts';
import { reportTools } from './tools/report.ts';
import { securitySkillTools } from './tools/securitySkills.ts';
import { skillReviewTools } from './tools/skillReview.ts';
import { skillTools } from './tools/skills.ts';
import { userTools } from './tools/user.ts';

/** In the order in which agents see them. */
const FAMILIES = [
  paneTools,
  browserTools,
  desktopTools,
  missionTools,
  boardTools,
  reportTools,
  contextTools,
  assistantTools,
  gitTools,
  sharedMemoryTools,
  projectMemoryTools,
  skillTools,
  skillReviewTools,
  securitySkillTools,
  harnessTools,
  userTools,
  imageTools,
];

/** All tools. Built once, when the bridge starts. */
export const buildToolCatalog = (state: AppState, services: ToolServices = {}): ToolDefinition[] => {
  const kit = createToolKit(state, services);
  return FAMILIES.flatMap((family): readonly ToolDefinition[] => family(kit)).map(answeringRefusals);
};
