import { mkdir } from 'node:fs/promises';
import { setTimeout as wait } from 'node:timers/promises';
import type { Input } from '@halvek/shared/ipc/channels/index';
import { preTrust } from '../../panes/cliSupport.ts';
import type { AppState } from '../index.ts';

/** What a person would type to sign in. The program then asks them in its own terminal. */
export const CLI_LOGIN_COMMAND: Record<Input<'app:cliLogin'>['adapter'], string> = {
  claude: 'claude',
  codex: 'codex login',
  gemini: 'gemini',
  grok: 'grok login',
  cursor: 'cursor-agent login',
};

type ShellPanes = Pick<AppState['panes'], 'createPane' | 'whenPaneReady' | 'writeToPane' | 'scrollbackWithEnd'>;

/**
 * Opens a shell pane and answers its id at once; the command is typed when the shell is ready. It runs in the app's own
 * empty `folder`: in that of a project, the program would start what the project brings, though nobody trusts it yet.
 */
export const openCliLogin = async (
  panes: ShellPanes,
  folder: string,
  { adapter, workspaceId }: Input<'app:cliLogin'>,
): Promise<{ paneId: string }> => {
  await mkdir(folder, { recursive: true });
  // Else Claude Code begins with a question about the folder, and takes "/login" for the answer.
  if (adapter === 'claude') await preTrust(adapter, folder).catch(() => {});
  const { id: paneId } = await panes.createPane({ workspaceId, adapter: 'shell', engine: 'real', cwd: folder });
  typeLogin(panes, paneId, adapter).catch(() => {}); // the pane was closed meanwhile
  return { paneId };
};

const typeLogin = async (panes: ShellPanes, paneId: string, adapter: Input<'app:cliLogin'>['adapter']) => {
  await panes.whenPaneReady(paneId);
  panes.writeToPane(paneId, `${CLI_LOGIN_COMMAND[adapter]}\r`);
  if (adapter !== 'claude') return;
  const printed = () => panes.scrollbackWithEnd(paneId);
  // It loads in silence, and takes all that was typed by then for one text, with the key in it. Without it, the person may be
  // at work in the shell already, and the key would run what they have typed.
  if (!(await until(() => printed().data.includes('Claude Code'), 25_000))) return;
  await awaitPaneQuiet(panes, paneId, 1500, 25_000);
  const { end } = printed();
  panes.writeToPane(paneId, '/login');
  await until(() => printed().end > end, 5000);
  await wait(300);
  panes.writeToPane(paneId, '\r');
};

/** False when it was not so within `capMs`. */
const until = async (isSo: () => boolean, capMs: number): Promise<boolean> => {
  const start = Date.now();
  while (!isSo()) {
    if (Date.now() - start >= capMs) return false;
    await wait(150);
  }
  return true;
};

/** Until the pane has printed nothing for `quietMs`; after `capMs` in any case. */
export const awaitPaneQuiet = async (
  panes: Pick<ShellPanes, 'scrollbackWithEnd'>,
  paneId: string,
  quietMs: number,
  capMs: number,
): Promise<void> => {
  let quietSince = Date.now();
  let printed = panes.scrollbackWithEnd(paneId).end;
  await until(() => {
    const now = panes.scrollbackWithEnd(paneId).end;
    if (now !== printed) quietSince = Date.now();
    printed = now;
    return Date.now() - quietSince >= quietMs;
  }, capMs);
};
