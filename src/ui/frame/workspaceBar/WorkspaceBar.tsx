import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type AppScreen, useApp } from '../../store/app.ts';

/** The program and model chosen for a new pane. */
export interface NewPanePick {
  adapter: AdapterId;
  model?: string;
}

const screens: AppScreen[] = [
  'home',
  'cockpit',
  'squads',
  'bots',
  'evolution',
  'webSessions',
  'skills',
  'memory',
  'subscriptions',
  'plugins',
  'context',
  'marketplace',
  'settings',
  'onboarding',
];

/** The open workspaces, and the ways to every screen. */
export function WorkspaceBar({ onNewPane }: { onNewPane: (pick?: NewPanePick) => void }) {
  const { screen, setScreen } = useApp();
  return (
    <nav className="workspacebar" data-tour="workspace-bar">
      {screens.map((name) => (
        <button
          key={name}
          type="button"
          className={`text-action ${name === screen ? 'text-action-accent' : ''}`}
          onClick={() => setScreen(name)}
        >
          {name}
        </button>
      ))}
      <button type="button" className="text-action text-action-accent" onClick={() => onNewPane()}>
        + pane
      </button>
    </nav>
  );
}
