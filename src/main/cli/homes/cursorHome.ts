import { mkdir, readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { mcpServerForCursor } from '@halvek/adapters/mcp';
import { linkOrSkip, readRegularFile } from './files.ts';
import type { HomeOptions } from './grokHome.ts';
import { type Stamp, stampOf } from './marker.ts';
import { createPrivateHome, type PrivateHome, warn } from './privateHome.ts';

export const CURSOR_GENERATED: readonly string[] = ['mcp.json'];

const configFolder = (env: NodeJS.ProcessEnv) => env.XDG_CONFIG_HOME?.trim();

export const userCursorConfigDir = (realHome: string, env: NodeJS.ProcessEnv): string => {
  const config = configFolder(env);
  return env.CURSOR_CONFIG_DIR?.trim() || (config ? join(config, 'cursor') : join(realHome, '.cursor'));
};

/** A folder that holds one for `HOME`: the CLI always looks for its MCP servers there. */
export const prepareCursorHome = (
  options: HomeOptions & { realHome?: string; env?: NodeJS.ProcessEnv },
): Promise<PrivateHome> => {
  const { servers, inheritUserConfig, realHome = homedir(), env = process.env, log = warn } = options;
  const realCursor = join(realHome, '.cursor');
  return createPrivateHome('cursor', options, async (dir) => {
    const home = join(dir, 'home');
    const cursor = join(home, '.cursor');
    await mkdir(cursor, { recursive: true, mode: 0o700 });
    const stamps = new Map<string, Stamp | null>();
    const mirror = async (from: string, to: string, prefix: string, skip: readonly string[]) => {
      for (const name of await readdir(from).catch((): string[] => [])) {
        if (skip.includes(name)) continue;
        stamps.set(prefix + name, await stampOf(join(from, name)));
        await linkOrSkip(join(from, name), join(to, name), log);
      }
    };
    await mirror(realHome, home, '', ['.cursor']);
    await mirror(realCursor, cursor, '.cursor/', CURSOR_GENERATED);

    const userServers = inheritUserConfig ? await userServersOf(join(realCursor, 'mcp.json'), log) : {};
    const ours = Object.entries(servers).map(([name, spec]) => [name, mcpServerForCursor(spec)] as const);
    const mcpServers = { ...userServers, ...Object.fromEntries(ours) };
    return {
      levels: [
        { priv: 'home', real: realHome, prefix: '', skip: ['.cursor'] },
        { priv: 'home/.cursor', real: realCursor, prefix: '.cursor/', skip: [...CURSOR_GENERATED] },
      ],
      stamps,
      files: { 'home/.cursor/mcp.json': `${JSON.stringify({ mcpServers }, null, 2)}\n` },
      env: {
        HOME: home,
        EVU_REAL_HOME: realHome,
        // Everything but the MCP servers is to be found where it always was.
        XDG_CONFIG_HOME: configFolder(env) || join(realHome, '.config'),
        CURSOR_CONFIG_DIR: userCursorConfigDir(realHome, env),
      },
    };
  });
};

const userServersOf = async (file: string, log: (line: string) => void) => {
  const found = await readCursorUserServers(file);
  if (!found) log(`[cursor] ${file} is not valid JSON; the pane gets only Evu's MCP servers`);
  return found ?? {};
};

/** undefined when the file is damaged; empty when there is none. */
export const readCursorUserServers = async (file: string): Promise<Record<string, unknown> | undefined> => {
  const text = await readRegularFile(file);
  if (!text.trim()) return {};
  try {
    const config: unknown = JSON.parse(text);
    const { mcpServers = {} } = (config ?? {}) as { mcpServers?: unknown };
    const isMap = typeof mcpServers === 'object' && mcpServers !== null && !Array.isArray(mcpServers);
    return isMap ? (mcpServers as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
};
