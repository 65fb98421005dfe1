import { app } from './app.ts';
import { attachments } from './attachments.ts';
import { board } from './board.ts';
import { bots } from './bots.ts';
import { browser } from './browser.ts';
import { common } from './common.ts';
import { contextEngine } from './contextEngine.ts';
import { depsSetup } from './depsSetup.ts';
import { evolution } from './evolution.ts';
import { grid } from './grid.ts';
import { halvek } from './halvek.ts';
import { home } from './home.ts';
import { marketplace } from './marketplace.ts';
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
import { skills } from './skills.ts';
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

/** The texts of the UI in English. The other languages have the same keys and placeholders. */
export const en = {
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
  halvek,
  marketplace,
  common,
  workspace,
  skills,
  plugins,
  bots,
  memory,
  subscriptions,
  usage,
  home,
  skillReview,
  board,
  questions,
  contextEngine,
  update,
  browser,
  webSessions,
  newPaneMenu,
  evolution,
} as const;
