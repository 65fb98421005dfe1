import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { type GenerateImageInput, GeneratedImage, type IMAGE_CAPABILITIES } from '@halvek/shared/domain/image';
import { type ModelOption, modelOptions } from '@halvek/shared/domain/modelCatalog';
import { cutText, own } from '@halvek/shared/values';
import { CodexImageEngine } from './codex.ts';
import { checkCopyTarget } from './copyTarget.ts';
import { CursorImageEngine } from './cursor.ts';
import type { ImageEngine } from './engine.ts';
import { GrokImageEngine } from './grok.ts';
import { canceled, ImageError } from './imageError.ts';
import { type CapableImageModel, capableModels, representatives, requireCapable } from './models.ts';
import { Slots } from './slots.ts';
import { type ImageScope, ImageStore } from './store.ts';

export interface ImageCaller {
  /** "pilot" is an executor in a pane. */
  kind: 'bot' | 'pilot' | 'maestro';
  id: string; // of the bot, the pane or the mission
}

export interface ImageRequest extends GenerateImageInput {
  /** Taken when it can be used. */
  preferredModel?: string | null;
  scope: ImageScope;
  caller: ImageCaller;
  signal?: AbortSignal;
}

export interface GenerateImageResult {
  image: GeneratedImage;
  path: string;
  attachmentId: string | null;
  copiedTo: string | null;
  /** What went wrong after the picture was there. */
  warning?: string;
}

export interface ImageServiceOptions {
  /** The application's data. */
  folder: string;
  clis: () => Promise<readonly CliInfo[] | null>;
  attachToCard: (cardId: string, path: string, title: string, actor: string) => Promise<{ id: string }>;
  /** Where the pane works; null for an unknown one. */
  paneCwd: (paneId: string) => string | null;
  /** Asks the decision service which generator fits. It never fails; null when it does not know. */
  whichModel?: (
    question: { prompt: string; purpose: string; candidates: readonly CapableImageModel[] },
    signal?: AbortSignal,
  ) => Promise<string | null>;
  models?: () => readonly ModelOption[];
  env?: NodeJS.ProcessEnv;
  timeoutMs?: number;
}

const ENGINES: Record<keyof typeof IMAGE_CAPABILITIES, new (env: NodeJS.ProcessEnv) => ImageEngine> = {
  codex: CodexImageEngine,
  grok: GrokImageEngine,
  cursor: CursorImageEngine,
};

/** A whole number within its bounds, or the default. */
export const numberFrom = (text: string | undefined, min: number, max: number, standard: number): number => {
  const value = text?.trim() ? Number(text) : NaN;
  return Number.isFinite(value) ? Math.min(max, Math.max(min, Math.floor(value))) : standard;
};

/** Has an installed agent CLI draw pictures, and keeps them together with the files of bot conversations. */
export class ImageGenerationService extends ImageStore {
  readonly #options: ImageServiceOptions;
  readonly #models: () => readonly ModelOption[];
  readonly #env: NodeJS.ProcessEnv;
  readonly #timeoutMs: number;
  readonly #slots: Slots;
  readonly #jobsFolder: string;
  readonly #jobs = new Set<Promise<unknown>>();
  readonly #closing = new AbortController();
  #swept: Promise<void> | undefined;

  constructor(options: ImageServiceOptions) {
    const root = join(options.folder, 'generated-images');
    super(root);
    const env = options.env ?? process.env;
    this.#options = options;
    this.#models = options.models ?? modelOptions;
    this.#env = env;
    this.#timeoutMs = options.timeoutMs ?? numberFrom(env['EVU_IMAGE_TIMEOUT_MS'], 30_000, 600_000, 180_000);
    this.#slots = new Slots(numberFrom(env['EVU_IMAGE_MAX_CONCURRENT'], 1, 4, 2), this.#timeoutMs);
    this.#jobsFolder = join(root, '.jobs');
  }

  async capableModels(): Promise<CapableImageModel[]> {
    return capableModels((await this.#options.clis()) ?? [], this.#models());
  }

  async generate(request: ImageRequest): Promise<GenerateImageResult> {
    this.#refuseWhenClosed();
    this.requireFolder(request.scope);
    const copyTarget = request.copyTo === null ? null : await this.#copyTarget(request.caller, request.copyTo);
    const model = await this.#resolveModel(request);
    await (this.#swept ??= this.#removeJobs()); // what a crashed run has left
    await this.#slots.acquire(model.adapter, request.signal);
    const job = this.#run(request, model, copyTarget);
    this.#jobs.add(job);
    try {
      return await job;
    } finally {
      this.#jobs.delete(job);
    }
  }

  override async storeUpload(...upload: Parameters<ImageStore['storeUpload']>) {
    this.#refuseWhenClosed();
    return super.storeUpload(...upload);
  }

  /** Ends when all jobs have cleaned up. */
  async shutdown(): Promise<void> {
    this.#closing.abort();
    this.#slots.close();
    await Promise.allSettled(this.#jobs);
    await this.#removeJobs();
  }

  #refuseWhenClosed(): void {
    if (!this.#closing.signal.aborted) return;
    throw new ImageError('image/unavailable', 'the image service is shutting down');
  }

  /** Only their own folders: what a CLI has changed in its private home is written back by its engine. */
  #removeJobs(): Promise<void> {
    return rm(this.#jobsFolder, { recursive: true, force: true }).catch(() => {}); // the next start tries again
  }

  async #copyTarget(caller: ImageCaller, path: string): Promise<string> {
    const refused = (message: string) => new ImageError('image/bad-target', message);
    if (caller.kind !== 'pilot') throw refused('copyTo is only available to executor panes');
    const workspace = this.#options.paneCwd(caller.id);
    if (!workspace) throw refused('the pane has no workspace');
    return checkCopyTarget(workspace, path);
  }

  async #resolveModel(request: ImageRequest): Promise<CapableImageModel> {
    const { model, preferredModel, prompt, purpose, signal } = request;
    const capable = await this.capableModels();
    if (model !== null) return requireCapable(model, capable, this.#models());
    const preferred = capable.find(({ modelId }) => modelId === preferredModel);
    if (preferred) return preferred;

    const candidates = representatives(capable.filter(({ status }) => status === 'verified'));
    const [first] = candidates;
    if (!first) {
      const hint = 'no installed CLI can generate images yet — install and sign in to Codex';
      throw new ImageError('image/no-capable-cli', hint);
    }
    if (candidates.length === 1) return first;
    const chosen = await this.#options.whichModel?.({ prompt, purpose, candidates }, signal);
    return candidates.find(({ modelId }) => modelId === chosen) ?? first;
  }

  /** Holds a slot, and gives it back when everything is cleaned up. */
  async #run(request: ImageRequest, model: CapableImageModel, copyTarget: string | null): Promise<GenerateImageResult> {
    const { adapter, modelId } = model;
    const id = randomUUID();
    const scratchDir = join(this.#jobsFolder, id);
    const Engine = own(ENGINES, adapter)!; // only such models are capable
    const engine = new Engine(this.#env);
    const signal = AbortSignal.any([this.#closing.signal, ...(request.signal ? [request.signal] : [])]);
    try {
      if (signal.aborted) throw canceled();
      await mkdir(scratchDir, { recursive: true, mode: 0o700 });
      const { prompt, purpose, aspect } = request;
      const job = { prompt, purpose, aspect, model: modelId, scratchDir, signal, timeoutMs: this.#timeoutMs };
      const drawn = await engine.run(job);
      const { path, ...facts } = await this.keepImage(request.scope, id, drawn.path);
      if (drawn.isOurs) await rm(drawn.path, { force: true }).catch(() => {}); // there is a copy now
      const image = GeneratedImage.parse({
        id,
        ...facts,
        adapter,
        model: modelId,
        prompt: cutText(prompt, 1000),
        createdAt: Date.now(),
      });
      return { image, path, ...(await this.#missionExtras(request, path, copyTarget)) };
    } finally {
      await engine.release().catch((error) => console.warn('[images] a job left something behind:', error));
      await rm(scratchDir, { recursive: true, force: true }).catch(() => {}); // goes with the next sweep
      this.#slots.release(adapter);
    }
  }

  /** Puts the picture where a mission wants it. That can fail, but the picture is there. */
  async #missionExtras({ scope, cardId, caller }: ImageRequest, path: string, copyTarget: string | null) {
    const warnings: string[] = [];
    const attempt = async <T>(what: string, work: () => Promise<T>): Promise<T | null> => {
      try {
        return await work();
      } catch (error) {
        warnings.push(`the image could not be ${what}: ${(error as Error).message}`);
        return null;
      }
    };
    const attachment =
      scope.kind === 'mission' && cardId !== null
        ? await attempt('attached to the card', () =>
            this.#options.attachToCard(cardId, path, 'Generated image', `${caller.kind}:${caller.id}`),
          )
        : null;
    const copiedTo =
      copyTarget &&
      (await attempt('copied to the workspace', async () => {
        await copyFile(path, copyTarget, constants.COPYFILE_EXCL);
        return copyTarget;
      }));
    return {
      attachmentId: attachment?.id ?? null,
      copiedTo,
      ...(warnings.length > 0 && { warning: warnings.join('; ') }),
    };
  }
}
