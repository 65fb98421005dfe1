/** Answers open questions by an agent CLI that only reads, in a pane of its own in the project concerned. */
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { adapterBackend, backendAdapter } from '@halvek/shared/domain/maestroBackend';
import type { Workspace } from '@halvek/shared/domain/workspace';
import {
  type HalvekAgentState,
  HalvekAskInput,
  type HalvekAskResult,
  type HalvekContext,
} from '@halvek/shared/ipc/halvek';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { NEWLINE, paint } from '../../maestro/render/palette.ts';
import type { McpBridge } from '../../mcp/bridge.ts';
import type { HalvekPaneService } from '../../panes/echo.ts';
import type { AppState } from '../../state/index.ts';
import type { CommandExchange } from './commands.ts';
import { chooseCli, modelFor, resolveHalvekBackend } from './backend.ts';
import { mockSession } from './mock.ts';
import { AgentSession, CLIS, HalvekAskError, type HalvekSession, needsFileTools, stopped } from './session.ts';
import { say } from './texts.ts';

type State = Pick<
  AppState,
  'attachHalvek' | 'costs' | 'get' | 'getSettings' | 'maestros' | 'models' | 'panes' | 'uiLocale'
>;

const ASK_TIMEOUT_MS = 120_000;
const IDLE_TIMEOUT_MS = 15 * 60_000;

interface HalvekAgentDeps {
  panes: HalvekPaneService;
  broadcast: Broadcast;
  bridge: Pick<McpBridge, 'serverCommandForHalvek' | 'serverEnv'>;
  commands: Pick<CommandExchange, 'evaded' | 'hear' | 'repeatQuestion'>;
}

/** Exists from the first moment of a start, so that whatever ends a session ends a start too. */
interface Conversation {
  workspace: Workspace;
  paneId: string | null;
  session: HalvekSession | null;
  isBusy: boolean;
  needsFileTools: boolean;
}

export class HalvekAgentService {
  readonly #state: State;
  readonly #deps: HalvekAgentDeps;
  /** Sessions that are still ending. */
  readonly #endings = new Set<Promise<unknown>>();
  #current: Conversation | null = null;
  #idleTimer: NodeJS.Timeout | undefined;
  #isShutDown = false;

  constructor(state: State, deps: HalvekAgentDeps) {
    this.#state = state;
    this.#deps = deps;
    state.attachHalvek(this);
    deps.panes.attachSender((paneId, text) => this.#askTyped(paneId, text));
  }

  /** Of the project in which it works. */
  get workspaceId(): string | undefined {
    return this.#current?.workspace.id;
  }

  /** The folder of that project, when the CLI can't read it by itself. */
  get folderToRead(): string | null {
    return this.#current?.needsFileTools ? this.#current.workspace.path : null;
  }

  async ask(question: HalvekAskInput): Promise<HalvekAskResult> {
    const { workspaces, activeWorkspaceId } = this.#state.get();
    const wanted = question.context.activeWorkspaceId ?? activeWorkspaceId;
    const workspace = workspaces.find(({ id, closed }) => id === wanted && !closed);
    if (!workspace || this.#isShutDown) {
      return {
        ok: false,
        code: 'halvek/no-workspace',
        message: 'No active workspace — open a project first.',
        paneId: null,
      };
    }
    if (this.#current?.workspace.id !== workspace.id) this.#end('done');
    const talk = (this.#current ??= { workspace, paneId: null, session: null, isBusy: false, needsFileTools: false });
    if (talk.isBusy) {
      return {
        ok: false,
        code: 'halvek/busy',
        message: say('busy'),
        paneId: talk.paneId,
      };
    }

    talk.isBusy = true;
    clearTimeout(this.#idleTimer);
    try {
      const session = (talk.session ??= await this.#start(talk));
      if (talk !== this.#current) throw stopped();
      this.#show(talk, 'thinking');
      const { commands } = this.#deps;
      const { evaded } = commands;
      commands.evaded = null;
      const answer = await session.ask(question, evaded);
      const asked = commands.repeatQuestion(answer);
      if (asked) this.#write(talk, paint('amber', `▸ ${asked.shown}`) + NEWLINE);
      const reply = [answer, asked?.spoken].filter(Boolean).join(' ');
      return { ok: true, reply, question: asked?.spoken, paneId: talk.paneId!, source: session.kind };
    } catch (error) {
      const code = error instanceof HalvekAskError ? error.code : 'halvek/failed';
      const message = error instanceof Error ? error.message : String(error);
      this.#writeFault(talk, message);
      if (talk === this.#current && code !== 'halvek/timeout') this.#end('error');
      return { ok: false, code, message, paneId: talk.paneId };
    } finally {
      talk.isBusy = false;
      if (talk === this.#current) {
        this.#show(talk, 'idle');
        this.#idleTimer = setTimeout(() => this.#end('done'), IDLE_TIMEOUT_MS).unref();
      }
    }
  }

  stop(): void {
    this.#end('done');
  }

  onPaneClosed(paneId: string): void {
    if (this.#current?.paneId === paneId) this.#end();
  }

  onWorkspaceClosed(workspaceId: string): void {
    if (this.#current?.workspace.id === workspaceId) this.#end();
  }

  async shutdown(): Promise<void> {
    this.#isShutDown = true;
    this.#end();
    await Promise.all(this.#endings);
  }

  /** Nothing runs and no file is written before the session's first question. */
  async #start(talk: Conversation): Promise<HalvekSession> {
    const state = this.#state;
    const { workspace } = talk;
    const { maestro, defaultEngine } = state.getSettings();
    if (process.env.EVU_HALVEK_MOCK === '1' || defaultEngine === 'mock' || maestro === 'mock') {
      const backend = resolveHalvekBackend(maestro, await state.models.clisFresh(false));
      const adapter = (backend && backendAdapter(backend)) ?? 'claude';
      await this.#openPane(talk, adapter, modelFor(state, adapter, adapterBackend(adapter)!));
      this.#writeHeader(talk, 'Halvek (mock)', [workspace.name]);
      return mockSession(state, workspace, (text) => this.#write(talk, text));
    }

    const { adapter, model, preferred } = await chooseCli(state);
    const { label } = CLIS[adapter];
    talk.needsFileTools = needsFileTools(adapter);
    const paneId = await this.#openPane(talk, adapter, model);
    this.#writeHeader(talk, 'Halvek', [label, workspace.name, model]);
    if (preferred) this.#write(talk, paint('amber', `▸ ${say('fallback', { preferred, label })}`) + NEWLINE);
    const [command, ...args] = this.#deps.bridge.serverCommandForHalvek();
    return new AgentSession({
      adapter,
      model,
      workspace,
      servers: { evu: { command: command!, args, env: this.#deps.bridge.serverEnv() } },
      env: state.models.maestroEnv(),
      askTimeoutMs: ASK_TIMEOUT_MS,
      onOutput: ({ text, usage }) => {
        if (text) this.#write(talk, text);
        if (usage) state.costs.applyPaneUsage(paneId, usage);
      },
      onExit: () => {
        this.#write(talk, NEWLINE + paint('dim', `✗ ${say('exited')}`) + NEWLINE);
        if (talk === this.#current) this.#end('error');
      },
    });
  }

  async #openPane(talk: Conversation, adapter: AdapterId, model: string | null): Promise<string> {
    if (talk !== this.#current) throw stopped();
    const { id } = await this.#state.panes.createPane({
      workspaceId: talk.workspace.id,
      adapter,
      agentId: 'halvek',
      engine: 'halvek',
      missionId: null,
      ...(model && { model }),
    });
    if (talk !== this.#current) {
      await this.#state.panes.closePane(id);
      throw stopped();
    }
    talk.paneId = id;
    this.#show(talk, 'starting');
    return id;
  }

  /** The pane stays as a transcript. Without a status it is going itself. */
  #end(paneStatus?: 'done' | 'error'): void {
    const talk = this.#current;
    if (!talk) return;
    this.#current = null;
    clearTimeout(this.#idleTimer);
    const ending = talk.session?.stop();
    if (ending) {
      this.#endings.add(ending);
      void ending.then(() => this.#endings.delete(ending));
    }
    if (!talk.paneId) return;
    if (paneStatus) this.#deps.panes.setStatus(talk.paneId, paneStatus);
    this.#push(talk, paneStatus === 'error' ? 'error' : 'stopped');
  }

  async #askTyped(paneId: string, transcript: string): Promise<boolean> {
    const talk = this.#current;
    if (talk?.paneId !== paneId) return false;
    const outcome = await this.#deps.commands.hear(transcript);
    if (outcome !== null) {
      this.#write(talk, outcome + NEWLINE);
      return true;
    }
    const answer = await this.ask(HalvekAskInput.parse({ transcript, context: this.#contextFromState(talk) }));
    if (!answer.ok && answer.code === 'halvek/busy') this.#writeFault(talk, answer.message); // others stand there already
    return answer.ok;
  }

  #contextFromState({ workspace }: Conversation): HalvekContext {
    const { workspaces, missions } = this.#state.get();
    return {
      locale: this.#state.uiLocale(),
      screen: 'cockpit',
      cockpitTab: 'terminals',
      activeWorkspaceId: workspace.id,
      activeMissionId: null,
      workspaces: workspaces.filter(({ closed }) => !closed),
      missions: [...missions],
      squads: [],
      settings: {},
    };
  }

  #writeHeader(talk: Conversation, title: string, details: (string | null)[]): void {
    const line = `${paint('amber', `▸ ${title}`)} ${paint('dim', `· ${details.filter(Boolean).join(' · ')}`)}`;
    this.#write(talk, line + NEWLINE + NEWLINE);
  }

  #writeFault(talk: Conversation, message: string): void {
    this.#write(talk, paint('dim', `✗ ${message}`) + NEWLINE);
  }

  #write({ paneId }: Conversation, text: string): void {
    if (paneId) this.#deps.panes.push(paneId, text);
  }

  #show(talk: Conversation, status: 'starting' | 'thinking' | 'idle'): void {
    this.#deps.panes.setStatus(talk.paneId!, status);
    this.#push(talk, status);
  }

  #push({ paneId, workspace }: Conversation, status: HalvekAgentState['status']): void {
    this.#deps.broadcast('halvek:agentState', { status, paneId, workspaceId: workspace.id });
  }
}
