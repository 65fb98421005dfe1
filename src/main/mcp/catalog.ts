import type { AppState } from '../state/index.ts';
import { createToolKit, type ToolKit } from './kit/index.ts';
import { answeringRefusals } from './kit/refusal.ts';
import type { ToolServices } from './kit/services.ts';
import { handingOverMessages } from './kit/unheard.ts';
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
];

/** Tools that belong together. The kit holds the guards that all families share. */
export type ToolFamily = (kit: ToolKit) => readonly ToolDefinition[];

/** All tools, those that the capabilities bring in the order given. Built once, when the bridge starts. */
export const buildToolCatalog = (
  state: AppState,
  services: ToolServices = {},
  ofCapabilities: readonly ToolFamily[] = [imageTools],
): ToolDefinition[] => {
  const kit = createToolKit(state, services);
  const families: ToolFamily[] = [...FAMILIES, ...ofCapabilities];
  return families
    .flatMap((family) => family(kit))
    .map(answeringRefusals)
    .map(handingOverMessages(state));
};
