import { execSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { DatabaseSync } from 'node:sqlite';
import { BriefingRequest } from '@halvek/shared/domain/contextEngine/briefing';
import { ContextQuery } from '@halvek/shared/domain/contextEngine/search';
import { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import { createContextEngine } from '../../src/main/context/engine.ts';
import { buildFileGraph } from '../../src/main/context/graph/build.ts';
import { defaultGit } from '../../src/main/context/graph/gitPaths.ts';
import { toMatchExpression } from '../../src/main/context/search/match.ts';
import { openContextFile } from '../../src/main/context/store/open.ts';
import type { ContextLiveContext } from '../../src/main/state/contextFeed/live.ts';
import { transaction } from '../../src/main/state/repository/schema.ts';
import { compare, compareCalls, type Comparison } from './compare.ts';

const FILES = 15_000;
const IMPORTS_PER_FILE = 9;
const SENTENCE = 'why does the cart lose its total when the session expires';
const WORDS = [...SENTENCE.split(' '), ...Array.from({ length: 300 }, (_, n) => `word${n}`)];

const engineOn = (dbPath: string) =>
  createContextEngine({ dbPath, settings: () => ContextEngineSettings.parse({}), enabledAtBoot: true });

/** Each on a file; the first 40 on the task's. */
const withFacts = (dbPath: string, count: number) => {
  using db = openContextFile(dbPath);
  const fact = db.prepare(`INSERT INTO ctx_facts
    (id, workspace_id, kind, subject, statement, source, confidence, valid_from, created_at, updated_at)
    VALUES (?1, 'w', ?2, ?3, ?4, 'maestro', 0.8, ?5, ?5, ?5)`);
  const file = db.prepare('INSERT INTO ctx_fact_files VALUES (?, ?, NULL)');
  let seed = 1;
  const word = () => WORDS[(seed = (seed * 48_271) % 2_147_483_647) % WORDS.length];
  transaction(db, () => {
    for (let n = 0; n < count; n++) {
      fact.run(`f${n}`, n % 2 ? 'pitfall' : 'convention', `topic ${n}`, Array.from({ length: 20 }, word).join(' '), n);
      file.run(`f${n}`, n < 40 ? 'src/cart.ts' : `src/${n % 5000}.ts`);
    }
  });
  return engineOn(dbPath);
};

const largeProject = (project: string) => {
  const name = (n: number) => `d${n % 100}/f${n % FILES}`;
  for (let n = 0; n < 100; n++) mkdirSync(`${project}/d${n}`, { recursive: true });
  for (let n = 0; n < FILES; n++) {
    const imports = Array.from({ length: IMPORTS_PER_FILE }, (_, step) => `import '../${name(n + 1 + step * 997)}';\n`);
    writeFileSync(`${project}/${name(n)}.ts`, imports.join(''));
  }
  execSync('git init -q && git add . && git -c user.name=A -c user.email=a@b -c gc.auto=0 commit -qm All', {
    cwd: project,
  });
};

export const context = async (): Promise<Record<string, Comparison>> => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-bench-'));
  const [large, small] = [withFacts(`${folder}/large.db`, 100_000), withFacts(`${folder}/small.db`, 10_000)];

  const bare = new DatabaseSync(`${folder}/large.db`);
  const ranked = bare.prepare(
    'SELECT rowid FROM ctx_facts_fts WHERE ctx_facts_fts MATCH ? ORDER BY bm25(ctx_facts_fts, 3, 1, 2, 2) LIMIT 100',
  );
  const query = ContextQuery.parse({ workspaceId: 'w', text: SENTENCE });
  const search = await compareCalls(
    () => large.search(query),
    () => ranked.all(toMatchExpression(SENTENCE)),
    24,
  );
  bare.close();

  const task = { title: 'Tax', files: ['src/cart.ts'] };
  const request = BriefingRequest.parse({ workspaceId: 'w', missionId: 'm', adapter: 'claude', task });
  const live = { boardColumns: [], cards: [], livePanes: [] } as unknown as ContextLiveContext;
  const prepare = (engine: typeof large) => () => {
    engine.compiler.compile(request, live);
    return engine.bootMemory('w', '', '');
  };
  const briefing = await compareCalls(prepare(large), prepare(small), 200);
  await Promise.all([large.close(), small.close()]);

  const workspacePath = `${folder}/project`;
  largeProject(workspacePath);
  const { files, edges } = await buildFileGraph(workspacePath, defaultGit);
  let round = 0;
  const longestPause = async () => {
    const engine = engineOn(`${folder}/graph${round++}.db`);
    const pauses = monitorEventLoopDelay({ resolution: 1 });
    pauses.enable();
    engine.hooks.onWorkspaceOpened({ workspaceId: 'w', workspacePath, at: 0 });
    await engine.hooks.flush();
    pauses.disable();
    await engine.close();
    return pauses.max / 1e6;
  };
  const oneTransaction = () => {
    using db = openContextFile(`${folder}/graph${round++}.db`);
    const file = db.prepare("INSERT INTO ctx_files VALUES ('w', ?, ?, ?, ?, 0)");
    const edge = db.prepare("INSERT INTO ctx_file_graph VALUES ('w', ?, ?, ?, ?)");
    const start = performance.now();
    transaction(db, () => {
      for (const one of files) file.run(one.path, one.size, one.language, one.blobHash);
      for (const one of edges) edge.run(one.src, one.dst, one.kind, one.weight);
    });
    return performance.now() - start;
  };
  const graph = await compare(longestPause, oneTransaction, 4, 4);
  rmSync(folder, { recursive: true });
  return { search, briefing, graph };
};
