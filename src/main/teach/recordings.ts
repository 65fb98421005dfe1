import { randomUUID } from 'node:crypto';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import {
  BOT_TEACH_ERROR_CODES,
  BOT_TEACH_MAX_RECORDING_MS,
  TeachRecording,
  type TeachStartInput,
} from '@halvek/shared/domain/teach/recording';
import { BOT_TEACH_DESCRIPTION_MAX } from '@halvek/shared/domain/teach/skill';
import { isSameWebOrigin } from '@halvek/shared/domain/web/account';
import { cutText } from '@halvek/shared/values';
import { isWrite } from '../../runtime/sentRequests.ts';
import { BotError } from '../state/core/errors.ts';
import type { AppState } from '../state/index.ts';
import { compileDraft, type TeachModel } from './draft/compile.ts';
import { invalid, notFound } from './errors.ts';
import { TeachLog } from './recorder/log.ts';
import type { TeachRecorder, TeachRecorderWindow } from './recorder/window.ts';
import { teachText } from './text.ts';
import { say } from './texts.ts';

type State = Pick<AppState, 'bots' | 'web'>;

const KEEP_FINISHED = 5;

export interface RecordingsOptions {
  /** null where there is no browser. */
  recorder: TeachRecorder | null;
  model: TeachModel | null;
}

interface RecordingEntry {
  rec: TeachRecording;
  log: TeachLog;
  window?: TeachRecorderWindow;
  timer?: NodeJS.Timeout;
  /** Fires when the recording is forgotten. */
  dropped: AbortController;
  compiling?: Promise<void>;
}

const isLive = ({ rec }: RecordingEntry) => rec.status === 'recording' || rec.status === 'compiling';

/** One recording at a time, and the last few drafts that wait for their review. None outlives the app. */
export class Recordings {
  readonly #state: State;
  readonly #options: RecordingsOptions;
  readonly #entries = new Map<string, RecordingEntry>();

  constructor(state: State, options: RecordingsOptions) {
    this.#state = state;
    this.#options = options;
  }

  async start(input: TeachStartInput): Promise<TeachRecording> {
    const { recorder } = this.#options;
    if (!recorder || !this.#state.web.webSessionGuards().enabled) {
      throw new BotError(BOT_ERROR_CODES.UNAVAILABLE, say('webOff'));
    }
    const entry = this.#remember(input);
    const { rec, dropped } = entry;
    const stop = () => void this.stop(rec.id).catch(() => {}); // it is forgotten already
    try {
      entry.window = await this.#open(recorder, entry, stop);
    } catch (error) {
      await this.#forget(entry);
      throw new BotError(BOT_ERROR_CODES.UNAVAILABLE, say('noWindow', { cause: (error as Error).message }));
    }
    // Opening takes a while: it may have been ended meanwhile.
    if (dropped.signal.aborted || rec.status !== 'recording') await entry.window.close();
    else {
      entry.timer = setTimeout(stop, BOT_TEACH_MAX_RECORDING_MS);
      this.#push(entry);
    }
    return structuredClone(rec);
  }

  /** The draft, or the failure, is told by a push. */
  async stop(recordingId: string): Promise<TeachRecording> {
    const entry = this.#require(recordingId);
    clearTimeout(entry.timer);
    await entry.window?.close(); // while still recording: the page tells what it has held back
    if (entry.rec.status === 'recording' && !entry.dropped.signal.aborted) {
      Object.assign(entry.rec, { status: 'compiling', endedAt: Date.now() });
      this.#push(entry);
      entry.compiling = this.#compile(entry);
    }
    return structuredClone(entry.rec);
  }

  async cancel(recordingId: string): Promise<boolean> {
    const entry = this.#entries.get(recordingId);
    return entry !== undefined && isLive(entry) && this.discard(recordingId);
  }

  async discard(recordingId: string): Promise<boolean> {
    const entry = this.#entries.get(recordingId);
    if (!entry) return false;
    if (isLive(entry)) {
      entry.rec.status = 'canceled';
      entry.rec.endedAt ??= Date.now();
      this.#push(entry);
    }
    await this.#forget(entry);
    return true;
  }

  /** For an account that is being removed: its window would stay signed in, and write the session back. */
  async leaveAccount(accountId: string): Promise<void> {
    for (const { rec } of this.#entries.values()) if (rec.accountId === accountId) await this.discard(rec.id);
  }

  /** Without an id: the newest. */
  find(recordingId?: string): TeachRecording | null {
    const entry = recordingId === undefined ? [...this.#entries.values()].at(-1) : this.#entries.get(recordingId);
    return entry ? structuredClone(entry.rec) : null;
  }

  async shutdown(): Promise<void> {
    await Promise.all(
      [...this.#entries.values()].flatMap((entry) => [this.#forget(entry), entry.compiling ?? Promise.resolve()]),
    );
  }

  #remember({ accountId, ...input }: TeachStartInput): RecordingEntry {
    if (this.#entries.values().some(isLive)) throw new BotError(BOT_TEACH_ERROR_CODES.BUSY, say('busy'));
    const account = this.#state.web.getWebAccount(accountId);
    if (!account) throw notFound(`web account ${accountId}`);
    const { site } = account;
    const startUrl = input.startUrl?.trim() || account.probeUrl;
    if (!isSameWebOrigin(startUrl, site)) throw invalid(say('startOffSite', { site }));
    const description = teachText(input.description, BOT_TEACH_DESCRIPTION_MAX);
    if (!description) throw invalid(say('noDescription'));

    const fields = { description, accountId, site, startUrl, status: 'recording', startedAt: Date.now() };
    const rec = TeachRecording.parse({ id: randomUUID(), ...fields });
    const entry = { rec, log: new TeachLog(site, startUrl), dropped: new AbortController() };
    if (this.#entries.set(rec.id, entry).size > KEEP_FINISHED) this.#entries.delete(this.#entries.keys().next().value!);
    return entry;
  }

  #open(recorder: TeachRecorder, entry: RecordingEntry, onClosed: () => void): Promise<TeachRecorderWindow> {
    const { rec, log } = entry;
    const capture = (feed: () => void) => {
      if (rec.status !== 'recording' || entry.dropped.signal.aborted) return;
      feed();
      const now = { steps: log.steps(), truncated: log.truncated };
      if (JSON.stringify(now) === JSON.stringify({ steps: rec.steps, truncated: rec.truncated })) return;
      Object.assign(rec, now);
      this.#push(entry);
    };
    return recorder({
      accountId: rec.accountId,
      startUrl: rec.startUrl,
      title: say('windowTitle', { task: cutText(rec.description, 80) }),
      echo: () => log.echoState(),
      onPage: (event) => capture(() => log.page(event)),
      onNavigate: (...navigation) => capture(() => log.navigation(...navigation)),
      onRequest: (request) => (isWrite(request) ? capture(() => log.request(request)) : log.request(request)),
      onInput: (at, kind) => log.personInput(at, kind),
      onClosed,
    });
  }

  async #compile(entry: RecordingEntry): Promise<void> {
    const { rec, log, dropped } = entry;
    const shown = { description: rec.description, site: rec.site, steps: log.steps(), params: log.params() };
    let outcome: Partial<TeachRecording>;
    try {
      if (shown.steps.length === 0) throw new Error(say('nothingRecorded'));
      outcome = { status: 'ready', draft: await compileDraft(shown, this.#options.model, dropped.signal) };
    } catch (error) {
      outcome = { status: 'failed', error: teachText((error as Error).message, 300) };
    }
    if (dropped.signal.aborted) return;
    Object.assign(rec, outcome);
    this.#push(entry);
  }

  async #forget(entry: RecordingEntry): Promise<void> {
    this.#entries.delete(entry.rec.id);
    clearTimeout(entry.timer);
    entry.dropped.abort();
    await entry.window?.close();
  }

  #require(recordingId: string): RecordingEntry {
    const entry = this.#entries.get(recordingId);
    if (!entry) throw notFound(`recording ${recordingId}`);
    return entry;
  }

  #push({ rec: { id, status, steps } }: RecordingEntry): void {
    this.#state.bots.pushBotEvent({ type: 'teach.updated', recordingId: id, status, stepCount: steps.length });
  }
}
