import { existsSync } from 'node:fs';
import type { SessionType } from '../../contract.ts';

export const detectSession = (env: NodeJS.ProcessEnv): SessionType => {
  const declared = env.XDG_SESSION_TYPE?.toLowerCase();
  if (declared === 'x11' && env.DISPLAY) return 'x11';
  if (declared === 'wayland' || env.WAYLAND_DISPLAY) return env.DISPLAY ? 'xwayland' : 'wayland';
  return env.DISPLAY ? 'x11' : 'unknown';
};

/** The system's own has the bindings, which a version manager's lacks. With -I it imports nothing from our folder. */
export const systemPython = (): string => (existsSync('/usr/bin/python3') ? '/usr/bin/python3' : 'python3');

/** In order of preference; the file's path follows the arguments. Programs for X11 capture black on Wayland. */
const SHOT_TOOLS = [
  { program: 'grim', args: [], sessions: ['xwayland', 'wayland'] },
  { program: 'spectacle', args: ['-b', '-n', '-o'], sessions: ['x11', 'xwayland', 'wayland'] },
  { program: 'scrot', args: ['-o'], sessions: ['x11'] },
  { program: 'import', args: ['-window', 'root'], sessions: ['x11'] },
  { program: 'gnome-screenshot', args: ['-f'], sessions: ['x11'] },
];

export const shotToolsFor = (session: SessionType) => SHOT_TOOLS.filter(({ sessions }) => sessions.includes(session));
