import { app } from './app.ts';
import { attachment } from './attachment.ts';
import { board } from './board.ts';
import { bots } from './bots.ts';
import { browser } from './browser.ts';
import { contextEngine } from './contextEngine.ts';
import { decisionTrace } from './decisionTrace.ts';
import { events } from './events.ts';
import { evolution } from './evolution.ts';
import { halvek } from './halvek.ts';
import { integration } from './integration.ts';
import { mission } from './mission.ts';
import { onboarding } from './onboarding.ts';
import { pane } from './pane.ts';
import { plugins } from './plugins.ts';
import { projectMemory } from './projectMemory.ts';
import { remote } from './remote.ts';
import { settings } from './settings.ts';
import { setup } from './setup.ts';
import { skills } from './skills.ts';
import { squad } from './squad.ts';
import { supabase } from './supabase.ts';
import { update } from './update.ts';
import { vercel } from './vercel.ts';
import { voice } from './voice.ts';
import { webSessions } from './webSessions.ts';
import { window } from './window.ts';
import { workspace } from './workspace.ts';
import { createWire, type Listener, type Transport } from './wire.ts';

/** The operating system, by the names that the main process uses. */
export type Platform = 'darwin' | 'win32' | 'linux';

const platformHere = (): Platform => {
  const { platform } = navigator;
  return platform.startsWith('Mac') ? 'darwin' : platform.startsWith('Win') ? 'win32' : 'linux';
};

/** Everything that the UI can ask of the main process and hear from it. It keeps nothing and checks nothing. */
export const createEvu = (page: Transport, platform = platformHere()) => {
  const wire = createWire(page);
  return {
    app: app(wire),
    update: update(wire),
    setup: setup(wire),
    workspace: workspace(wire),
    supabase: supabase(wire),
    vercel: vercel(wire),
    integration: integration(wire),
    pane: pane(wire),
    attachment: attachment(wire),
    board: board(wire),
    voice: voice(wire),
    halvek: halvek(wire),
    mission: mission(wire),
    squad: squad(wire),
    browser: browser(wire),
    settings: settings(wire),
    onboarding: onboarding(wire),
    projectMemory: projectMemory(wire),
    contextEngine: contextEngine(wire),
    evolution: evolution(wire),
    decisionTrace: decisionTrace(wire),
    remote: remote(wire),
    skills: skills(wire),
    plugins: plugins(wire),
    bots: bots(wire),
    webSessions: webSessions(wire),
    window: window(wire),
    events: events(wire),
    onVoiceAnnounce: (listener: Listener<'voice:announce'>) => wire.on('voice:announce', listener),
    platform,
  };
};

export type Evu = ReturnType<typeof createEvu>;
