import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { Analyst } from '../../../../test/peers/fakeCli/analyst.ts';
import { installFakeClis } from '../../../../test/peers/fakeCli/install.ts';
import { aGenome } from '../testing.ts';
import { evolutionRuntimeFromEnv } from './choose.ts';
import { ClaudeEvolutionRuntime } from './claude.ts';
import type { CaseRequest, ProposalRequest } from './contract.ts';
import { extractJsonObject } from './reply.ts';

test.each([
  [{ EVU_EVOLUTION_RUNTIME: ' fake ' }, 'fake'],
  [{ EVU_EVOLUTION_MODEL: 'OPUS' }, 'claude'],
  [{ EVU_EVOLUTION_RUNTIME: 'Fake' }, '"Fake" is not an evolution runtime'],
  [{ EVU_EVOLUTION_SCRIPT: 'script.json' }, 'needs EVU_EVOLUTION_RUNTIME=fake'],
  [{ EVU_EVOLUTION_RUNTIME: 'fake', EVU_EVOLUTION_SCRIPT: '/none' }, 'cannot read /none'],
  [{ EVU_EVOLUTION_MODEL: 'gpt-6-sol' }, 'is not a Claude model'],
])('the runtime for %j', async (env, expected) => {
  const chosen = await evolutionRuntimeFromEnv({ env, scratchDir: '', signal: new AbortController().signal }).then(
    async (make) => (await make()).name,
    (error: Error) => error.message,
  );
  expect(chosen).toContain(expected);
});

test.each([
  ['Use {braces}.\n```JSON\n{"a": 1}\n```', 1],
  ['Sure: {"a": "} \\" {"} and {"a": 2}', '} " {'],
  ['{"a": "```js\\nx\\n```"}', '```js\nx\n```'],
])('the object in %j', (reply, a) => expect(extractJsonObject(reply)).toEqual({ a }));

/** null: Claude Code is not installed. */
const withClaude = (analyst: Analyst | null, turnTimeoutMs = 60_000) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-evolution-'));
  const [bin, script, scratchDir, log] = ['bin', 'script.json', 'turns', 'log'].map((name) => path.join(folder, name));
  installFakeClis(bin!, analyst ? ['claude'] : []);
  writeFileSync(script!, JSON.stringify({ analyst }));
  vi.stubEnv('PATH', bin);
  onTestFinished(() => {
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true, force: true });
  });
  const ending = new AbortController();
  const env = { PATH: bin, HOME: folder, FAKE_CLI_SCRIPT: script, FAKE_CLI_LOG: log };
  return {
    ending,
    runtime: new ClaudeEvolutionRuntime({
      model: 'opus',
      scratchDir: scratchDir!,
      signal: ending.signal,
      env,
      turnTimeoutMs,
    }),
    left: () => readdirSync(scratchDir!),
    log: () => (existsSync(log!) ? readFileSync(log!, 'utf8') : ''),
  };
};

const proposalRequest: ProposalRequest = {
  agentId: 'pilot',
  agentName: 'Piloto',
  baseLabel: 'v1.0',
  baseGenome: aGenome(),
  pattern: { label: 'It fails', occurrences: 3, share: 0.6 },
  evidence: [],
  lessons: [],
  editableFields: ['instructions'],
  knownSkills: [],
  note: null,
};
const aCase: CaseRequest = {
  side: 'candidate',
  genome: aGenome({ instructions: ['Test it.'] }),
  set: 'failure',
  caseId: 'c',
  task: { title: 'Page', description: 'Build it.', notes: [] },
  failureNotes: ['It was not tested.'],
  budgetUsd: 0.1,
};

test.each<[Analyst | null, string]>([
  [null, 'cannot start claude: '],
  [{ instead: { proposal: [{ say: 'I would add a check.' }] } }, 'The model reply carried no parseable JSON object.'],
  [{ proposal: { hypothesis: ' ' } }, 'The proposal did not match the schema: hypothesis: '],
  [{ instead: { proposal: [{ error: 'API Error: 401 Please run /login' }] } }, 'API Error: 401 Please run /login'],
  [{ instead: { proposal: [{ exit: 3 }] } }, 'claude exited 3 without a result.'],
])('a proposal from %j fails', async (analyst, message) => {
  const { runtime, left } = withClaude(analyst);
  await expect(runtime.propose(proposalRequest)).rejects.toThrow(message);
  expect(left()).toEqual([]);
});

test('a case is an attempt by the genome and a ruling, neither with a tool', async () => {
  const { runtime, log } = withClaude({ cure: 'Test it.' });
  expect(await runtime.runCase(aCase)).toMatchObject({ result: 'pass', tokens: 2200 });
  expect(await runtime.runCase({ ...aCase, genome: aGenome() })).toMatchObject({ result: 'fail' });
  expect(log()).toContain('"--tools","","--strict-mcp-config","--no-session-persistence","--max-budget-usd","0.0700"');
});

test.each<[string, Analyst['instead'], number, object]>([
  [
    'is over its cap',
    { attempt: [{ usage: [100_000, 0] }] },
    60_000,
    { tokens: 100_000, note: 'claude turn failed: error_max_budget_usd' },
  ],
  ['gets prose for a ruling', { judge: [{ say: 'Fine.' }, { usage: [500, 0] }] }, 60_000, { tokens: 1600 }],
  [
    'hangs',
    { attempt: [{ hang: true }] },
    50,
    { usd: expect.closeTo(0.07), note: 'claude turn timed out after 50 ms' },
  ],
])('a case that %s is an error, and what it has cost counts', async (_, instead, timeoutMs, expected) => {
  const run = await withClaude({ instead }, timeoutMs).runtime.runCase(aCase);
  expect(run).toMatchObject({ result: 'error', ...expected });
  expect(run.usd).toBeGreaterThan(0);
});

test('the end of the app ends a turn, and is no result of its case', async () => {
  const { runtime, ending, log, left } = withClaude({ instead: { attempt: [{ hang: true }] } });
  const run = runtime.runCase(aCase);
  await vi.waitUntil(() => log().includes('"attempt"'), 30_000);
  ending.abort();
  await expect(run).rejects.toThrow('aborted');
  expect(left()).toEqual([]);
});
