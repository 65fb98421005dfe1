/** Engines that show the output of a process which another service owns. They start nothing. */
import type { Pane, PaneStatus } from '@halvek/shared/domain/pane';
import type { Delivery, PanePid, PaneService, PaneSink } from './contract.ts';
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

abstract class EchoPaneService implements PaneService {
  protected readonly sink: PaneSink;
  protected readonly buffers = new Map<string, ScrollbackBuffer>();
  readonly #cap: number;

  constructor(sink: PaneSink, scrollbackCap = DEFAULT_SCROLLBACK_CAP_BYTES) {
    this.sink = sink;
    this.#cap = scrollbackCap;
  }

  abstract create(input: unknown, pane: Pane): Promise<void>;
  abstract send(paneId: string, text: string): Promise<Delivery>;

  protected open(paneId: string): ScrollbackBuffer {
    const buffer = new ScrollbackBuffer(this.#cap);
    this.buffers.set(paneId, buffer);
    return buffer;
  }

  protected show(paneId: string, buffer: ScrollbackBuffer, chunk: string): void {
    buffer.append(chunk);
    this.sink({ type: 'data', paneId, chunk });
  }

  write(): void {}
  async interrupt(): Promise<boolean> {
    return false;
  }
  async close(paneId: string): Promise<void> {
    this.buffers.delete(paneId);
  }
  async closeAll(): Promise<void> {
    this.buffers.clear();
  }
  scrollback(paneId: string): string {
    return this.buffers.get(paneId)?.toString() ?? '';
  }
  panePids(): PanePid[] {
    return []; // the process belongs to its owner
  }
}

/** Answers at once whether the mission's maestro took the text. */
type MaestroSender = (missionId: string, text: string) => boolean;

/** Shows each running mission's maestro, by mission. */
export class MaestroPaneService extends EchoPaneService {
  readonly #paneOfMission = new Map<string, string>();
  #sender: MaestroSender | undefined;

  attachMaestroSender(sender: MaestroSender): void {
    this.#sender = sender;
  }

  async create(_input: unknown, { id, missionId }: Pane): Promise<void> {
    this.open(id);
    if (missionId) this.#paneOfMission.set(missionId, id);
    this.sink({ type: 'status', paneId: id, status: 'thinking' });
  }

  /** The message is shown only once the maestro has it. */
  async send(paneId: string, text: string): Promise<Delivery> {
    const missionId = this.missionFor(paneId);
    const accepted = missionId !== undefined && this.#sender !== undefined && this.#sender(missionId, text);
    this.echo(paneId, accepted ? userEcho(text) : maestroGone());
    return accepted ? 'taken' : 'takenBack';
  }

  push(missionId: string, chunk: string): void {
    const paneId = this.paneFor(missionId);
    if (paneId !== undefined) this.echo(paneId, chunk);
  }

  echo(paneId: string, chunk: string): void {
    this.show(paneId, this.buffers.get(paneId) ?? this.open(paneId), chunk);
  }

  setStatus(missionId: string, status: PaneStatus): void {
    const paneId = this.paneFor(missionId);
    if (paneId !== undefined) this.sink({ type: 'status', paneId, status });
  }

  paneFor(missionId: string): string | undefined {
    return this.#paneOfMission.get(missionId);
  }
  missionFor(paneId: string): string | undefined {
    return [...this.#paneOfMission].find(([, shownIn]) => shownIn === paneId)?.[0];
  }

  override async close(paneId: string): Promise<void> {
    await super.close(paneId);
    for (const [missionId, shownIn] of this.#paneOfMission) {
      if (shownIn === paneId) this.#paneOfMission.delete(missionId);
    }
  }
  override async closeAll(): Promise<void> {
    await super.closeAll();
    this.#paneOfMission.clear();
  }
}

type AssistantSender = (paneId: string, text: string) => Promise<boolean>;

/** Shows the assistant's agent, by pane. */
export class HalvekPaneService extends EchoPaneService {
  #sender: AssistantSender | undefined;

  attachSender(sender: AssistantSender): void {
    this.#sender = sender;
  }

  async create(_input: unknown, { id }: Pane): Promise<void> {
    this.open(id);
    this.sink({ type: 'status', paneId: id, status: 'starting' });
  }

  async send(paneId: string, text: string): Promise<Delivery> {
    if (!this.#sender) return 'takenBack';
    this.push(paneId, echoOf('user', text));
    return (await this.#sender(paneId, text)) ? 'taken' : 'takenBack';
  }

  has(paneId: string): boolean {
    return this.buffers.has(paneId);
  }
  push(paneId: string, chunk: string): void {
    const buffer = this.buffers.get(paneId);
    if (buffer) this.show(paneId, buffer, chunk);
  }
  setStatus(paneId: string, status: PaneStatus): void {
    if (this.has(paneId)) this.sink({ type: 'status', paneId, status });
  }
}
