/** Whether a mission has stopped moving, and what it waits for. */
import { isLiveMission, type Mission } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import type { PendingPrompt } from '../panes/contract.ts';
import { say } from './texts.ts';

export const DEFAULT_STALL_MS = 300_000;
const MIN_STALL_MS = 10_000;

/** How long nothing may happen, from `EVU_MAESTRO_STALL_MS`. */
export const stallMsFromEnv = (value = process.env.EVU_MAESTRO_STALL_MS): number => {
  const ms = Number(value);
  return Number.isFinite(ms) && ms >= MIN_STALL_MS ? ms : DEFAULT_STALL_MS;
};

/** A paused mission stands still on purpose. */
export const shouldMove = (mission: Pick<Mission, 'archived' | 'status'>): boolean =>
  isLiveMission(mission) && mission.status !== 'paused';

/** Changes whenever one of the panes does something. Costs alone don't count: they can be corrected later. */
export const activityOf = (openPanes: readonly Pane[]): string =>
  openPanes
    .map(({ id, status, metrics: { outputTokens, turns } }) => [id, status, outputTokens, turns].join(':'))
    .toSorted()
    .join('|');

export interface Stall {
  kind: 'waiting_input' | 'user_decision' | 'no_activity';
  /** The executor that waits. */
  paneId: string | null;
  text: string;
}

export interface StallFacts {
  idleMs: number;
  openPanes: readonly Pane[];
  pendingPrompt: (paneId: string) => Pick<PendingPrompt, 'kind' | 'question'> | null;
  /** What the maestro has asked the user. */
  question: string | null;
  /** The questions on the cards, in board order. */
  cardQuestions: readonly { cardTitle: string; text: string }[];
}

export const diagnoseStall = ({ idleMs, openPanes, pendingPrompt, question, cardQuestions }: StallFacts): Stall => {
  const minutes = Math.max(1, Math.round(idleMs / 60_000));

  const executor = openPanes.find(({ engine, status }) => engine !== 'maestro' && status === 'waiting_for_input');
  if (executor) {
    const what = awaited(pendingPrompt(executor.id));
    const text = say('executorWaits', { minutes, label: executor.label, what });
    return { kind: 'waiting_input', paneId: executor.id, text };
  }
  if (question !== null)
    return { kind: 'user_decision', paneId: null, text: say('decisionWaits', { minutes, question }) };

  const [first, ...others] = cardQuestions;
  if (first) {
    const more = others.length > 0 ? say('more', { others: others.length }) : '';
    const text = say('cardWaits', { minutes, card: first.cardTitle, question: first.text, more });
    return { kind: 'user_decision', paneId: null, text };
  }
  return {
    kind: 'no_activity',
    paneId: null,
    text: say('noActivity', { minutes }),
  };
};

const awaited = (prompt: ReturnType<StallFacts['pendingPrompt']>): string => {
  if (prompt?.kind === 'password') return say('password');
  const question = prompt?.question.trim();
  return question ? say('answerTo', { question }) : say('answer');
};
