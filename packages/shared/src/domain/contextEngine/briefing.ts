/** Token budgets of a briefing, the text that prepares an executor pane for one task. */
export const BRIEFING_BUDGET_MIN = 600;
export const BRIEFING_BUDGET_DEFAULT = 1200;
export const BRIEFING_BUDGET_MAX = 2500;
