import { randomUUID } from 'node:crypto';
import { isDeepStrictEqual } from 'node:util';
import {
  type HalvekAnswerResult,
  HalvekCommand,
  type HalvekCommandResult,
  MAX_HALVEK_COMMANDS,
} from '@halvek/shared/ipc/halvek';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { AppState } from '../../state/index.ts';
import { answerTo } from './answer.ts';
import { namesIn, needsWord, type Proposer, type Question, questionFor, withTeam } from './consent.ts';
import { inPlace, isAdrift, type Place } from './place.ts';
import { say } from './texts.ts';

type State = Pick<AppState, 'get' | 'squads'>;

const EXEC_TIMEOUT_MS = 30_000;
/** The question may first have to be read aloud, after an answer of half a minute. */
export const QUESTION_MS = 120_000;
/** A live model hears the person's yes too, and may then ask once more for what has just been done. */
const REPEAT_MS = 10_000;

export type HalvekExecuteResult =
  | ({ ok: true; /** What the person is asked before any of it is done. */ question?: string } & HalvekCommandResult)
  | { ok: false; code: string; message: string; /** What the person has to answer before. */ question?: string };

export const badArgs = (message: string) => ({ ok: false, code: 'BAD_ARGS', message }) as const;

const WAITS =
  'Not done: it needs the word of the person, whom the app asks itself, after your answer. Neither ask for it nor say that it is done, and do not call this again for it.';

const ONCE =
  'This was done once, as the person has confirmed, and not again for this call. Only if they want it a second time, tell them so.';

/** Characters that nobody sees, but a model reads. */
const UNSEEN = /(?![\t\n])[\p{Default_Ignorable_Code_Point}\p{Cc}]/gu;
const visible = (command: unknown): unknown =>
  JSON.parse(JSON.stringify(command), (_, value) => (typeof value === 'string' ? value.replace(UNSEEN, '') : value));

interface Proposal extends Question {
  commands: HalvekCommand[];
  /** What else was said aloud around the question, and may ask something too. */
  before: string;
  /** A mission wants something confirmed since, too. */
  isOneOfTwo?: boolean;
}

/** Has the page carry out what a model asks for. What the person has not said himself waits for his word. */
export class CommandExchange {
  readonly #state: State;
  readonly #broadcast: Broadcast;
  readonly #pending = new Map<string, (result: HalvekExecuteResult) => void>();
  #proposal: Proposal | null = null;
  #expiry: NodeJS.Timeout | undefined;
  #lastDone: { commands: HalvekCommand[]; result: Promise<HalvekExecuteResult>; until: number } | null = null;
  /** The question that the person's last words did not answer. */
  evaded: string | null = null;

  constructor(state: State, broadcast: Broadcast) {
    this.#state = state;
    this.#broadcast = broadcast;
  }

  /** `workspaceId`: of the project in which they were asked for. */
  async executeCommands(
    given: unknown[],
    proposer: Proposer = 'agent',
    workspaceId = this.#state.get().activeWorkspaceId,
  ): Promise<HalvekExecuteResult> {
    if (given.length === 0) return badArgs('No commands given.');
    if (given.length > MAX_HALVEK_COMMANDS) return badArgs(`At most ${MAX_HALVEK_COMMANDS} commands per call.`);
    const parsed: HalvekCommand[] = [];
    for (const one of given) {
      const { data, error } = HalvekCommand.safeParse(visible(one));
      if (error) return badArgs(error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; '));
      parsed.push(data);
    }
    const commands = this.settle(parsed, { workspaceId });
    if (isAdrift(commands)) {
      return badArgs(
        'Nothing done: a mission needs its project, and a message its mission. Open that in a call before.',
      );
    }
    if (!commands.some((command) => needsWord(command, proposer))) return this.#run(commands);
    if (this.#lastDone && Date.now() < this.#lastDone.until && isDeepStrictEqual(this.#lastDone.commands, commands)) {
      const done = await this.#lastDone.result;
      if (!done.ok) return done;
      const told = done.results.map((one) =>
        one.ok ? { ok: true, message: `${one.message ?? ''} ${ONCE}`.trim() } : one,
      );
      return { ...done, results: told };
    }
    const isVague = commands.some(
      (command) =>
        (command.type === 'missionTell' && !command.missionId) || (command.type === 'paneClose' && !command.paneId),
    );
    if (isVague) return badArgs('Name the mission or pane by its id: the person is told which one it is.');
    // He may be about to confirm what he has read. His next words close that question, if they don't answer it.
    if (proposer === 'agent' && this.#proposal && !isDeepStrictEqual(this.#proposal.commands, commands)) {
      const message =
        'Neither done nor asked: the person has another question of the app before them. Say that this has to wait for their answer.';
      return { ...badArgs(message), question: this.#proposal.spoken };
    }
    const question = this.propose(commands);
    return {
      ok: true,
      requestId: randomUUID(),
      results: commands.map(() => ({ ok: false, message: WAITS })),
      question,
    };
  }

  /** What was left to chance is fixed: so the question can tell it, and what is confirmed is done. */
  settle(commands: readonly HalvekCommand[], from: Place): HalvekCommand[] {
    return inPlace(commands, from, this.#state.get().missions).map((command) => withTeam(command, this.#state));
  }

  /** Asks the person whether these may be carried out, in place of an earlier question. Gives what is to be said. */
  propose(commands: HalvekCommand[]): string {
    this.#proposal = { commands, ...questionFor(commands, this.#state), before: '' };
    return this.repeatQuestion('')!.spoken;
  }

  /** The open question, to be put last, after `before`; null when there is none. */
  repeatQuestion(before: string): Question | null {
    if (!this.#proposal) return null;
    Object.assign(this.#proposal, { before, isOneOfTwo: false });
    clearTimeout(this.#expiry);
    this.#expiry = setTimeout(() => this.#close(), QUESTION_MS).unref();
    this.#broadcast('halvek:question', { question: this.#proposal.shown });
    return this.#proposal;
  }

  /** A mission has spoken. If it `asks` for an answer, in whatever words, who says yes now may mean that. */
  heardMission(words: string, asks: boolean): void {
    if (!this.#proposal) return;
    this.#proposal.before += asks ? ` ${words}?` : ` ${words}`;
    this.#proposal.isOneOfTwo ||= asks && /\bconfirm/i.test(words);
  }

  /** What the person says or types closes the question, unless it is unclear. Gives the outcome; null when it was no answer. */
  async hear(words: string, before = this.#proposal?.before ?? ''): Promise<string | null> {
    this.evaded = null;
    if (!this.#proposal) return null;
    const { commands, shown, isOneOfTwo } = this.#proposal;
    const answer = answerTo(words, { commands, names: namesIn(commands, this.#state.get()), before });
    if (answer === 'unclear' || (answer === 'yes' && isOneOfTwo)) return this.repeatQuestion('')!.spoken;
    if (answer) return (await this.answer(answer === 'yes')).say;
    this.evaded = shown;
    this.#close();
    return null;
  }

  async answer(isYes: boolean): Promise<HalvekAnswerResult> {
    const commands = this.#close();
    if (!commands) return { ok: false, say: say('tooLate') };
    if (!isYes) return { ok: true, say: say('cancelled') };
    const last = { commands, result: this.#run(commands), until: Infinity }; // a mission takes seconds to start
    this.#lastDone = last;
    const result = await last.result;
    last.until = Date.now() + REPEAT_MS;
    if (!result.ok) return { ok: false, say: say('unanswered') };
    const failed = result.results.find(({ ok }) => !ok);
    const telling = failed ?? result.results.findLast(({ message }) => message);
    return { ok: !failed, say: telling?.message || say('done') };
  }

  commandResult(result: HalvekCommandResult): void {
    this.#pending.get(result.requestId)?.({ ok: true, ...result });
  }

  shutdown(): void {
    clearTimeout(this.#expiry);
    for (const requestId of this.#pending.keys()) this.commandResult({ requestId, results: [] });
  }

  #close(): HalvekCommand[] | undefined {
    const closed = this.#proposal?.commands;
    clearTimeout(this.#expiry);
    this.#proposal = null;
    if (closed) this.#broadcast('halvek:question', { question: null });
    return closed;
  }

  async #run(commands: HalvekCommand[]): Promise<HalvekExecuteResult> {
    const requestId = randomUUID();
    const { promise, resolve } = Promise.withResolvers<HalvekExecuteResult>();
    const late = {
      ok: false,
      code: 'HALVEK_EXEC_TIMEOUT',
      message: 'The app did not confirm the commands in time.',
    } as const;
    const timer = setTimeout(() => resolve(late), EXEC_TIMEOUT_MS);
    this.#pending.set(requestId, resolve);
    this.#broadcast('halvek:command', { requestId, commands });
    return promise.finally(() => {
      clearTimeout(timer);
      this.#pending.delete(requestId);
    });
  }
}
