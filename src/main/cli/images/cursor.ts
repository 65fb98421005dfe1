import { mkdir, realpath, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type JsonObject, objectOf, textOf } from '../../common/jsonFields.ts';
import { prepareCursorHome } from '../homes/cursorHome.ts';
import type { PrivateHome } from '../homes/privateHome.ts';
import { commandExists } from '../../common/program.ts';
import { type DrawnImage, failedRun, type ImageEngine, type ImageJob, lastErrors, runChild } from './engine.ts';
import { liesWithin } from './files.ts';
import { ImageError } from './imageError.ts';
import { imagePromptFor } from './prompt.ts';

const NO_QUESTIONS = '--print --output-format stream-json --force --trust'.split(' ');

export const cursorImageArgs = (prompt: string, model: string | null, scratchDir: string): string[] => [
  ...NO_QUESTIONS,
  '--workspace',
  scratchDir,
  ...(model ? ['--model', model] : []),
  prompt,
];

const CLI_CONFIG = { version: 1, editor: { vimMode: false }, permissions: { allow: [], deny: ['Shell(*)'] } };

/** The CLI writes the picture into its working folder, and tells where. */
export class CursorImageEngine implements ImageEngine {
  readonly #env: NodeJS.ProcessEnv;
  #home: PrivateHome | undefined;

  constructor(env: NodeJS.ProcessEnv) {
    this.#env = env;
  }

  async run(job: ImageJob): Promise<DrawnImage> {
    this.#home = await prepareCursorHome({ label: 'image', servers: {}, inheritUserConfig: false, env: this.#env });
    const config = join(this.#home.dir, 'config');
    await mkdir(config, { mode: 0o700 });
    await writeFile(join(config, 'cli-config.json'), JSON.stringify(CLI_CONFIG, null, 2), { mode: 0o600 });

    let reported = '';
    let answer = '';
    let failure = '';
    const onEvent = (event: JsonObject) => {
      if (event['type'] === 'tool_call' && event['subtype'] === 'completed') {
        const { result } = objectOf(objectOf(event['tool_call'])['generateImageToolCall']);
        reported = textOf(objectOf(objectOf(result)['success'])['file_path']) ?? reported;
      } else if (event['type'] === 'result') answer = textOf(event['result']) ?? answer;
      else if (event['type'] === 'error') failure = 'cursor-agent reported an error';
    };
    const { code, stderr } = await runChild(
      {
        command: (await commandExists('cursor-agent')) ? 'cursor-agent' : 'agent', // newer installations
        args: cursorImageArgs(imagePromptFor(job), job.model, job.scratchDir),
        env: { ...this.#env, ...this.#home.env, CURSOR_CONFIG_DIR: config },
        onEvent,
      },
      job,
    );
    const path = reported && (await realpath(reported).catch(() => null));
    if (path && !liesWithin(await realpath(job.scratchDir), path)) {
      throw new ImageError('image/bad-output', 'the reported image path is outside the job directory');
    }
    if (path) return { path, isOurs: true };
    const text = failure || answer || lastErrors(stderr);
    throw failedRun(code ? 'image/cli-failed' : 'image/no-output', text, stderr, 'cursor-agent produced no image');
  }

  async release(): Promise<void> {
    await this.#home?.cleanup();
  }
}
