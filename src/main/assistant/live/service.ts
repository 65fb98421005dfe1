/** The one live conversation with OpenAI's Realtime API. The key stays here; sound passes through undecoded. */
import type { HalvekContext, HalvekRealtimeEvent, HalvekRealtimeStartInput } from '@halvek/shared/ipc/halvek';
import type { Settings } from '@halvek/shared/ipc/settings';
import { DomainError } from '../../common/domainError.ts';
import { resolveOpenAiKey } from '../../voice/openAi.ts';
import type { Proposer } from '../agent/consent.ts';
import { buildRealtimeInstructions } from '../prompts.ts';
import { createEventReader, type FunctionCall } from './events.ts';
import { mockTransportFactory } from './mock.ts';
import { say } from './texts.ts';
import { buildSessionUpdate, runTool, type ToolHost } from './tools.ts';
import { connectOpenAiRealtime, type Send } from './transport.ts';

const REALTIME_DEFAULT_MODEL = 'gpt-realtime-2.1';
const IDLE_TIMEOUT_MS = 10 * 60_000;

export class HalvekRealtimeError extends DomainError {}

export interface RealtimeHost extends ToolHost {
  getSettings: () => Settings;
  push: (event: HalvekRealtimeEvent) => void;
  /** The person's words, when the app's question was the last thing said, after `before`. Gives what became of it. */
  hear: (words: string, before: string) => Promise<string | null>;
}

interface RealtimeSession {
  context: HalvekContext;
  ending: AbortController;
  /** null while it connects. */
  send: Send | null;
  toolsInFlight: number;
  /** "agent" once it has heard one, who may have been misled by what it read. */
  proposer: Proposer;
  /** What the app has asked, and what the model has said last. */
  question: string;
  said: string;
  /** The person's words since they last began to speak; they may come later than what the model makes of them. */
  heard: string;
}

const lettersOf = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '');

export class HalvekRealtimeService {
  readonly #host: RealtimeHost;
  #session: RealtimeSession | null = null;
  #idleTimer: NodeJS.Timeout | undefined;

  constructor(host: RealtimeHost) {
    this.#host = host;
  }

  /** Takes the place of a conversation that is live. */
  async start({ context }: HalvekRealtimeStartInput) {
    const { getSettings, push } = this.#host;
    const settings = getSettings();
    const isMock = process.env.EVU_HALVEK_REALTIME_MOCK === '1';
    if (this.#session && !this.#session.send) throw new HalvekRealtimeError('halvek/realtime-busy', say('busy'));
    if (!isMock && settings.halvekVoiceMode !== 'realtime') {
      throw new HalvekRealtimeError('halvek/realtime-disabled', say('disabled'));
    }
    const apiKey = isMock ? 'mock' : resolveOpenAiKey(settings);
    if (!apiKey) throw new HalvekRealtimeError('halvek/realtime-no-api-key', say('noKey'));

    this.#close();
    const model = settings.halvekRealtimeModel.trim() || REALTIME_DEFAULT_MODEL;
    const session: RealtimeSession = {
      context,
      ending: new AbortController(),
      send: null,
      toolsInFlight: 0,
      proposer: 'person',
      question: '',
      said: '',
      heard: '',
    };
    const { signal } = session.ending;
    const read = createEventReader((event) => {
      if (event.type === 'assistantTranscript') session.said = event.text;
      if (event.type === 'state' && event.state === 'listening') session.heard = '';
      if (event.type === 'userTranscript') {
        session.heard += ` ${event.text}`;
        void this.#hear(session, event.text);
      }
      push(event);
    });
    this.#session = session;
    push({ type: 'state', state: 'connecting' });
    try {
      session.send = await (isMock ? mockTransportFactory : connectOpenAiRealtime)({
        model,
        apiKey,
        signal,
        onEvent: (event) => void this.#runToolCalls(session, read(event)),
        onClose: (reason) => this.#fail(say('closed', { reason })),
      });
      signal.throwIfAborted();
    } catch (error) {
      const message = signal.aborted ? say('stopped') : (error as Error).message;
      if (!signal.aborted) this.#fail(message);
      throw new HalvekRealtimeError('halvek/realtime-connect', message);
    }
    session.send(buildSessionUpdate(context, settings.maestroVoiceName));
    push({ type: 'state', state: 'listening' });
    this.#idleTimer = setTimeout(() => this.stop(), IDLE_TIMEOUT_MS).unref();
    return { ok: true, model } as const;
  }

  /** The window shows something else by now: "stop this mission" means the one in view when it is said. */
  see(context: HalvekContext): void {
    const session = this.#session;
    if (!session?.send) return;
    session.context = context;
    session.send({
      type: 'session.update',
      session: { type: 'realtime', instructions: buildRealtimeInstructions(context) },
    });
  }

  audio(data: string): void {
    if (!data || !this.#session?.send) return;
    this.#session.send({ type: 'input_audio_buffer.append', audio: data });
    this.#idleTimer?.refresh();
  }

  stop(): void {
    if (!this.#session) return;
    this.#close();
    this.#host.push({ type: 'state', state: 'stopped' });
  }

  async shutdown(): Promise<void> {
    this.#close();
  }

  #close(): void {
    clearTimeout(this.#idleTimer);
    this.#session?.ending.abort();
    this.#session = null;
  }

  #fail(message: string): void {
    this.#host.push({ type: 'state', state: 'error', message });
    this.stop();
  }

  /** The model may have asked something else, and a yes to that is none to the app. */
  async #hear(session: RealtimeSession, words: string): Promise<void> {
    const { question, said } = session;
    if (!question || !lettersOf(said).endsWith(lettersOf(question))) return;
    session.question = '';
    const outcome = await this.#host.hear(words, said.slice(0, -question.length));
    if (outcome === question) session.question = question; // it was too little for this, and is asked once more
    if (!outcome || outcome === question || session !== this.#session) return;
    const content = [{ type: 'input_text', text: `[app] The person has answered the app's question: ${outcome}` }];
    session.send?.({ type: 'conversation.item.create', item: { type: 'message', role: 'system', content } });
  }

  /** The model answers once the calls of all its responses are done. */
  async #runToolCalls(session: RealtimeSession, calls: FunctionCall[]): Promise<void> {
    session.toolsInFlight += calls.length;
    const { context, proposer, heard } = session;
    for (const { name, callId, argumentsText } of calls) {
      const result = await runTool(this.#host, { context, proposer, heard }, name, argumentsText);
      if (session !== this.#session) return;
      if ('sayThisLast' in result) session.question = String(result.sayThisLast);
      if ('answer' in result) session.proposer = 'agent';
      const output = JSON.stringify(result);
      session.send?.({
        type: 'conversation.item.create',
        item: { type: 'function_call_output', call_id: callId, output },
      });
      if (--session.toolsInFlight === 0) session.send?.({ type: 'response.create' });
    }
  }
}
