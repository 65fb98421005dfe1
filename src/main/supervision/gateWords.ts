/** What is written and said about cards whose reviewer is gone. The maestro reads English, the user hears their own language. */
import { BOARD_GATES, type BoardGate } from '@halvek/shared/domain/boardGate';
import { say } from './texts.ts';

interface GateWords {
  tag: string;
  who: string;
  stopped: string;
  where: string;
}

export const GATE_VOICE: Readonly<Record<BoardGate, GateWords>> = {
  reviewer: {
    tag: 'QA recovery',
    who: 'reviewer',
    stopped: 'QA STOPPED',
    where: 'in QA',
  },
  security: {
    tag: 'Security recovery',
    who: 'security pane',
    stopped: 'SECURITY GATE STOPPED',
    where: 'at the security gate',
  },
};

export type LossReason = 'terminated' | 'stalled';

interface Loss {
  gate: BoardGate;
  cardTitle: string;
  reason: LossReason;
  fromLabel: string;
  /** null: nobody is left to take the card. */
  toLabel: string | null;
  stallMinutes: number;
  /** The pane has cost nothing at all. */
  isFree: boolean;
}

export interface GateTexts {
  /** For the card's activity. */
  note: string;
  summary: string;
  needsDecision?: string;
}

export const adoptionTexts = (gate: BoardGate, cardTitle: string, toLabel: string): GateTexts => {
  const { tag, who } = GATE_VOICE[gate];
  return {
    note: `${tag}: orphaned card adopted by ${who} ${toLabel}`,
    summary: `${tag}: orphaned card "${cardTitle}" was assigned to ${who} ${toLabel} — pane_send it the card.`,
  };
};

export const lossTexts = (loss: Loss): GateTexts & { spoken: string } => {
  const { gate, cardTitle, reason, fromLabel, toLabel } = loss;
  const { tag, who, stopped, where } = GATE_VOICE[gate];
  const why = `${who} ${fromLabel} ${whatHappened(loss)}`;
  const words = { who: say(gate), from: fromLabel, happened: say(reason), card: cardTitle };
  if (toLabel !== null) {
    return {
      note: `${tag}: ${why}; card reassigned to ${who} ${toLabel}`,
      summary: `${tag}: ${why}. Card "${cardTitle}" was reassigned to ${who} ${toLabel} — pane_send it the card (and pane_close the ${reason} ${who}).`,
      spoken: say('cardPassedOn', { ...words, to: toLabel }),
    };
  }
  return {
    note: `${tag}: ${why}; NO ${who} alive — card is ORPHANED until a ${who} takes it`,
    summary: `${stopped}: ${why} and no other ${who} is alive. Card "${cardTitle}" is orphaned ${where}.`,
    needsDecision: `Open a new ${who} now (pane_create agentId=${BOARD_GATES[gate].agentId}): the orphaned card "${cardTitle}" is adopted automatically by the first ${who} of the mission; then pane_send it the card. Do not wait for the user.`,
    spoken: say('cardOrphaned', { ...words, stopped: say(`${gate}Stopped`) }),
  };
};

const whatHappened = ({ reason, stallMinutes, isFree }: Loss): string => {
  if (reason === 'terminated') return 'is gone (pane closed or process exited)';
  const hint = isFree ? ' — cost $0, likely a usage limit' : '';
  return `stalled (idle with flat cost for ${stallMinutes}+ min, no verdict${hint})`;
};
