import { SECURITY_AGENT_ID } from './board.ts';
import type { BoardColumnRole } from './columnRole.ts';

/** Who checks cards before they are done. */
export type BoardGate = 'reviewer' | 'security';

interface Gate {
  /** The agent whose panes check the cards. */
  agentId: string;
  waitRole: BoardColumnRole;
  testRole: BoardColumnRole;
}

export const BOARD_GATES: Readonly<Record<BoardGate, Gate>> = {
  reviewer: { agentId: 'reviewer', waitRole: 'qa_wait', testRole: 'qa_test' },
  security: { agentId: SECURITY_AGENT_ID, waitRole: 'sec_wait', testRole: 'sec_test' },
};

/** The gate that this agent keeps; null for those whose work is checked. */
export const gateOf = (agentId: string | null | undefined): BoardGate | null =>
  (Object.keys(BOARD_GATES) as BoardGate[]).find((gate) => BOARD_GATES[gate].agentId === agentId) ?? null;
