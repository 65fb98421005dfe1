import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { expect, onTestFinished, test } from 'vitest';
import { openWorkspace, prepareProject, startMission } from '../support/agentsAtWork.ts';
import { startApp, until } from '../support/window.ts';

const NAMES = [
  '-rf',
  '$(touch pwned)',
  '`touch pwned`',
  ';touch pwned;',
  'a "b" \'c\'',
  'two\nlines',
  '%s é 🌍',
  '--help',
];

/** The developer commits a page on the mission's branch, and the maestro merges it. */
const scenario = (missionId: string) => ({
  maestro: [
    [
      { mcp: 'git_worktree_create', args: { missionId, branch: 'page' }, save: { worktree: 'path' } },
      { mcp: 'pane_create', args: { agentId: 'pilot', cwd: '$worktree' }, save: { pilot: 'paneId' } },
      { mcp: 'pane_send', args: { paneId: '$pilot', prompt: 'Build' } },
      { await: 'built' },
      { mcp: 'project_memory_note', args: { section: 'Stack', content: 'HTML' } },
      { mcp: 'git_merge', args: { from: 'page' } },
      { mark: 'merged' },
      { hang: true },
    ],
  ],
  pilot: [
    [{ write: 'page.html', text: 'Hello' }, { run: 'git add page.html && git commit -qm page' }, { mark: 'built' }],
  ],
});

test.each(['-rf $(touch pwned) \'a\' "b" `touch pwned`; é', 'two\nlines'])(
  'a cloned project may have any names: %j',
  async (name) => {
    const { folder, project, isMarked, env } = prepareProject(name);
    for (const odd of NAMES) writeFileSync(`${project}/${odd}`, odd);
    symlinkSync('/', `${project}/root`);
    mkdirSync(`${project}/inner`);
    symlinkSync('..', `${project}/inner/loop`);
    const git = (...args: string[]) => execFileSync('git', args, { cwd: project, encoding: 'utf8' });
    git('add', '--all', '.');
    git('commit', '-qm', 'odd');
    const app = await startApp({ folder, env });
    onTestFinished(() => app.discard());

    const workspaceId = await openWorkspace(app, project);
    const { id } = await app.evaluate(
      `evu.pane.create({ workspaceId: '${workspaceId}', adapter: 'shell', engine: 'real' })`,
    );
    await app.evaluate(`evu.pane.write('${id}', 'pwd > "$HOME/where"\\r')`);
    await until('the shell', () => existsSync(`${folder}/home/where`) && readFileSync(`${folder}/home/where`, 'utf8'));
    expect(readFileSync(`${folder}/home/where`, 'utf8')).toBe(`${project}\n`);

    await startMission(app, scenario, { project: name });
    await until('the merge', () => isMarked('merged'));
    expect(readFileSync(`${project}/page.html`, 'utf8')).toBe('Hello');
    expect(git('status', '--porcelain', '--', '.', ':!.evu')).toBe('');
    expect(execFileSync('find', [folder, process.cwd(), '-name', 'pwned'], { encoding: 'utf8' })).toBe('');
    await app.picture('dist/pictures/oddProject.png');
  },
);
