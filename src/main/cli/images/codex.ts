import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';
import { lockedDownCodex } from '../headless/codex.ts';
import { codexHome } from '../userHomes.ts';
import { type DrawnImage, failedRun, type ImageEngine, type ImageJob, lastErrors, runChild } from './engine.ts';
import { newestFile } from './files.ts';
import { ImageError } from './imageError.ts';
import { imagePromptFor } from './prompt.ts';
import { UUID } from './store.ts';

/** Codex with its image tool alone, and nothing to write to. */
const IMAGES_ONLY = 'exec --json --skip-git-repo-check --ephemeral -s read-only --enable image_generation'.split(' ');

/** Codex puts its pictures into its own home, in one folder for each thread. */
export class CodexImageEngine implements ImageEngine {
  readonly #env: NodeJS.ProcessEnv;
  #threadFolder: string | null = null;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async run(job: ImageJob): Promise<DrawnImage> {
    let answer = '';
    let failure = '';
    let isFinished = false;
    const onEvent = (event: JsonObject) => {
      const item = objectOf(event['item']);
      if (event['type'] === 'thread.started') this.#threadFolder ??= this.#folderOf(event['thread_id']);
      else if (event['type'] === 'item.completed' && item['type'] === 'agent_message') {
        answer = textOf(item['text']) ?? answer;
      } else if (event['type'] === 'turn.completed') isFinished = true;
      else if (event['type'] === 'turn.failed') {
        failure = textOf(objectOf(event['error'])['message']) || 'the image turn failed';
      } else if (event['type'] === 'error') failure ||= textOf(event['message']) || 'codex reported an error';
    };
    const { args, env } = await lockedDownCodex(this.#env).catch((error: Error) => {
      throw new ImageError('image/cli-failed', error.message);
    });
    const { code, stderr } = await runChild(
      {
        command: 'codex',
        args: [...IMAGES_ONLY, ...args, ...(job.model ? ['-m', job.model] : []), '-C', job.scratchDir],
        env,
        input: imagePromptFor(job),
        onEvent,
        timeoutText: `image generation did not finish in ${Math.round(job.timeoutMs / 1000)} s`,
      },
      job,
    );
    if (failure || !isFinished) {
      const otherwise = `codex exited with code ${code} without finishing the turn`;
      throw failedRun('image/cli-failed', failure || lastErrors(stderr), stderr, otherwise);
    }
    const path = this.#threadFolder && (await newestFile(this.#threadFolder));
    // Codex's last answer then usually says why it refused.
    if (!path) throw new ImageError('image/no-output', answer || 'codex finished without producing an image');
    return { path, isOurs: true };
  }

  async release(): Promise<void> {
    if (this.#threadFolder) await rm(this.#threadFolder, { recursive: true, force: true });
  }

  /** The folder is deleted later, so its name must be nothing but an id. */
  #folderOf(threadId: unknown): string | null {
    return typeof threadId === 'string' && UUID.test(threadId)
      ? join(codexHome(this.#env), 'generated_images', threadId)
      : null;
  }
}
