/** For tests: a home, a PATH and a temporary folder of their own, and CLIs of a few lines in it. */
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { MaestroConfigureOptions, MaestroStartOptions } from '../contract.ts';

export const scratch = () => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'maestro-')));
  const folder = (name: string) => {
    mkdirSync(join(root, name), { recursive: true });
    return join(root, name);
  };
  vi.stubEnv('PATH', `${folder('bin')}${delimiter}/usr/bin${delimiter}/bin`);
  vi.stubEnv('HOME', folder('home'));
  vi.stubEnv('TMPDIR', folder('tmp'));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(root, { recursive: true, force: true });
  });

  const log = join(root, 'log');
  return {
    home: join(root, 'home'),
    workspace: folder('shop'),
    /** What runs have left in the temporary folder. */
    leftovers: () => readdirSync(join(root, 'tmp')),
    /** What the CLIs gave to `log()`. */
    logged: (): any[] => {
      try {
        return readFileSync(log, 'utf8')
          .trim()
          .split('\n')
          .map((line) => JSON.parse(line));
      } catch {
        return [];
      }
    },
    /** Installs a program; its body can use `args`, `print` and `log`, both of which write one JSON line. */
    install: (name: string, body: string): void => {
      const source = join(root, `${name}.mjs`);
      writeFileSync(
        source,
        `import { appendFileSync, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
         import { createInterface } from 'node:readline';
         const args = process.argv.slice(2);
         const print = (event) => process.stdout.write(JSON.stringify(event) + '\\n');
         const log = (entry) => appendFileSync(${JSON.stringify(log)}, JSON.stringify(entry) + '\\n');
         if (args.join() === '--version') { console.log('${name} 1.0'); process.exit(); }
         ${body}`,
      );
      const starter = join(root, 'bin', name);
      writeFileSync(starter, `#!/bin/sh\nexec '${process.execPath}' '${source}' "$@"\n`);
      chmodSync(starter, 0o755);
    },
  };
};

export const configureOptions = (workspace: string): MaestroConfigureOptions => ({
  mcpServerCmd: ['node', 'relay.ts', '--token', 'relay-token'],
  mcpServerEnv: { AS_NODE: '1' },
  workspace,
  squad: null,
  mission: { modelPool: [], agentModels: {} },
  locale: 'en',
  env: {},
  effort: null,
  extraMcpServers: {
    figma: { command: 'npx', args: ['-y', 'figma'], env: { FIGMA_API_KEY: 'figma-secret' } },
    vercel: { url: 'https://vercel.example', headers: { Authorization: 'Bearer vercel-secret' } },
  },
  figma: null,
  supabase: null,
  vercel: null,
  contextEngine: false,
  defaultAdapter: null,
});

export const startOptions = (onOutput: (chunk: string) => void = () => {}): MaestroStartOptions => ({
  missionId: 'm1',
  brief: 'Add a page',
  briefAnew: () => 'Add a page, and what was done so far',
  maxUsd: null,
  e2e: false,
  scheduled: false,
  resuming: false,
  keepAlive: {
    turnEnded: () => ({ awaitingUser: false, livePanes: false, openWork: false }),
    news: () => null,
    rests: () => {},
    goesOn: () => {},
    stalled: () => {},
  },
  onOutput,
});
