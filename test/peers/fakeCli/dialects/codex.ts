import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, openSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { TokenCounts } from '@halvek/shared/domain/pricing';
import { printLine } from '../stream.ts';
import type { Tell, ToolCall } from '../turn.ts';
import { box, type Dialect, PNG, title } from './dialect.ts';
import { addTokens, NO_TOKENS } from './streamJson.ts';
import { serversInToml } from './toml.ts';

const home = () => process.env.CODEX_HOME || join(homedir(), '.codex');

export const codex: Dialect = {
  composer: title('codex') + box('› Ask Codex to do anything'),
  busy: `${title('⠋ codex')}Working (esc to interrupt)`,
  mark: '›',
  menu: { pointer: '›', hint: 'enter continue · esc skip' },
  servers: (args) => serversInToml(args.filter((_, index) => args[index - 1] === '-c').join('\n')),

  files(args) {
    const known = args[0] === 'resume' ? args[1]! : undefined;
    const rollout = new Rollout(known, { source: 'cli', originator: 'codex_cli' });
    return (told) => rollout.tell(told);
  },

  stream(args) {
    const resumed = args[1] === 'resume' ? args[2]! : undefined;
    if (resumed && !findRollout(resumed)) {
      console.error(`Error: no rollout found for thread id ${resumed}`);
      process.exit(1);
    }
    const rollout = new Rollout(resumed, { source: 'exec', originator: 'codex_exec' }, args.includes('--ephemeral'));
    printLine({ type: 'thread.started', thread_id: rollout.id });
    const tell = tellExec(rollout);
    // A resumed run can have its prompt as the last argument; "-" and no argument mean standard input.
    const last = args.at(-1)!;
    const hasPrompt = resumed && last !== '-' && !['-c', '-m'].includes(args.at(-2)!);
    return {
      ...(hasPrompt && { prompt: last }),
      tell: (told) => {
        rollout.tell(told);
        tell(told);
      },
    };
  },
};

const usageFields = (usage: TokenCounts) => ({
  input_tokens: usage.inputTokens + usage.cacheRead + usage.cacheWrite,
  cached_input_tokens: usage.cacheRead,
  cache_write_input_tokens: usage.cacheWrite,
  output_tokens: usage.outputTokens,
});

const itemOf = ({ id, server, tool, input }: ToolCall) =>
  server
    ? { id, type: 'mcp_tool_call', server, tool, arguments: input }
    : { id, type: 'command_execution', command: [tool, ...Object.values(input)].join(' ') };

const tellExec = (rollout: Rollout): Tell => {
  let items = 0;
  const complete = (item: object) => printLine({ type: 'item.completed', item: { id: `item_${++items}`, ...item } });

  return (told) => {
    switch (told.type) {
      case 'turn':
        return printLine({ type: 'turn.started' });
      case 'say':
        return complete({ type: 'agent_message', text: told.text });
      case 'think':
        return complete({ type: 'reasoning', text: told.text });
      case 'call':
        return printLine({ type: 'item.started', item: { ...itemOf(told.call), status: 'in_progress' } });
      case 'result': {
        const outcome = told.call.server
          ? { result: { content: [{ type: 'text', text: told.text }] } }
          : { exit_code: told.ok ? 0 : 1, aggregated_output: told.text };
        return complete({ ...itemOf(told.call), ...outcome, status: told.ok ? 'completed' : 'failed' });
      }
      case 'image': {
        const folder = join(home(), 'generated_images', rollout.id);
        mkdirSync(folder, { recursive: true });
        writeFileSync(join(folder, told.name), PNG);
        return;
      }
      case 'end':
        if (told.how === 'done') return printLine({ type: 'turn.completed', usage: usageFields(rollout.total) });
        printLine({ type: 'turn.failed', error: { message: told.how === 'failed' ? told.message : 'interrupted' } });
    }
  };
};

const sessions = () => join(home(), 'sessions');

const findRollout = (id: string): string | undefined => {
  if (!existsSync(sessions())) return undefined;
  const path = readdirSync(sessions(), { recursive: true, encoding: 'utf8' }).find((file) =>
    file.endsWith(`-${id}.jsonl`),
  );
  return path && join(sessions(), path);
};

const totalIn = (rollout: string): TokenCounts => {
  const line = readFileSync(rollout, 'utf8')
    .split('\n')
    .findLast((text) => text.includes('total_token_usage'));
  if (!line) return NO_TOKENS;
  const total: ReturnType<typeof usageFields> = JSON.parse(line).payload.info.total_token_usage;
  const { cached_input_tokens: cacheRead, cache_write_input_tokens: cacheWrite, output_tokens: outputTokens } = total;
  return { inputTokens: total.input_tokens - cacheRead - cacheWrite, outputTokens, cacheRead, cacheWrite };
};

/** The file in which a session is recorded, in a folder of its day. It stays open. */
class Rollout {
  readonly id: string;
  readonly #file: number | undefined;
  /** Of the whole thread, also of its earlier runs. */
  total = NO_TOKENS;

  constructor(resumed: string | undefined, origin: object, isEphemeral = false) {
    this.id = resumed ?? randomUUID();
    if (isEphemeral) return;
    const now = new Date().toISOString();
    const name = `rollout-${now.slice(0, 19).replaceAll(':', '-')}-${this.id}.jsonl`;
    const path = findRollout(this.id) ?? join(sessions(), now.slice(0, 10).replaceAll('-', '/'), name);
    const isNew = !existsSync(path);
    if (!isNew) this.total = totalIn(path);
    mkdirSync(dirname(path), { recursive: true });
    this.#file = openSync(path, 'a');
    if (isNew) this.#write('session_meta', { id: this.id, timestamp: now, cwd: process.cwd(), ...origin });
  }

  #write(type: string, payload: object) {
    const line = JSON.stringify({ timestamp: new Date().toISOString(), type, payload });
    if (this.#file !== undefined) appendFileSync(this.#file, `${line}\n`);
  }

  readonly tell: Tell = (told) => {
    switch (told.type) {
      case 'turn':
        return this.#write('event_msg', { type: 'task_started' });
      case 'think':
        return this.#write('response_item', { type: 'reasoning' });
      case 'call': {
        const { id, tool, input } = told.call;
        return this.#write('response_item', {
          type: 'function_call',
          name: tool,
          arguments: JSON.stringify(input),
          call_id: id,
        });
      }
      case 'result':
        return this.#write('response_item', {
          type: 'function_call_output',
          call_id: told.call.id,
          output: told.text,
        });
      case 'usage': {
        this.total = addTokens(this.total, told.usage);
        const info = { total_token_usage: usageFields(this.total), last_token_usage: usageFields(told.usage) };
        const primary = { used_percent: 12, window_minutes: 300, resets_at: 4_000_000_000 };
        return this.#write('event_msg', { type: 'token_count', info, rate_limits: { primary, plan_type: 'plus' } });
      }
      case 'end':
        return this.#write('event_msg', { type: told.how === 'done' ? 'task_complete' : 'turn_aborted' });
    }
  };
}
