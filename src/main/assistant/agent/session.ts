import type { BotAdapter } from '@halvek/shared/domain/bot/model';
import type { HalvekAskErrorCode, HalvekAskInput } from '@halvek/shared/ipc/halvek';
import { openSession } from '../../cli/headless/open.ts';
import type { PlanOptions } from '../../cli/headless/plan.ts';
import type { Session } from '../../cli/headless/turn.ts';
import { DomainError } from '../../common/domainError.ts';
import type { MaestroRenderer, RenderedOutput } from '../../maestro/contract.ts';
import { createClaudeRenderer } from '../../maestro/render/claude.ts';
import { createCodexRenderer } from '../../maestro/render/codex.ts';
import { createCursorRenderer } from '../../maestro/render/cursor.ts';
import { createGeminiRenderer } from '../../maestro/render/gemini.ts';
import { createGrokRenderer } from '../../maestro/render/grok.ts';
import { buildMessage, HALVEK_AGENT_PROMPT, PROMPT_WITH_OUR_FILE_TOOLS } from '../prompts.ts';
import { say } from './texts.ts';

export class HalvekAskError extends DomainError {
  declare readonly code: HalvekAskErrorCode;
}
export const stopped = () => new HalvekAskError('halvek/failed', say('stopped'));

/** It is asked one question at a time, and shows its answers in the pane by itself. */
export interface HalvekSession {
  readonly kind: 'agent' | 'mock';
  /** `evaded`: the app's question before, which these words do not answer. */
  ask(question: HalvekAskInput, evaded: string | null): Promise<string>;
  /** Settles when its processes and private folders are gone. */
  stop(): Promise<unknown>;
}

export const CLIS: Record<BotAdapter, { label: string; createRenderer: () => MaestroRenderer }> = {
  claude: { label: 'Claude Code', createRenderer: () => createClaudeRenderer({ label: 'Halvek' }) },
  evu: { label: 'Evu Agent', createRenderer: () => createClaudeRenderer({ label: 'Halvek', pricedByInit: false }) },
  codex: { label: 'Codex', createRenderer: createCodexRenderer },
  gemini: { label: 'Gemini', createRenderer: createGeminiRenderer },
  grok: { label: 'Grok', createRenderer: createGrokRenderer },
  cursor: { label: 'Cursor', createRenderer: createCursorRenderer },
};

/** Codex reads files by commands only, and gets none. */
export const needsFileTools = (adapter: BotAdapter): boolean => adapter === 'codex';

/** Without the web too: it reads files that others wrote, and nobody watches where it might send them. */
const DENIED_TOOLS = ['Write', 'Edit', 'NotebookEdit', 'Bash', 'WebSearch', 'WebFetch'];

/** Lines of the conversation: ten questions with their answers. */
const MOST_REMEMBERED = 20;

interface AgentOptions extends Pick<PlanOptions, 'servers' | 'model' | 'env'> {
  adapter: BotAdapter;
  workspace: { name: string; path: string };
  askTimeoutMs: number;
  onOutput: (output: RenderedOutput) => void;
  /** The CLI has ended between two questions. */
  onExit: () => void;
}

export class AgentSession implements HalvekSession {
  readonly kind = 'agent';
  readonly #options: AgentOptions;
  /** The end of every CLI that this session has opened. */
  readonly #closings: Promise<unknown>[] = [];
  #cli: Session | undefined;
  /** For a CLI that forgets them. */
  #said: string[] = [];
  #isAsking = false;
  #isStopped = false;

  constructor(options: AgentOptions) {
    this.#options = options;
  }

  async ask({ transcript, context }: HalvekAskInput, evaded: string | null): Promise<string> {
    const { workspace, askTimeoutMs, adapter } = this.#options;
    const cli = this.#cli ?? (await this.#open());
    let [reply, beforeTool] = ['', ''];
    this.#isAsking = true;
    const end = await cli.run({
      text: (isFresh) => {
        const message = buildMessage(transcript, context, workspace, evaded);
        if (!isFresh || this.#said.length === 0) return message;
        return ['[conversation so far]', ...this.#said, '[/conversation so far]', '', message].join('\n');
      },
      signal: AbortSignal.timeout(askTimeoutMs),
      silenceMs: 2 * askTimeoutMs,
      onDelta: (text) => (reply += text),
      onToolUse: () => ([reply, beforeTool] = ['', reply || beforeTool]), // "Let me look" is not to be read aloud
      onSpent: () => {}, // the renderer tells it
    });
    this.#isAsking = false;

    if (this.#isStopped) throw stopped();
    if (end.status === 'complete') {
      const answer = (reply || beforeTool).trim();
      this.#said = [...this.#said, `user: ${transcript}`, `you: ${answer}`].slice(-MOST_REMEMBERED);
      return answer;
    }
    if (end.status !== 'error') {
      // A CLI that keeps one process has ended with its turn. So its late answer can't be taken for the next one's.
      if (!cli.isAlive) this.#cli = undefined;
      throw new HalvekAskError('halvek/timeout', say('tookTooLong'));
    }
    const { message } = end.failure;
    // These two say in words why they can't answer, such as a limit that is reached.
    if ((adapter === 'claude' || adapter === 'evu') && cli.isAlive && !message.startsWith('The turn failed'))
      return message;
    const reason = message.replace('The bot session', 'Halvek').replace(/\.$/, '');
    throw new HalvekAskError('halvek/failed', say('turnFailed', { reason }));
  }

  stop(): Promise<unknown> {
    this.#isStopped = true;
    this.#cli?.stop();
    return Promise.allSettled(this.#closings);
  }

  async #open(): Promise<Session> {
    if (this.#isStopped) throw stopped();
    const { adapter, workspace, servers, model, env, onOutput, onExit } = this.#options;
    const renderer = CLIS[adapter].createRenderer();
    const opening = openSession(
      adapter,
      {
        role: 'halvek',
        prompt: needsFileTools(adapter) ? PROMPT_WITH_OUR_FILE_TOOLS : HALVEK_AGENT_PROMPT,
        servers,
        exampleTool: 'evu__app_overview',
        cwd: workspace.path,
        model,
        env: { ...env, NO_COLOR: '1' },
        deniedTools: DENIED_TOOLS,
      },
      (chunk) => onOutput(renderer.render(chunk)),
    );
    const closing = opening.then(async (cli) => {
      await cli.closed;
      if (cli === this.#cli && !this.#isStopped && !this.#isAsking) onExit();
    });
    this.#closings.push(closing.catch(() => {})); // the question is told why
    this.#cli = await opening;
    if (this.#isStopped) this.#cli.stop();
    return this.#cli;
  }
}
