import { existsSync, renameSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { prepareShop, startServices } from '../support/services.ts';

test('a quit undoes a merge that hangs, and a project that was moved is named', async () => {
  const { root, shop, git, ...project } = prepareShop();
  git('checkout', '-qb', 'page');
  writeFileSync(`${shop}/page.html`, 'Hello');
  git('add', '.');
  git('commit', '-qm', 'Add a page');
  git('checkout', '-q', 'main');
  writeFileSync(`${shop}/.git/hooks/commit-msg`, `#!/bin/sh\n: > ${root}/hangs; /bin/sleep 600\n`, { mode: 0o755 });
  const app = await startServices({ root, shop, git, ...project });
  const { id } = await app.createMission({ maestro: [[{ mcp: 'git_merge', args: { from: 'page' } }]] });

  renameSync(shop, `${shop}-moved`);
  const failed = { status: 'failed', summary: expect.stringContaining(`${shop} does not exist`) };
  expect(await app.ask('mission:start', { missionId: id })).toMatchObject(failed);
  renameSync(`${shop}-moved`, shop);

  await app.ask('mission:start', { missionId: id });
  await app.until(() => existsSync(`${root}/hangs`));
  await app.stopClean();
  await expect.poll(() => git('status')).toContain('nothing to commit');
  expect(existsSync(`${shop}/.git/MERGE_HEAD`)).toBe(false);
});
