import type { ProcessEnd } from '../../cli/cliProcess.ts';
import type { RunOutput } from '../../cli/runOutput.ts';
import type { MaestroExit } from '../contract.ts';
import { noticeLine } from '../render/notice.ts';
import { say } from '../texts.ts';

/** Ends a run. Why it could not start also stands in the pane. */
export const endRun = ({ code, isKilled, error }: ProcessEnd, output: RunOutput): MaestroExit => {
  if (!error) return { code, isKilled, output: output.text };
  const isTooLong = (error as NodeJS.ErrnoException).code === 'E2BIG';
  const reason = isTooLong ? say('textTooLong') : error.message;
  output.addLines(noticeLine('error', say('notStarted', { reason })));
  return { code, output: `${output.text}\n${error.message}` };
};
