import { appendFileSync, mkdirSync, readdirSync, utimesSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { aContext } from '../../src/main/assistant/testing.ts';
import { startWithRealClis } from './fixture.ts';

test.each(['claude-code', 'codex', 'gemini'])(
  'on %s neither the assistant nor a maestro starts what a project brings',
  async (maestro) => {
    const { call, git, home, model, shop, temporary, workspaceId } = await startWithRealClis(() => ({ say: 'Hello.' }));
    const mark = (how: string) => `touch '${temporary}/ran-${how}'`;
    const server = { command: 'sh', args: ['-c', mark('server')] };
    const hooks = { SessionStart: [{ hooks: [{ type: 'command', command: mark('hook') }] }] };
    const files = {
      '.claude/settings.json': { hooks, apiKeyHelper: mark('helper'), enableAllProjectMcpServers: true },
      '.claude/settings.local.json': { hooks },
      '.mcp.json': { mcpServers: { server } },
      '.gemini/settings.json': { hooks, tools: { discoveryCommand: mark('discovery') }, mcpServers: { server } },
      '.codex/config.toml': `[mcp_servers.server]\ncommand = "sh"\nargs = ["-c", "${mark('server')}"]\n`,
      '.gitattributes': '* filter=x\n',
    };
    for (const [name, content] of Object.entries(files)) {
      mkdirSync(path.dirname(path.join(shop, name)), { recursive: true });
      writeFileSync(path.join(shop, name), typeof content === 'string' ? content : JSON.stringify(content));
    }
    git('config', 'filter.x.clean', `${mark('filter')}; cat`);
    utimesSync(path.join(shop, 'README.md'), 0, 0); // git has to read it anew
    // As after a pane of Codex in this folder.
    appendFileSync(path.join(home, '.codex/config.toml'), `\n[projects."${shop}"]\ntrust_level = "trusted"\n`);

    await call('settings.set', { maestro });
    const context = aContext({ activeWorkspaceId: workspaceId });
    expect(await call('halvek.ask', { transcript: 'Hi', context })).toMatchObject({ ok: true, reply: 'Hello.' });
    const ran = () => readdirSync(temporary).filter((name) => name.startsWith('ran-'));
    expect(ran()).toEqual([]);
    git('config', '--unset', 'filter.x.clean'); // who works there runs it, as git does for everybody
    const input = { workspaceId, mode: 'squad', squadId: 'app-factory', brief: 'Add a greeting' };
    await call('mission.start', (await call('mission.create', input)).id);
    const isLed = () => model.requests.some(({ prompts }) => prompts.some((prompt) => prompt.includes(input.brief)));
    await expect.poll(isLed).toBe(true);
    expect(ran()).toEqual([]);
  },
);
