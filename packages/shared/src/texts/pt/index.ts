import type { en } from '../en/index.ts';
import type { Translation } from '../translation.ts';
import { app } from './app.ts';
import { attachments } from './attachments.ts';
import { board } from './board.ts';
import { browser } from './browser.ts';
import { common } from './common.ts';
import { depsSetup } from './depsSetup.ts';
import { grid } from './grid.ts';
import { home } from './home.ts';
import { memory } from './memory.ts';
import { missions } from './missions.ts';
import { modelSetup } from './modelSetup.ts';
import { newPaneMenu } from './newPaneMenu.ts';
import { onboarding } from './onboarding.ts';
import { pane } from './pane.ts';
import { plugins } from './plugins.ts';
import { questions } from './questions.ts';
import { settings } from './settings.ts';
import { skillReview } from './skillReview.ts';
import { squads } from './squads.ts';
import { subscriptions } from './subscriptions.ts';
import { syncMobile } from './syncMobile.ts';
import { tasks } from './tasks.ts';
import { telemetrySetup } from './telemetrySetup.ts';
import { titlebar } from './titlebar.ts';
import { update } from './update.ts';
import { usage } from './usage.ts';
import { voice } from './voice.ts';
import { webSessions } from './webSessions.ts';
import { workspace } from './workspace.ts';
import { workspacebar } from './workspacebar.ts';

/** The texts of the UI in Brazilian Portuguese. */
export const pt: Translation<typeof en> = {
  app,
  titlebar,
  workspacebar,
  missions,
  tasks,
  pane,
  grid,
  attachments,
  squads,
  settings,
  syncMobile,
  onboarding,
  depsSetup,
  telemetrySetup,
  modelSetup,
  voice,
  common,
  workspace,
  plugins,
  memory,
  subscriptions,
  usage,
  home,
  skillReview,
  board,
  questions,
  update,
  browser,
  webSessions,
  newPaneMenu,
};
