import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { adapterFor } from '@halvek/adapters/adapters';
import type { McpServerSpec } from '@halvek/adapters/mcp';
import type { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  resolveSupabaseMcp,
  resolveVercelMcp,
  setFigmaOAuthLookup,
  setVercelOAuthLookup,
} from './integrationServers.ts';
import { figmaPaneEnv, materializePaneMcp, paneMcpServers } from './paneMcp.ts';

const figma = (fields: Partial<FigmaSource> = {}): FigmaSource => ({
  id: 'f1',
  name: 'Design',
  mode: 'token',
  personalAccessToken: 'figma-s3cret',
  fileUrls: [],
  notes: '',
  ...fields,
});
const supabase = (fields: Partial<SupabaseConnection>): SupabaseConnection => ({
  id: 's1',
  name: 'Data',
  authMode: 'pat',
  personalAccessToken: 'supabase-s3cret',
  organizationId: null,
  projectRef: null,
  readOnly: false,
  notes: '',
  ...fields,
});
const vercel = (fields: Partial<VercelConnection>): VercelConnection => ({
  id: 'v1',
  name: 'Site',
  authMode: 'token',
  accessToken: 'vercel-s3cret',
  teamId: null,
  projectId: null,
  projectName: null,
  notes: '',
  ...fields,
});
const board: McpServerSpec = { command: 'relay', args: [], env: {} };

afterEach(() => {
  setFigmaOAuthLookup();
  setVercelOAuthLookup();
});

test('a connection without a login gets no server, and the names of the others stay', () => {
  const connections = [
    supabase({ id: 's1', personalAccessToken: '' }),
    supabase({ id: 's2', name: 'Live', readOnly: true, projectRef: 'abc' }),
  ];
  expect(resolveSupabaseMcp(connections, {})).toEqual({
    servers: {
      'supabase-live': {
        command: 'npx',
        args: ['-y', '@supabase/mcp-server-supabase@latest', '--read-only', '--project-ref=abc'],
        env: { SUPABASE_ACCESS_TOKEN: 'supabase-s3cret' },
      },
    },
    prompt: [{ serverName: 'supabase-live', name: 'Live', readOnly: true, projectRef: 'abc', notes: '' }],
  });
  const fromEnv = resolveSupabaseMcp([connections[0]!], { SUPABASE_ACCESS_TOKEN: 'env' });
  expect(fromEnv.servers).toMatchObject({ supabase: { env: { SUPABASE_ACCESS_TOKEN: 'env' } } });
});

test('a connection to be authorised has its server at once, and the token as soon as it is granted', () => {
  const connections = [vercel({ authMode: 'oauth' })];
  const url = 'https://mcp.vercel.com';
  expect(resolveVercelMcp(connections)).toMatchObject({
    servers: { vercel: { url } },
    prompt: [{ authorized: false }],
  });
  setVercelOAuthLookup((id) => (id === 'v1' ? { accessToken: 'granted' } : null));
  expect(resolveVercelMcp(connections)).toMatchObject({
    servers: { vercel: { url, headers: { Authorization: 'Bearer granted' } } },
    prompt: [{ authorized: true }],
  });
});

test('only agents of a mission get servers, the board first', () => {
  const sources = { board, figma: [figma({ mode: 'desktop' })], vercel: [vercel({})], env: {} };
  expect(Object.keys(paneMcpServers({ adapter: 'grok', missionId: 'm' }, sources))).toEqual([
    'evu-board',
    'figma',
    'vercel',
  ]);
  expect(paneMcpServers({ adapter: 'grok', missionId: null }, sources)).toEqual({});
  expect(paneMcpServers({ adapter: 'shell', missionId: 'm' }, sources)).toEqual({});
  expect(figmaPaneEnv([figma()])).toEqual({ FIGMA_API_KEY: 'figma-s3cret' });
  expect(figmaPaneEnv([figma(), figma({ id: 'f2' })])).toEqual({});
});

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'evu-pane-mcp-test-'));
  mkdirSync(join(root, 'home'));
  mkdirSync(join(root, 'tmp'));
  vi.stubEnv('HOME', join(root, 'home'));
  vi.stubEnv('TMPDIR', join(root, 'tmp'));
  vi.stubEnv('GROK_HOME', undefined);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

test.each(['claude', 'codex', 'gemini', 'grok', 'cursor', 'evu'] as const)(
  '%s gets its servers, with no token in its arguments and none left on the disk',
  async (adapter) => {
    const sources = { board, figma: [figma()], supabase: [supabase({})], vercel: [vercel({})], env: {} };
    const servers = paneMcpServers({ adapter, missionId: 'm' }, sources);
    const config = (await materializePaneMcp(adapter, servers))!;
    const { args, env } = adapterFor(adapter).buildCommand(config);
    expect(args.join(' ')).not.toContain('s3cret');

    const files = readdirSync(join(root, 'tmp'), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name));
    const given = [...files.map((file) => readFileSync(file, 'utf8')), ...args, ...Object.values(env)].join('\n');
    for (const part of ['relay', 'figma-s3cret', 'supabase-s3cret', 'vercel-s3cret']) expect(given).toContain(part);
    for (const file of files) {
      expect([statSync(file).mode & 0o777, statSync(dirname(file)).mode & 0o077]).toEqual([0o600, 0]);
    }
    await config.release!();
    await config.release!();
    expect(readdirSync(join(root, 'tmp'))).toEqual([]);
    expect(await materializePaneMcp(adapter, {})).toBeUndefined();
  },
);
