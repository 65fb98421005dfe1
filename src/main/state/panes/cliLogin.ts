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
  // It loads in silence, and takes all that was typed by then for one text, with the key in it.
  await awaitOutput(panes, paneId, ({ data }) => data.includes('Claude Code'), 25_000);
  await awaitPaneQuiet(panes, paneId, 1500, 25_000);
  const { end } = panes.scrollbackWithEnd(paneId);
  panes.writeToPane(paneId, '/login');
  await awaitOutput(panes, paneId, (printed) => printed.end > end, 5000);
  await wait(300);
  panes.writeToPane(paneId, '\r');
};

/** Until the pane has printed that; after `capMs` in any case. */
const awaitOutput = async (
  panes: Pick<ShellPanes, 'scrollbackWithEnd'>,
  paneId: string,
  isIn: (printed: ReturnType<ShellPanes['scrollbackWithEnd']>) => boolean,
  capMs: number,
): Promise<void> => {
  const start = Date.now();
  while (!isIn(panes.scrollbackWithEnd(paneId)) && Date.now() - start < capMs) await wait(150);
};

/** Until the pane has printed nothing for `quietMs`; after `capMs` in any case. */
export const awaitPaneQuiet = async (
  panes: Pick<ShellPanes, 'scrollbackWithEnd'>,
  paneId: string,
  quietMs: number,
  capMs: number,
): Promise<void> => {
  const start = Date.now();
  let printed = panes.scrollbackWithEnd(paneId).end;
  let quietSince = start;
  while (Date.now() - quietSince < quietMs && Date.now() - start < capMs) {
    await wait(150);
    const now = panes.scrollbackWithEnd(paneId).end;
    if (now !== printed) quietSince = Date.now();
    printed = now;
  }
};
