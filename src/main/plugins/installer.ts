/** Fetches, checks and copies a plug-in. None of its code runs here. */
import { createReadStream } from 'node:fs';
import { lstat, mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import type { InstalledPlugin, PluginOrigin } from '@halvek/shared/domain/plugin';
import { installFailure } from '@halvek/shared/texts/installFailures';
import { withStaging } from '../sources/folders.ts';
import { fetchRepository } from '../sources/git.ts';
import { runTool, withoutCredentials } from '../sources/tool.ts';
import { extractZip, MAX_ARCHIVE_BYTES } from '../sources/zip.ts';
import { PluginError } from '../state/core/errors.ts';
import { NPM_PACKAGE } from './installRequest.ts';
import { readManifest, resolveManifestRoot } from './manifest.ts';
import type { PluginStore } from './store.ts';

const SAFE_REF = /^[A-Za-z0-9][\w./-]{0,199}$/;
const NPM_MS = 180_000;
const UNPACK_MS = 60_000;

export interface InstallOptions {
  enabled?: boolean;
  /** The version that the marketplace has approved. */
  expectVersion?: string;
  /** What the person was asked about a plug-in from elsewhere, and agreed to. */
  confirmed?: string | undefined;
}

const failAs = (code: string, reason: Parameters<typeof installFailure>[0]) => (cause: Error) => {
  throw new PluginError(code, installFailure(reason, cause.message), { cause });
};

const assertSize = (bytes: number) => {
  if (bytes > MAX_ARCHIVE_BYTES) throw new Error(`the package unpacks to more than ${MAX_ARCHIVE_BYTES / 2 ** 20} MiB`);
};

/** Looked into before a byte of it is on the disk, which it could fill. */
const assertUnpackable = async (archive: string) => {
  let bytes = 0;
  await pipeline(createReadStream(archive), createGunzip({ chunkSize: 2 ** 20 }), async (unpacked) => {
    for await (const part of unpacked) assertSize((bytes += part.length));
  });
};

/** For each kind of source: brings it into the staging folder, if need be, and gives the plug-in's root. */
const FETCH: Record<PluginOrigin['kind'], (origin: PluginOrigin, staging: string) => Promise<string>> = {
  async folder({ value }) {
    if ((await stat(value).catch(() => null))?.isDirectory()) return path.resolve(value);
    throw new PluginError('PLUGIN_SOURCE_NOT_FOUND', installFailure('noFolder', value));
  },
  async zip({ value }, staging) {
    if (!(await stat(value).catch(() => null))) {
      throw new PluginError('PLUGIN_SOURCE_NOT_FOUND', installFailure('noArchive', value));
    }
    await extractZip(value, staging).catch(failAs('PLUGIN_ZIP_UNAVAILABLE', 'badArchive'));
    return resolveManifestRoot(staging);
  },
  async git({ value, ref }, staging) {
    if (ref !== undefined && !SAFE_REF.test(ref)) {
      throw new PluginError('PLUGIN_INVALID_REF', installFailure('badRef', ref.slice(0, 60)));
    }
    await fetchRepository(value, staging, ref).catch(failAs('PLUGIN_GIT_UNAVAILABLE', 'git'));
    return resolveManifestRoot(staging);
  },
  async npm({ value }, staging) {
    if (!NPM_PACKAGE.test(value)) {
      throw new PluginError('PLUGIN_MANIFEST_NOT_FOUND', installFailure('noManifest', withoutCredentials(value)));
    }
    // Not `npm install`: it also fetches the dependencies, which nothing uses, and runs what a git repository among them
    // names as its "git".
    const args = ['pack', '--prefix', staging, '--ignore-scripts', '--', value];
    const unpacked = path.join(staging, 'package');
    const fetchAlone = async () => {
      await runTool('npm', args, { timeoutMs: NPM_MS, cwd: staging });
      const [archive] = await readdir(staging);
      await assertUnpackable(path.join(staging, archive!));
      await mkdir(unpacked);
      const unpack = ['-xzf', archive!, '-C', 'package', '--strip-components=1', '--no-same-owner'];
      await runTool('tar', unpack, { timeoutMs: UNPACK_MS, cwd: staging });
      const files = await readdir(unpacked, { recursive: true, withFileTypes: true });
      const sizes = files.map(async (file) => (await lstat(path.join(file.parentPath, file.name))).size);
      assertSize((await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)); // some have holes, which a copy fills
    };
    await fetchAlone().catch(failAs('PLUGIN_NPM_UNAVAILABLE', 'npm'));
    return unpacked;
  },
};

export const importFrom = (
  store: PluginStore,
  asked: PluginOrigin,
  { enabled = true, expectVersion, confirmed }: InstallOptions = {},
): Promise<InstalledPlugin> =>
  withStaging('evu-plugin-', async (staging) => {
    const origin = { ...asked, value: asked.value.replace(/^~(?=\/|$)/, homedir) }; // as a shell reads it
    const folder = await FETCH[origin.kind](origin, staging);
    const manifest = await readManifest(folder);
    if (expectVersion !== undefined && expectVersion !== manifest.version) {
      const message =
        installFailure('declaredVersion', manifest.version) + installFailure('approvedVersion', expectVersion);
      throw new PluginError('PLUGIN_VERSION_MISMATCH', message);
    }
    // As the network reads it: "https://eve.example?@host/ana/a" would else be recorded as Ana's.
    const address = (origin.kind === 'git' && URL.parse(origin.value)?.href) || origin.value;
    const from = { ...origin, value: withoutCredentials(address) };
    return store.install(folder, manifest, from, { enabled, confirmed });
  });
