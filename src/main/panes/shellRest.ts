import { hasOtherScreen, lastRow, looksLikeShellPrompt, readsCommand } from './detect.ts';
import type { Foreground } from './keyReader.ts';
import type { Terminal } from './pty.ts';

/** What shells show while a quote, a block or a text that was begun with "<<" is still open. */
const AWAITS_MORE =
  /^(?:(?:[bd]?quote|heredocd?|cmd(?:and|or|subst)|(?:cur|sub)sh|pipe|for|while|if|then|else|case|function) ?)*>$/;

export const awaitsMore = (output: string): boolean => AWAITS_MORE.test(lastRow(output));

/** They show shells of their own, or another machine's, which can show them in turn. */
const WITH_SHELLS = /^(?:tmux|screen|ssh|mosh|docker|podman|kubectl)\b/;

/** It has the whole terminal, and any text in it may look like a prompt. */
export const isEditor = (program: Foreground | null, output: string): boolean =>
  program !== null && !program.isOwn && hasOtherScreen(output) && !WITH_SHELLS.test(program.name);

/** Whether a shell waits for a command. `promptRow` is its prompt, where that looks like one of an open quote. */
export const restsAtPrompt = async (
  terminal: Pick<Terminal, 'foreground' | 'keyMode'>,
  output: string,
  promptRow: string | undefined,
): Promise<boolean> => {
  if (awaitsMore(output) && lastRow(output) !== promptRow) return false;
  if (readsCommand(output)) return true;
  const looksSo = looksLikeShellPrompt(output); // all that tells of a shell on another machine
  const program = await terminal.foreground();
  if (isEditor(program, output)) return false;
  if (!program || (!program.isOwn && !looksSo)) return looksSo;
  const mode = terminal.keyMode();
  if (!mode) return looksSo;
  // Only the simplest shells let the terminal edit their line, as most programs do that run.
  return mode.byKey ? program.isOwn || looksSo : looksSo && /^(?:da)?sh$/.test(program.name);
};
