import { lstat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { type JsonObject, textOf } from '../../common/jsonFields.ts';
import { prepareGrokHome } from '../homes/grokHome.ts';
import { userGrokHome } from '../userHomes.ts';
import type { PrivateHome } from '../homes/privateHome.ts';
import { type DrawnImage, failedRun, type ImageEngine, type ImageJob, lastErrors, runChild } from './engine.ts';
import { liesWithin, scanSessions } from './files.ts';
import { imagePromptFor } from './prompt.ts';

const NO_QUESTIONS = '--output-format streaming-json --always-approve --no-auto-update --no-subagents'.split(' ');
const IMAGES_ONLY = '--deny Bash --deny Edit --deny Write'.split(' ');

export const grokImageArgs = (prompt: string, model: string | null, scratchDir: string): string[] => [
  '-p',
  prompt,
  ...NO_QUESTIONS,
  '--cwd',
  scratchDir,
  ...IMAGES_ONLY,
  ...(model ? ['-m', model] : []),
];

const IMAGE_PATH = /\/[^\s'"\\]+\.(?:jpe?g|png|webp)/i;
/** The provider's words for a plan that has no images. */
const NOT_IN_PLAN = /\b(?:upgrad|subscri|tiers?\b|plans?\b)/i;

/**
 * Grok keeps its pictures with its sessions, which it shares with the user's own ones. It may not say where: then the
 * newest one there is taken. So two of these engines must never run at a time.
 */
export class GrokImageEngine implements ImageEngine {
  readonly #env: NodeJS.ProcessEnv;
  #home: PrivateHome | undefined;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async run(job: ImageJob): Promise<DrawnImage> {
    const userHome = userGrokHome(this.#env);
    this.#home = await prepareGrokHome({ label: 'image', servers: {}, inheritUserConfig: false, userHome });
    const { dir, env } = this.#home;
    const since = Date.now();

    let reported = '';
    let answer = '';
    let failure = '';
    const onEvent = (event: JsonObject) => {
      const output = event['rawOutput'] ?? event['raw_output'];
      const text = textOf(output) ?? (output ? JSON.stringify(output) : '');
      reported = IMAGE_PATH.exec(text)?.[0] ?? reported;
      if (event['type'] === 'text') answer += textOf(event['data']) ?? ''; // it comes in pieces
      answer = textOf(event['text']) ?? answer;
      if (event['type'] === 'error') failure = textOf(event['message']) || 'grok reported an error';
    };
    const { code, stderr } = await runChild(
      {
        command: 'grok',
        args: grokImageArgs(imagePromptFor(job), job.model, job.scratchDir),
        env: { ...this.#env, ...env, GROK_IMAGE_GEN: '1' },
        onEvent,
      },
      job,
    );
    const path = reported && resolve(reported);
    if (path && liesWithin(dir, path) && (await isFile(path))) return { path, isOurs: true };
    const found = await scanSessions(join(dir, 'sessions'), since);
    if (found) return { path: found, isOurs: false };

    const text = failure || answer || lastErrors(stderr);
    const reason = NOT_IN_PLAN.test(text) ? 'image/refused' : code ? 'image/cli-failed' : 'image/no-output';
    throw failedRun(reason, text, stderr, 'grok produced no image');
  }

  async release(): Promise<void> {
    await this.#home?.cleanup();
  }
}

const isFile = (path: string) =>
  lstat(path).then(
    (found) => found.isFile(),
    () => false,
  );
