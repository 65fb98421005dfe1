import { rmSync } from 'node:fs';
import { setImmediate as turn } from 'node:timers/promises';
import { anExecution, testEvolution, testWorld } from '../../src/main/evolution/testing.ts';
import { openStateFile } from '../../src/main/state/repository/schema.ts';
import { installFakeClis } from '../peers/fakeCli/install.ts';
import { type App, prepareFolder, startApp } from '../support/window.ts';
import { compare, compareCalls, type Comparison, part } from './compare.ts';
import { press } from './echo.ts';
import { timed } from './start.ts';
import { openWorkbench } from './workbench.ts';

const OTHERS = ['reviewer', 'security', 'scribe', 'refactorer'];

/** Fills the folder's state file. Half of the executions are on the pilot's active version, and a fifth have failed. */
const storeExecutions = (folder: string, count = 50_000) => {
  const world = { ...testWorld(), db: openStateFile(`${folder}/data`) };
  const { repo, openPane, collector } = testEvolution(world, null);
  for (const agentId of ['pilot', ...OTHERS]) collector.onPaneClosed(openPane({ agentId }));
  const active = new Map(repo.listLineages().map(({ agentId, activeVersionId }) => [agentId, activeVersionId]));
  repo.transaction(() => {
    for (let n = 0; n < count; n++) {
      const agentId = n % 2 ? 'pilot' : OTHERS[(n / 2) % OTHERS.length]!;
      const failure = n % 5 === 0 && ({ outcome: 'failure', failureCategory: 'qa_rejected', qaFailed: 1 } as const);
      const spent = { usd: 0.2 + ((n * 7919) % 1000) / 1000, durationMs: 60_000 + n };
      repo.putExecution(
        anExecution({ agentId, versionId: active.get(agentId)!, startedAt: n, deliveries: 1, ...spent, ...failure }),
      );
    }
  });
  return world;
};

const views = async (world: ReturnType<typeof storeExecutions>): Promise<Comparison> => {
  const { load, openPane, collector } = testEvolution({ ...world, time: 100_000 });
  const service = await load();
  const panes = Array.from({ length: 50 }, () => openPane().id); // one for each round
  const readAll = world.db.prepare('SELECT data FROM evolution_executions');
  return compareCalls(
    async () => {
      collector.onReport({ paneId: panes.pop()!, cardId: null, status: 'failed' });
      await turn(); // the scan
      service.overview();
      service.agent('pilot');
    },
    () => readAll.iterate().forEach(() => {}), // all() would leave garbage, which the other side then collects
    40,
  );
};

/** A pilot's pane is opened and closed each second, which settles its row. */
const echoWhileSettling = async (app: App): Promise<number[]> => {
  await app.evaluate(`globalThis.settling = setInterval(async () => {
    const { activeWorkspaceId: workspaceId } = await evu.app.snapshot();
    const { id } = await evu.pane.create({ workspaceId, adapter: 'claude', agentId: 'pilot', engine: 'real' });
    await evu.pane.close(id);
  }, 1000)`);
  await app.click('.term');
  const echoes = await press(app);
  await app.evaluate('clearInterval(settling)');
  return echoes;
};

/** With 50,000 executions in the file; against reading them once, and against a file without any. */
export const evolution = async (): Promise<Record<string, Comparison>> => {
  const folders = [prepareFolder(), prepareFolder()] as const;
  const world = storeExecutions(folders[0]);
  const read = await views(world);
  world.db.close();

  for (const folder of folders) installFakeClis(`${folder}/bin`, ['claude']);
  const apps = await Promise.all(folders.map((folder) => openWorkbench(1, { folder })));
  const echoes: number[][] = [[], []];
  for (let round = 0; round < 6; round++) {
    for (const [side, app] of apps.entries()) echoes[side]!.push(...(await echoWhileSettling(app)));
  }
  for (const app of apps) await app.quit();

  const start = (folder: string) => () => timed(() => startApp({ folder }));
  const first = await compare(start(folders[0]), start(folders[1]));
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return { read, echo: { ours: part(echoes[0]!, 0.95), bare: part(echoes[1]!, 0.95) }, first };
};
