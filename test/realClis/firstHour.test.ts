import { copyFileSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, inject, test } from 'vitest';
import { GEMINI_SETTINGS, KEYS, startWithRealClis } from './fixture.ts';

const LOGINS = {
  claude: {
    '.claude.json': { hasCompletedOnboarding: true },
    '.claude/.credentials.json': {
      claudeAiOauth: { accessToken: KEYS.claude, expiresAt: 4e12, scopes: ['user:inference'], subscriptionType: 'max' },
    },
  },
  codex: { '.codex/auth.json': { auth_mode: 'apikey', OPENAI_API_KEY: KEYS.codex } },
  gemini: {
    '.gemini/.env': `GEMINI_API_KEY=${KEYS.gemini}\n`,
    '.gemini/settings.json': { ...GEMINI_SETTINGS, security: { auth: { selectedType: 'gemini-api-key' } } },
  },
};

test.each([
  ['claude', 'claude-code'],
  ['codex', 'codex'],
  ['gemini', 'gemini'],
] as const)('%s leads a mission right after it was installed and signed in to', async (name, maestro) => {
  const { node, checkout } = inject('runner');
  const logins = Object.values(LOGINS).flatMap((files) => Object.keys(files));
  const { app, call, folder, home, model, showCockpit, workspaceId } = await startWithRealClis(
    () => ({ say: 'I am at work.' }),
    {
      home: () => Object.fromEntries(logins.map((file) => [file, null])),
      env: { PATH: `${path.dirname(node)}:/usr/bin:/bin`, GEMINI_API_KEY: undefined },
    },
  );
  await showCockpit();
  const request = { workspaceId, mode: 'free', squadId: null, brief: 'Add a greeting page' };
  const start = () => call('mission.create', request);
  await expect(start()).rejects.toThrow('Install Claude Code');

  const global = path.join(home, '.npm-global/bin');
  mkdirSync(global, { recursive: true });
  const wrapper = path.join(folder, 'bin', name);
  if (existsSync(wrapper)) copyFileSync(wrapper, path.join(global, name));
  else symlinkSync(path.join(checkout, 'test/realClis/node_modules/.bin', name), path.join(global, name));
  await expect(start()).rejects.toThrow(`~/.npm-global/bin/${name}`);

  for (const [file, content] of Object.entries<string | object>(LOGINS[name])) {
    mkdirSync(path.dirname(path.join(home, file)), { recursive: true });
    writeFileSync(path.join(home, file), typeof content === 'string' ? content : JSON.stringify(content));
  }
  const mission = await start();
  expect(mission.maestro).toBe(maestro);
  await call('mission.start', mission.id);
  await expect.poll(() => model.requests.length).toBeGreaterThan(0);

  await app().click('.new-pane-toggle');
  await app().waitFor(`document.querySelectorAll('[role=menu] [role=group]').length === 1`);
});

test('an agent whose login is refused waits for the person, and hears them once it is mended', async () => {
  let isMended = false;
  const answer = () => (isMended ? { say: 'Done.' } : { status: 401, say: 'invalid key' });
  const { call, showCockpit, workspaceId } = await startWithRealClis(answer);
  await showCockpit();
  const open = async (adapter: string) => {
    const { id } = await call('pane.create', { workspaceId, adapter });
    await call('pane.send', id, 'Hello');
    return id;
  };
  const paneIds = await Promise.all(['claude', 'codex', 'gemini'].map(open));
  const status = async () => {
    const { panes } = await call('app.snapshot');
    return paneIds.map((paneId) => panes.find(({ id }: any) => id === paneId).status);
  };
  await expect.poll(status).toEqual(paneIds.map(() => 'waiting_for_input'));
  const questions = await Promise.all(paneIds.map(async (id) => (await call('pane.question', id)).question));
  expect(questions).toEqual(['/login', '401', '401'].map((words) => expect.stringContaining(words)));

  isMended = true;
  for (const id of paneIds) expect(await call('pane.send', id, 'Go on')).toEqual({ accepted: true });
  await expect.poll(status).toEqual(paneIds.map(() => 'idle'));
});

test('an agent whose usage limit is reached waits for the person, and can be stopped beside a half-typed text', async () => {
  const resetsAt = Math.floor(Date.now() / 1000) + 3600;
  const unified = 'anthropic-ratelimit-unified';
  const { call, showCockpit, workspaceId } = await startWithRealClis(() => ({
    status: 429,
    say: 'limit reached',
    error: { type: 'usage_limit_reached', code: undefined, resets_at: resetsAt },
    headers: {
      [`${unified}-status`]: 'rejected',
      [`${unified}-reset`]: `${resetsAt}`,
      [`${unified}-representative-claim`]: 'five_hour',
      'x-codex-rate-limit-reached-type': 'workspace_owner_usage_limit_reached',
    },
  }));
  await showCockpit();
  for (const adapter of ['claude', 'codex']) {
    const { id } = await call('pane.create', { workspaceId, adapter });
    await call('pane.send', id, 'Hello');
    await expect.poll(async () => (await call('pane.question', id)).question).toMatch(/You['’]ve (hit|reached) your/);

    await call('pane.write', id, 'Half a text');
    await expect.poll(async () => (await call('pane.scrollback', id)).data).toContain('text');
    await call('pane.interrupt', id);
    const { panes } = await call('app.snapshot');
    expect(panes.find((pane: any) => pane.id === id).status).toBe('idle');
  }
});
