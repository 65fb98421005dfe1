import type { TaughtSkillFile, TeachReplayRefusal, TeachReplayStatus } from '@halvek/shared/domain/teach/skill';
import { instructionOf } from '../draft/phrases.ts';

export interface TeachRunResult {
  status: TeachReplayStatus;
  /** Performed, or passed over as done. */
  stepsDone: number;
  total: number;
  /** Counted from 1. */
  atStep: number | null;
  /** Presses in frames that the page did not show, counted likewise. `atStep` is one of them if its frame came late. */
  passedOver: number[];
  reason: TeachReplayRefusal | null;
  /** Code and message of a refusal by the web tools; the message may also be the replay's own. */
  code: string | null;
  message: string | null;
  /** What the web tools say to do after that refusal, such as not to press again what was pressed. */
  advice: string | null;
  /** By which the step reads as irreversible. */
  term: string | null;
  /** Address and state token of the page as it was last read, so that the bot can go on from there. */
  finalUrl: string | null;
  stateToken: string | null;
  /** What the page has said since the skill opened it. */
  newText: string;
  /** Instructions for the steps that are left: always the skill's last ones. */
  remaining: string[];
}

interface Details extends Partial<Pick<TeachRunResult, 'status' | 'atStep' | 'code' | 'message' | 'advice' | 'term'>> {
  /** The position of the first step that is left, if that is not the one at which the run stops. */
  resumeAt?: number;
}

/** Ends a run at the step that is under way. */
export class HandBack extends Error {
  readonly reason: TeachReplayRefusal;
  readonly details: Details;

  constructor(reason: TeachReplayRefusal, details: Details = {}) {
    super(reason);
    this.reason = reason;
    this.details = details;
  }
}

export const resultOf = (
  { steps }: TaughtSkillFile,
  stepsDone: number,
  stop: HandBack | null,
  page?: { finalUrl: string; stateToken: string; takeNewText: () => string | null },
): TeachRunResult => {
  const { resumeAt = stepsDone, ...details } = stop?.details ?? {};
  return {
    status: stop ? 'handoff' : 'done',
    stepsDone,
    total: steps.length,
    atStep: stepsDone < steps.length ? stepsDone + 1 : null,
    passedOver: [],
    reason: stop?.reason ?? null,
    code: null,
    message: null,
    advice: null,
    term: null,
    finalUrl: page?.finalUrl ?? null,
    stateToken: page?.stateToken ?? null,
    newText: page?.takeNewText() ?? '',
    remaining: steps.slice(resumeAt).map(instructionOf),
    ...details,
  };
};
