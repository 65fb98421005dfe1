/**
 * Gets new versions from the update feed: a folder on a web server with a description of the latest release for each
 * system (`latest.yml`, `latest-mac.yml`, `latest-linux.yml`, `latest-linux-arm64.yml`) and the files that it names.
 */
import { createHash } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { UpdateInstallMethod, UpdateInstallProgress } from '@halvek/shared/domain/appUpdate';
import { compareSemver } from '@halvek/shared/domain/semver';
import { z } from 'zod';
import { updateFeedUrl } from '../common/endpoints.ts';

const REQUEST_TIMEOUT_MS = 30_000;
const MAX_REDIRECTS = 5;

const FeedConfig = z.object({
  provider: z.literal('generic'),
  url: z.string(),
  updaterCacheDirName: z
    .string()
    .regex(/^[\w-]+$/)
    .default('halvek-evu-updater'),
});
type FeedConfig = z.infer<typeof FeedConfig>;

const FeedRelease = z.object({
  version: z.string(),
  files: z.array(z.object({ url: z.string().min(1), sha512: z.string().min(1), size: z.number().optional() })),
});
type FeedFile = z.infer<typeof FeedRelease>['files'][number];

/** The file that a package brings along, and that a developer's copy writes for itself. */
const readFeedConfig = async (file: string): Promise<FeedConfig | null> => {
  const text = await readFile(file, 'utf8').catch(() => null);
  return text === null ? null : FeedConfig.parse(await parseYaml(text));
};

interface Installation {
  packaged: boolean;
  resources: string;
  userData: string;
}

/** A package brings its feed's address along. A developer's copy has only the one that it is given. */
export const feedConfigOf = async ({ packaged, resources, userData }: Installation): Promise<FeedConfig> => {
  const url = updateFeedUrl();
  if (url && !packaged) {
    const file = path.join(userData, 'dev-app-update.yml');
    const lines = ['provider: generic', `url: ${JSON.stringify(url)}`, 'updaterCacheDirName: halvek-evu-updater-dev'];
    await writeFile(file, `${lines.join('\n')}\n`);
    return (await readFeedConfig(file))!;
  }
  const built = await readFeedConfig(path.join(resources, 'app-update.yml'));
  const config = url
    ? { provider: 'generic' as const, updaterCacheDirName: 'halvek-evu-updater', ...built, url }
    : built;
  if (config) return config;
  throw feedError('ERR_UPDATER_CHANNEL_FILE_NOT_FOUND', 'This build does not know where updates come from.');
};

interface Feed {
  config: FeedConfig;
  /** What is installed from here may run as administrator, and only the feed vouches for it. */
  httpsOnly: boolean;
  currentVersion: string;
  method: UpdateInstallMethod;
}

export interface FeedUpdate {
  version: string;
  /** The file's digest, in base64. */
  sha512: string;
  /** Answers the path of the whole and unchanged file. */
  download: (onProgress: (progress: UpdateInstallProgress) => void) => Promise<string>;
}

/** null when the feed has nothing newer for this installation. */
export const findUpdate = async (feed: Feed): Promise<FeedUpdate | null> => {
  const base = new URL(`${feed.config.url.replace(/\/+$/, '')}/`);
  const response = await get(new URL(descriptionName(process.platform, process.arch), base), feed, true);
  if (response.status === 404) throw feedError('ERR_UPDATER_CHANNEL_FILE_NOT_FOUND', `Cannot find ${response.url}`);
  if (!response.ok) throw new Error(`The update feed answered HTTP ${response.status}.`);
  const release = FeedRelease.safeParse(await parseYaml(await response.text()).catch(() => null));
  if (!release.success) throw feedError('ERR_UPDATER_INVALID_UPDATE_INFO', 'The update feed describes no release.');
  const { version, files } = release.data;
  const file = chooseFile(files, feed.method);
  if (!file || compareSemver(feed.currentVersion, version) >= 0) return null;
  const { sha512, url } = file;
  return { version, sha512, download: (onProgress) => download(file, new URL(url, base), feed, onProgress) };
};

const descriptionName = (platform: string, arch: string): string => {
  if (platform === 'win32') return 'latest.yml';
  if (platform === 'darwin') return 'latest-mac.yml';
  return arch === 'x64' ? 'latest-linux.yml' : `latest-linux-${arch}.yml`;
};

const EXTENSIONS: Partial<Record<UpdateInstallMethod, string>> = {
  appimage: '.appimage',
  deb: '.deb',
  rpm: '.rpm',
  nsis: '.exe',
  mac: '.zip',
};

/** Exported for its test: the file for another processor would not start. */
export const chooseFile = (
  files: readonly FeedFile[],
  method: UpdateInstallMethod,
  arch: string = process.arch,
): FeedFile | undefined => {
  const isForArm = ({ url }: FeedFile) => /arm64|aarch64/i.test(url);
  const fitting = files.filter((file) => file.url.toLowerCase().endsWith(EXTENSIONS[method] ?? '\0'));
  return arch === 'arm64' ? (fitting.find(isForArm) ?? fitting[0]) : fitting.find((file) => !isForArm(file));
};

const download = async (
  file: FeedFile,
  url: URL,
  feed: Feed,
  onProgress: (progress: UpdateInstallProgress) => void,
) => {
  const folder = path.join(cacheRoot(), feed.config.updaterCacheDirName);
  await rm(folder, { recursive: true, force: true });
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const target = path.join(folder, path.basename(decodeURIComponent(url.pathname)));

  const response = await get(url, feed);
  if (!response.ok || !response.body)
    throw new Error(`The update feed answered HTTP ${response.status} for ${url.href}.`);
  const total = Number(response.headers.get('content-length')) || file.size || 0;
  const hash = createHash('sha512');
  const startedAt = performance.now();
  let transferred = 0;
  const { body } = response;
  await pipeline(
    async function* () {
      for await (const chunk of body) {
        hash.update(chunk);
        transferred += chunk.length;
        const seconds = (performance.now() - startedAt) / 1000;
        const bytesPerSecond = Math.round(transferred / Math.max(seconds, 0.001));
        onProgress({ percent: total ? (transferred / total) * 100 : 0, transferred, total, bytesPerSecond });
        yield chunk;
      }
    },
    createWriteStream(target, { mode: 0o600 }),
  ).catch(async (error: unknown) => {
    await rm(target, { force: true }); // on a disk that it has filled, nothing else could be saved any more
    throw error;
  });
  const digest = hash.digest('base64');
  if (digest === file.sha512) return target;
  await rm(target, { force: true });
  throw feedError('ERR_CHECKSUM_MISMATCH', `sha512 checksum mismatch, expected ${file.sha512}, got ${digest}`);
};

/** Follows redirects itself: a single unprotected one would let anybody on the way choose the file. */
const get = async (url: URL, { httpsOnly }: Feed, isShort = false): Promise<Response> => {
  for (let hop = 0, next = url; hop <= MAX_REDIRECTS; hop++) {
    if (httpsOnly && next.protocol !== 'https:')
      throw new Error(`Updates come only by https, not from ${next.origin}.`);
    const signal = isShort ? AbortSignal.timeout(REQUEST_TIMEOUT_MS) : null;
    const response = await fetch(next, { redirect: 'manual', signal, headers: { 'Cache-Control': 'no-cache' } });
    const location = response.status >= 300 && response.status < 400 && response.headers.get('location');
    if (!location) return response;
    await response.body?.cancel();
    next = new URL(location, next);
  }
  throw new Error('The update feed leads in circles.');
};

const feedError = (code: string, message: string) => Object.assign(new Error(message), { code });

const cacheRoot = (): string => {
  if (process.platform === 'darwin') return path.join(homedir(), 'Library/Caches');
  if (process.platform === 'win32') return process.env.LOCALAPPDATA || path.join(homedir(), 'AppData/Local');
  return process.env.XDG_CACHE_HOME || path.join(homedir(), '.cache');
};

/** The library is large, and most runs never look for an update. */
const parseYaml = async (text: string): Promise<unknown> => (await import('yaml')).parse(text);
