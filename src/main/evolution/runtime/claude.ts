import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import path from 'node:path';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import { run } from '../../common/run.ts';
import { EvolutionRuntimeError, messageOf } from '../error.ts';
import {
  type CaseRequest,
  type CaseRun,
  type EvolutionRuntime,
  MIN_CAP_USD,
  type ProposalRequest,
  ProposalResult,
} from './contract.ts';
import { attempter, JUDGE, judgePrompt, PROPOSER, proposalPrompt, taskPrompt } from './prompts.ts';
import { extractJsonObject, parseClaudeResult, type Turn, validated } from './reply.ts';

const PROPOSAL_CAP_USD = 0.5;
/** The share of a case's money that the attempt may spend; the judge gets what is left. */
const ATTEMPT_SHARE = 0.7;
const TURN_TIMEOUT_MS = 180_000;
const MAX_NOTE = 500;

const JudgeReply = z.object({
  pass: z.boolean(),
  securityIssue: z.boolean().default(false),
  reason: z.string().default(''),
});

/** Cards can hold text from the web, so the model gets no tool and no server: it can only answer. */
const claudeTurnArgs = (model: string, systemPromptFile: string, capUsd: number) =>
  [
    ['-p', '--input-format', 'stream-json', '--output-format', 'stream-json', '--verbose'],
    ['--model', model],
    ['--tools', '', '--strict-mcp-config', '--no-session-persistence'],
    ['--max-budget-usd', capUsd.toFixed(4)],
    ['--system-prompt-file', systemPromptFile],
  ].flat();

const userMessageLine = (text: string) =>
  `${JSON.stringify({ type: 'user', message: { role: 'user', content: [{ type: 'text', text }] } })}\n`;

const failedTurn = (failure: string, usd = 0): Turn => ({ text: '', failure, usd, tokens: 0, durationMs: 0 });

const answerOf = ({ text, failure }: Turn) => {
  if (failure) throw new EvolutionRuntimeError(failure);
  return text;
};

interface Options {
  model: string;
  scratchDir: string;
  /** The end of the app. */
  signal: AbortSignal;
  env?: NodeJS.ProcessEnv;
  turnTimeoutMs?: number;
}

/** Asks Claude Code, in a process and a folder of its own for each question. */
export class ClaudeEvolutionRuntime implements EvolutionRuntime {
  readonly name = 'claude';
  readonly #options: Options;

  constructor(options: Options) {
    this.#options = options;
  }

  async propose(request: ProposalRequest): Promise<ProposalResult> {
    const reply = answerOf(await this.#turn(PROPOSER, proposalPrompt(request), PROPOSAL_CAP_USD));
    return validated(ProposalResult, extractJsonObject(reply), 'The proposal did not match the schema');
  }

  async runCase(request: CaseRequest): Promise<CaseRun> {
    const began = Date.now();
    const spent = { usd: 0, tokens: 0 };
    const ask = async (system: string, prompt: string, capUsd: number) => {
      const turn = await this.#turn(system, prompt, capUsd);
      spent.usd += turn.usd;
      spent.tokens += turn.tokens;
      return turn;
    };
    try {
      const attempt = await ask(attempter(request.genome), taskPrompt(request), request.budgetUsd * ATTEMPT_SHARE);
      const judged = await ask(JUDGE, judgePrompt(request, answerOf(attempt)), request.budgetUsd - attempt.usd);
      const { data: ruling } = JudgeReply.safeParse(extractJsonObject(answerOf(judged)));
      if (!ruling) throw new EvolutionRuntimeError('judge reply unreadable');
      return {
        result: ruling.pass ? 'pass' : 'fail',
        ...spent,
        durationMs: attempt.durationMs || Date.now() - began,
        securityIssue: ruling.securityIssue,
        note: cutText(ruling.reason, MAX_NOTE) || null,
      };
    } catch (error) {
      this.#options.signal.throwIfAborted(); // says nothing about the genome
      const note = cutText(messageOf(error), MAX_NOTE);
      return { result: 'error', ...spent, durationMs: Date.now() - began, securityIssue: false, note };
    }
  }

  async #turn(system: string, prompt: string, wantedCapUsd: number): Promise<Turn> {
    const { model, scratchDir, signal, env = process.env, turnTimeoutMs = TURN_TIMEOUT_MS } = this.#options;
    const capUsd = Math.max(wantedCapUsd, MIN_CAP_USD);
    await mkdir(scratchDir, { recursive: true });
    const folder = await mkdtemp(path.join(scratchDir, 'turn-'));
    try {
      const systemFile = path.join(folder, 'system.md');
      await writeFile(systemFile, system, { mode: 0o600 });
      const { ended, code, stdout, stderr, error } = await run('claude', claudeTurnArgs(model, systemFile, capUsd), {
        cwd: folder,
        env: { ...env, CLAUDE_CODE_CHILD_SESSION: undefined },
        input: userMessageLine(prompt),
        timeoutMs: turnTimeoutMs,
        signal,
      });
      signal.throwIfAborted();
      if (ended === 'notStarted') {
        return failedTurn(
          `cannot start claude: ${error?.message}. An analysis needs Claude Code, installed and logged in.`,
        );
      }
      const turn = parseClaudeResult(stdout);
      // Nobody says what a turn that was cut off has cost, so it counts for all that it could have.
      if (ended === 'timeout')
        return failedTurn(`claude turn timed out after ${turnTimeoutMs} ms`, turn?.usd ?? capUsd);
      return turn ?? failedTurn(`claude exited ${code} without a result. ${stderr.slice(-400)}`.trim());
    } finally {
      await rm(folder, { recursive: true, force: true }).catch(() => {}); // else at the next start
    }
  }
}
