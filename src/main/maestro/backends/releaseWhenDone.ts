import { releaseConfigDir } from '../../cli/homes/privateHome.ts';
import type { MaestroHandle } from '../contract.ts';

/** The run counts as over only once its private folder is gone: the app may end right after its last run. */
export const releaseWhenDone = (run: MaestroHandle, configDir: string): MaestroHandle => ({
  send: (text) => run.send(text),
  endInput: () => run.endInput(),
  stop: () => run.stop(),
  done: run.done.finally(() => releaseConfigDir(configDir)),
});
