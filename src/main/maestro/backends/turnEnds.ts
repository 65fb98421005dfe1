/** What follows when a maestro has ended its turn, but not its mission. */
import { asAppMessage } from '../brief/brief.ts';
import type { MaestroKeepAlive, MaestroTurnState } from '../contract.ts';
import type { NoticeLevel } from '../render/notice.ts';
import { say } from '../texts.ts';

/** So often in a row, a maestro that does nothing is told to go on. */
const MAX_IDLE_RESUMES = 3;

export const CONTINUE_NUDGE = asAppMessage(
  'Your previous turn ended but the mission is still open. Continue it: call pane_wait_any while executor panes work, ' +
    'and act on what comes back. If you need a decision from the user, call ask_user and end your turn: the app resumes ' +
    'you with the answer, and with whatever happens before. When everything is delivered, ask the user to close ' +
    '(ask_user closeMission:true) or call mission_finish once they confirmed. Do not end a turn without calling a tool ' +
    'unless you are waiting on the user.',
);

interface NextStep {
  /** What the maestro is told to go on with. null: it rests until there is news. */
  prompt: string | null;
  level: NoticeLevel;
  notice: string;
}

export class TurnEnds {
  readonly #keepAlive: MaestroKeepAlive;
  readonly #label: string;
  #idleTurns = 0;

  constructor(keepAlive: MaestroKeepAlive, label: string) {
    this.#keepAlive = keepAlive;
    this.#label = label;
  }

  /** It has something new to act on. */
  userHasWritten(): void {
    this.#idleTurns = 0;
  }

  /** Why a maestro that rests goes on. */
  news(): (NextStep & { prompt: string }) | null {
    try {
      const prompt = this.#keepAlive.news();
      if (!prompt) return null;
      this.#idleTurns = 0;
      return { prompt, level: 'info', notice: say('hearsNews', { label: this.#label }) };
    } catch (error) {
      console.error('[maestro] what has happened is unknown, so its maestro hears nothing of it:', error);
      return null;
    }
  }

  /** `failure`: why the turn was cut short, such as a limit that is reached. */
  next(hasUsedTools: boolean, failure = ''): NextStep {
    const news = this.news();
    if (news) return news;
    this.#idleTurns = hasUsedTools ? 0 : this.#idleTurns + 1;
    const { awaitingUser, livePanes, openWork } = this.#turnState();
    const label = this.#label;
    const hasWork = livePanes || openWork;
    // While the user is asked, a turn would cost money for nothing: only the answer or news can bring the mission on.
    if (!awaitingUser && hasWork && this.#idleTurns <= MAX_IDLE_RESUMES) {
      return { prompt: CONTINUE_NUDGE, level: 'info', notice: say('continuing', { label }) };
    }
    this.#tell('rests', () => this.#keepAlive.rests());
    const stalls = () => this.#tell('stalled', () => this.#keepAlive.stalled(failure));
    if (failure) {
      stalls();
      return rest('warn', say('parked', { label }));
    }
    if (awaitingUser) return rest('info', say('awaitingUser', { label }));
    if (!hasWork) return rest('info', say('parked', { label }));
    stalls();
    return rest('warn', say('parkedIdle', { label, turns: this.#idleTurns }));
  }

  #tell(what: 'stalled' | 'rests', tell: () => void): void {
    try {
      tell();
    } catch (error) {
      console.error(`[maestro] nobody was told that a maestro ${what}:`, error);
    }
  }

  #turnState(): MaestroTurnState {
    try {
      return this.#keepAlive.turnEnded();
    } catch (error) {
      console.error('[maestro] the state of a mission is unknown, so its maestro goes on:', error);
      return { awaitingUser: false, livePanes: true, openWork: true };
    }
  }
}

const rest = (level: NoticeLevel, notice: string): NextStep => ({ prompt: null, level, notice });
