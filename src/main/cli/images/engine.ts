/** What the image tools of all CLIs have in common: one run without a terminal draws one picture. */
import type { ImageErrorCode } from '@halvek/shared/domain/image';
import { RunOutput } from '../runOutput.ts';
import { CliProcess, findProgram, type ProcessEnd } from '../cliProcess.ts';
import { rateLimitFrom } from '../headless/rateLimit.ts';
import type { JsonObject } from '../../common/jsonFields.ts';
import { canceled, ImageError } from './imageError.ts';
import type { ImageRequestText } from './prompt.ts';

export interface ImageJob extends ImageRequestText {
  /** Handed to the CLI; null for its default. */
  model: string | null;
  /** Empty, and the CLI's working folder. */
  scratchDir: string;
  signal: AbortSignal;
  timeoutMs: number;
}

export interface DrawnImage {
  path: string;
  /** False for a file that might be one of the user's own: it is copied and stays where it is. */
  isOurs: boolean;
}

/** Made for one job. */
export interface ImageEngine {
  /** Fails with an `ImageError`. */
  run(job: ImageJob): Promise<DrawnImage>;
  /** Removes what the run has left outside of the job's folder. */
  release(): Promise<unknown>;
}

interface ImageCli {
  command: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
  /** Written to its standard input. */
  input?: string;
  onEvent: (event: JsonObject) => void;
  timeoutText?: string;
}

/** How long a CLI has between the polite and the forced end. */
const KILL_GRACE_MS = 3000;
const STDERR_CAP = 8192;

class ErrorOutput extends RunOutput {
  errors = '';

  override stderr(chunk: string): void {
    this.errors = (this.errors + chunk).slice(0, STDERR_CAP);
  }
}

/** Ends when the CLI has. Fails when it could not be started, took too long or is not wanted any more. */
export const runChild = async (cli: ImageCli, job: ImageJob): Promise<{ code: number; stderr: string }> => {
  const { command, args, env, input = '', onEvent, timeoutText = 'image generation timed out' } = cli;
  const { signal, timeoutMs, scratchDir: cwd } = job;
  const notStarted = (error: Error) =>
    new ImageError('image/cli-failed', `could not start ${command}: ${error.message}`);
  const program = await findProgram(command);
  if (signal.aborted) throw canceled();

  const output = new ErrorOutput(() => {});
  const { promise: ended, resolve: onEnd } = Promise.withResolvers<ProcessEnd>();
  let child: CliProcess;
  try {
    child = new CliProcess({
      program,
      args,
      cwd,
      env: { ...env, NO_COLOR: '1' },
      input: { text: input },
      output,
      onEvent,
      onEnd,
    });
  } catch (error) {
    throw notStarted(error as Error);
  }

  let failure: ImageError | undefined;
  const stop = (why: ImageError) => {
    if (failure) return;
    failure = why;
    child.stop(KILL_GRACE_MS);
  };
  const cancel = () => stop(canceled());
  signal.addEventListener('abort', cancel);
  const deadline = setTimeout(() => stop(new ImageError('image/timeout', timeoutText)), timeoutMs);

  const { code, error } = await ended;
  clearTimeout(deadline);
  signal.removeEventListener('abort', cancel);
  if (error) throw notStarted(error);
  if (failure) throw failure;
  return { code, stderr: output.errors };
};

/** The end of what the CLI complained of; it tells the reason. */
export const lastErrors = (stderr: string): string => stderr.trim().slice(-500);

/** A run that brought no picture: `code` stands unless the provider wants fewer requests. */
export const failedRun = (code: ImageErrorCode, text: string, stderr: string, otherwise: string): ImageError => {
  const isLimited = rateLimitFrom(`${text}\n${stderr}`).limited;
  return new ImageError(isLimited ? 'image/rate-limited' : code, text || otherwise);
};
