/** Engines that show the output of a process which another service owns. They start nothing. */
import type { Pane, PaneStatus } from '@halvek/shared/domain/pane';
import type { PaneService, PaneSink, RunningPane } from './contract.ts';
import { DEFAULT_SCROLLBACK_CAP_BYTES, ScrollbackBuffer } from './scrollback.ts';
import { say } from './texts.ts';

const AMBER = '\x1b[38;5;214m';
const WHITE = '\x1b[38;5;255m';
const GREY = '\x1b[38;5;245m';
const RESET = '\x1b[0m';

/** A message as it is shown once it has arrived. */
const echoOf = (who: string, message: string): string =>
  `\r\n${AMBER}❯ ${who}:${RESET} ${WHITE}${message}${RESET}\r\n\r\n`;
/** `via` tells how the person said it, when not by typing into the pane. */
export const userEcho = (message: string, via?: string): string =>
  echoOf(via ? `${say('user')} (${via})` : say('user'), message);
const maestroGone = () => `\r\n${GREY}✗ ${say('maestroGone')}${RESET}\r\n`;

/** What a pane shows, and where it says how it is. */
class Echo {
  readonly #paneId: string;
  readonly #sink: PaneSink;
  readonly #output = new ScrollbackBuffer(DEFAULT_SCROLLBACK_CAP_BYTES);

  constructor(paneId: string, sink: PaneSink) {
    this.#paneId = paneId;
    this.#sink = sink;
  }

  get text(): string {
    return this.#output.toString();
  }
  show(chunk: string): void {
    this.#output.append(chunk);
    this.#sink({ type: 'data', paneId: this.#paneId, chunk });
  }
  setStatus(status: PaneStatus): void {
    this.#sink({ type: 'status', paneId: this.#paneId, status });
  }
}

/** Answers at once whether the mission's maestro took the text. */
type MaestroSender = (missionId: string, text: string) => boolean;

/** Shows each running mission's maestro, by mission. */
export class MaestroPaneService implements PaneService {
  readonly #sink: PaneSink;
  readonly #echoes = new Map<string | null, Echo>();
  #sender: MaestroSender | undefined;

  constructor(sink: PaneSink) {
    this.#sink = sink;
  }

  attachMaestroSender(sender: MaestroSender): void {
    this.#sender = sender;
  }

  async create({ id, missionId }: Pane): Promise<RunningPane> {
    const echo = new Echo(id, this.#sink);
    this.#echoes.set(missionId, echo);
    echo.setStatus('thinking');
    return {
      get scrollback() {
        return echo.text;
      },
      /** The message is shown only once the maestro has it. */
      send: async (text) => {
        const isTaken = missionId !== null && this.#sender?.(missionId, text) === true;
        echo.show(isTaken ? userEcho(text) : maestroGone());
        return isTaken ? 'taken' : 'takenBack';
      },
      close: async () => {
        if (this.#echoes.get(missionId) === echo) this.#echoes.delete(missionId);
      },
    };
  }

  push(missionId: string, chunk: string): void {
    this.#echoes.get(missionId)?.show(chunk);
  }
  setStatus(missionId: string, status: PaneStatus): void {
    this.#echoes.get(missionId)?.setStatus(status);
  }
}

type AssistantSender = (paneId: string, text: string) => Promise<boolean>;

/** Shows the assistant's agent, by pane. */
export class HalvekPaneService implements PaneService {
  readonly #sink: PaneSink;
  readonly #echoes = new Map<string, Echo>();
  #sender: AssistantSender | undefined;

  constructor(sink: PaneSink) {
    this.#sink = sink;
  }

  attachSender(sender: AssistantSender): void {
    this.#sender = sender;
  }

  async create({ id }: Pane): Promise<RunningPane> {
    const echo = new Echo(id, this.#sink);
    this.#echoes.set(id, echo);
    echo.setStatus('starting');
    return {
      get scrollback() {
        return echo.text;
      },
      send: async (text) => {
        if (!this.#sender) return 'takenBack';
        echo.show(echoOf('user', text));
        return (await this.#sender(id, text)) ? 'taken' : 'takenBack';
      },
      close: async () => void this.#echoes.delete(id),
    };
  }

  push(paneId: string, chunk: string): void {
    this.#echoes.get(paneId)?.show(chunk);
  }
  setStatus(paneId: string, status: PaneStatus): void {
    this.#echoes.get(paneId)?.setStatus(status);
  }
}
