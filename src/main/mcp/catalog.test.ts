import { expect, test } from 'vitest';
import { testState } from '../state/testing.ts';
import { allowedFor } from './access.ts';
import { buildToolCatalog } from './catalog.ts';

/** In order, with who may call it: maestro, executor pane, assistant. */
const TOOLS = `
  pane_list MA, pane_create M, pane_send M, pane_read MA, pane_status M, pane_wait M, pane_wait_any M, mission_inbox M,
  pane_answer M, pane_close M,
  browser_open M, browser_navigate M, browser_read M, browser_click M, browser_type M, browser_press M,
  browser_scroll M, browser_screenshot M, browser_step M, browser_automate M,
  desktop_status M, desktop_screenshot M, desktop_click M, desktop_move M, desktop_type M, desktop_press M,
  desktop_scroll M, desktop_windows M, desktop_window_activate M,
  mission_plan_set M, mission_rename M, mission_task_update M, mission_cost MA, mission_finish M,
  board_columns_set M, board_card_create M, board_card_update MP, board_card_move MP, board_card_attach MP,
  board_card_ask MP, board_card_delete M, board_read MPA, agent_report P,
  context_search MP, context_file_notes MP, context_episodes M, context_fact_assert MP, context_block_read M,
  context_block_append M, context_block_replace M, context_briefing_compile M, context_plan_check M, maestro_yield M,
  context_briefing_read P,
  app_overview MA, mission_detail MA, halvek_execute A,
  git_worktree_create M, git_worktree_list MA, git_diff M, git_status MA, git_merge M,
  memory_set M, memory_get MA, memory_search MA,
  project_memory_read MA, project_memory_note M, project_memory_archive M, project_memory_forget M,
  skill_list MA, skill_view M, skill_attach M,
  skill_review_set M, skill_review_recommend M, skill_review_install M, skill_search P, skill_install P,
  harness_detect MA, preview_services_set M, user_notify M, ask_user M, generate_image MP`
  .split(',')
  .map((tool) => tool.trim());

const CALLERS = [
  ['M', { caller: 'maestro', paneId: null, server: null }],
  ['P', { caller: 'pilot', paneId: 'p1', server: null }],
  ['A', { caller: 'halvek', paneId: null, server: null }],
] as const;

test('every tool has its place and its callers', () => {
  const built = buildToolCatalog(testState().state).map((tool) => {
    const callers = CALLERS.filter(([, caller]) => allowedFor(tool, caller)).map(([letter]) => letter);
    return `${tool.name} ${callers.join('')}`;
  });
  expect(built).toEqual(TOOLS);
});
