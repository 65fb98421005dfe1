/**
 * The app in its window, with the real agent CLIs and a scripted model, for a user who has only logged in to them.
 *
 *   const { call, model, workspaceId } = await startWithRealClis(() => ({ say: 'Hello.' }));
 *   const pane = await call('pane.create', { workspaceId, adapter: 'claude' });
 *
 * No dialog is accepted in advance, and git's author stands only in the home: a new user meets the same.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, inject, onTestFinished } from 'vitest';
import { openWorkspace } from '../support/agentsAtWork.ts';
import { type App, prepareFolder, startApp } from '../support/window.ts';
import { type Script, startModelServer } from './modelServer.ts';
import type {} from './setup.ts';

export const AUTHOR = { name: 'Dana Dev', email: 'dana@example.com' };
/** All made up. */
export const KEYS = { claude: 'made-up-claude-token', codex: 'made-up-openai-key', gemini: 'made-up-gemini-key' };

/** By their path in the home. An object is written as JSON; null leaves the file out. */
type Files = Record<string, string | object | null>;

export interface RealOptions {
  /** Laid over the files of a home that is logged in. */
  home?: (modelUrl: string) => Files;
  env?: NodeJS.ProcessEnv;
}

export const GEMINI_SETTINGS = {
  privacy: { usageStatisticsEnabled: false },
  general: { enableAutoUpdate: false, enableAutoUpdateNotification: false },
};

const loggedIn = (modelUrl: string): Files => ({
  '.gitconfig': `[user]\nname = ${AUTHOR.name}\nemail = ${AUTHOR.email}\n`,
  '.claude.json': { hasCompletedOnboarding: true, oauthAccount: { emailAddress: AUTHOR.email } },
  '.claude/.credentials.json': {
    claudeAiOauth: { accessToken: KEYS.claude, expiresAt: 4e12, scopes: ['user:inference'], subscriptionType: 'max' },
  },
  '.codex/auth.json': { auth_mode: 'apikey', OPENAI_API_KEY: KEYS.codex },
  '.codex/config.toml': `openai_base_url = "${modelUrl}/v1"\n\n[analytics]\nenabled = false\n`,
  '.gemini/settings.json': { ...GEMINI_SETTINGS, security: { auth: { selectedType: 'gemini-api-key' } } },
});

export const startWithRealClis = async (script: Script, options: RealOptions = {}) => {
  const { id, checkout, node } = inject('runner');
  const model = await startModelServer(script);
  // Root's own temporary folder may be closed to others.
  const folder = prepareFolder(realpathSync(mkdtempSync(path.join(id ? '/tmp' : tmpdir(), 'evu-real-'))));
  const inFolder = (name: string) => path.join(folder, name);
  const [home, bin, shop, temporary] = [inFolder('home'), inFolder('bin'), inFolder('shop'), inFolder('tmp')];
  for (const made of [shop, temporary]) mkdirSync(made);

  for (const [name, content] of Object.entries({ ...loggedIn(model.url), ...options.home?.(model.url) })) {
    mkdirSync(path.dirname(path.join(home, name)), { recursive: true });
    if (content === null) continue;
    writeFileSync(path.join(home, name), typeof content === 'string' ? content : JSON.stringify(content));
  }

  const clis = path.join(checkout, 'test/realClis/node_modules/.bin');
  symlinkSync(node, path.join(bin, 'node'));

  const git = (...args: string[]) =>
    execFileSync('git', args, { cwd: shop, env: { HOME: home, PATH: '/usr/bin:/bin' }, uid: id, gid: id })
      .toString()
      .trim();
  writeFileSync(path.join(shop, 'README.md'), '# Shop\n');
  if (id) execFileSync('chown', ['-hR', `${id}:${id}`, folder]);
  git('init', '-q', '-b', 'main');
  git('add', '.');
  git('commit', '-qm', 'Start');

  const env = {
    PATH: [bin, clis, '/usr/bin', '/bin'].join(':'),
    TMPDIR: temporary,
    EVU_VENDOR_API: model.url,
    HTTPS_PROXY: 'http://127.0.0.1:1', // whatever else a CLI asks for stays in
    NO_PROXY: '127.0.0.1,localhost',
    ANTHROPIC_BASE_URL: model.url,
    CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
    DISABLE_AUTOUPDATER: '1',
    GOOGLE_GEMINI_BASE_URL: model.url,
    GEMINI_API_KEY: KEYS.gemini,
    ...options.env,
  };
  const launch = () => startApp({ folder, env, ...(id && { as: { id, checkout, node } }) });
  // At five times as many processes as cores, a new profile's first start can take longer than the app waits.
  const start = () =>
    launch().catch((error: Error) =>
      error.message.includes('The browser did not start') ? launch() : Promise.reject(error),
    );
  let app: App | undefined;
  onTestFinished(async () => {
    await app?.stop();
    model.close();
    await (app?.discard() ?? rm(folder, { recursive: true, force: true, maxRetries: 5 }));
    expect(model.errors).toEqual([]);
  });
  app = await start();

  /** Calls `window.evu`, as the screens do: `call('pane.send', paneId, 'Hello')`. */
  const call = (name: string, ...args: unknown[]): Promise<any> =>
    app!.evaluate(`evu.${name}(...${JSON.stringify(args)})`);
  const { activeWorkspaceId } = await call('workspace.open', shop);

  return {
    model,
    folder,
    home,
    shop,
    temporary,
    git,
    call,
    workspaceId: activeWorkspaceId as string,
    app: () => app!,
    /** Past the first start: the mission's panes are then on the screen, and get their size from it. */
    showCockpit: () => openWorkspace(app!, shop),
    restart: async () => {
      await app!.stop();
      app = await start();
    },
  };
};
export type RealApp = Awaited<ReturnType<typeof startWithRealClis>>;
