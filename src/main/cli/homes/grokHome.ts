import { mkdir, readdir, symlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { McpServerSpec } from '@halvek/adapters/mcp';
import { userGrokHome } from '../userHomes.ts';
import { readRegularFile } from './files.ts';
import { mergeGrokConfig } from './grokConfig.ts';
import { PRIVATE_DIR_MARKER, type Stamp, stampOf } from './marker.ts';
import { createPrivateHome, type HomePlace, type PrivateHome, warn } from './privateHome.ts';

export interface HomeOptions extends HomePlace {
  servers: Readonly<Record<string, McpServerSpec>>;
  /** Whether the user's own MCP servers are added to ours. */
  inheritUserConfig: boolean;
}

/** Made anew for each run, or read from its real place. */
export const GROK_GENERATED: readonly string[] = ['config.toml', 'auth.json'];
/** All that a run without the user's configuration shares with the user. */
export const GROK_MAESTRO_LINKS: readonly string[] = ['mcp_credentials.json', 'trusted_folders.toml', 'sessions'];

/** A folder for `GROK_HOME`. */
export const prepareGrokHome = (options: HomeOptions & { userHome?: string }): Promise<PrivateHome> => {
  const { servers, inheritUserConfig, userHome = userGrokHome(), log = warn } = options;
  return createPrivateHome('grok', options, async (dir) => {
    const userText = inheritUserConfig ? await readRegularFile(join(userHome, 'config.toml')) : '';
    const stamps = new Map<string, Stamp | null>();
    for (const name of await entriesToLink(userHome, inheritUserConfig)) {
      const real = join(userHome, name);
      const stamp = await stampOf(real);
      stamps.set(name, stamp);
      if (stamp) await symlink(real, join(dir, name)).catch(() => {}); // the CLI does without
    }
    const only = inheritUserConfig ? {} : { only: [...GROK_MAESTRO_LINKS] };
    return {
      levels: [{ priv: '', real: userHome, prefix: '', skip: [...GROK_GENERATED], ...only }],
      stamps,
      files: { 'config.toml': mergeGrokConfig(userText, servers, log) },
      // The CLI renews its login in the real file at once: another run may need it.
      env: { GROK_HOME: dir, GROK_AUTH_PATH: join(userHome, 'auth.json') },
    };
  });
};

const entriesToLink = async (userHome: string, inheritUserConfig: boolean): Promise<readonly string[]> => {
  if (inheritUserConfig) {
    const names = await readdir(userHome).catch((): string[] => []);
    return names.filter((name) => !GROK_GENERATED.includes(name) && name !== PRIVATE_DIR_MARKER);
  }
  await mkdir(join(userHome, 'sessions'), { recursive: true }).catch(() => {}); // a session must outlive its run
  return GROK_MAESTRO_LINKS;
};
