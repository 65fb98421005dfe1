/** The calls of our own tools, as the person reads them in the maestro's pane. */
import { sentences } from '../../common/sentences.ts';
import { shorten } from '../../cli/headless/events.ts';
import { isObject, parseObject, textOf } from '../../common/jsonFields.ts';

const VERBS = {
  pane_create: { en: 'open pane', pt: 'abrir painel' },
  pane_send: { en: 'send', pt: 'enviar' },
  pane_read: { en: 'read pane', pt: 'ler painel' },
  pane_status: { en: 'look at pane', pt: 'ver painel' },
  pane_list: { en: 'look at the panes', pt: 'ver os painéis' },
  pane_wait: { en: 'wait for', pt: 'esperar por' },
  pane_wait_any: { en: 'wait for the panes', pt: 'esperar pelos painéis' },
  pane_answer: { en: 'answer', pt: 'responder' },
  pane_close: { en: 'close pane', pt: 'fechar painel' },
  ask_user: { en: 'ask you', pt: 'perguntar a você' },
  user_notify: { en: 'tell you', pt: 'avisar você' },
  board_columns_set: { en: 'set up the board', pt: 'montar o quadro' },
  board_card_create: { en: 'new card', pt: 'novo card' },
  board_card_update: { en: 'write on card', pt: 'escrever no card' },
  board_card_move: { en: 'move card', pt: 'mover card' },
  board_card_attach: { en: 'attach to card', pt: 'anexar ao card' },
  board_card_ask: { en: 'ask on card', pt: 'perguntar no card' },
  board_card_delete: { en: 'delete card', pt: 'excluir card' },
  board_read: { en: 'read the board', pt: 'ler o quadro' },
  mission_plan_set: { en: 'plan', pt: 'planejar' },
  mission_task_update: { en: 'task', pt: 'tarefa' },
  mission_rename: { en: 'name the mission', pt: 'dar nome à missão' },
  mission_inbox: { en: 'read reports', pt: 'ler relatórios' },
  mission_cost: { en: 'look at the costs', pt: 'ver os custos' },
  mission_finish: { en: 'finish the mission', pt: 'encerrar a missão' },
  harness_detect: { en: 'look for agents', pt: 'procurar agentes' },
  skill_list: { en: 'look for skills', pt: 'procurar skills' },
  skill_attach: { en: 'attach skill', pt: 'anexar skill' },
  git_worktree_create: { en: "make the mission's branch", pt: 'criar o branch da missão' },
  git_diff: { en: 'look at the changes', pt: 'ver as mudanças' },
  git_merge: { en: 'merge', pt: 'fazer merge' },
  project_memory_note: { en: 'remember', pt: 'lembrar' },
  context_fact_assert: { en: 'remember', pt: 'lembrar' },
  context_block_append: { en: 'note', pt: 'anotar' },
  context_plan_check: { en: 'check the plan', pt: 'conferir o plano' },
} as const;
const verbOf = sentences(VERBS);

/** The pane shows what these say in full. */
const SPEAKS: readonly string[] = ['ask_user', 'user_notify'];

const MAX_DETAILS = 4;
const MAX_CHARS = 60;

/** What tells most of a value: of records their titles. */
const tell = (value: unknown): string => {
  if (Array.isArray(value)) return value.map(tell).filter(Boolean).join(', ');
  if (isObject(value)) return tell(value['title'] ?? value['name'] ?? value['status']);
  const text = typeof value === 'string' ? value.trim().split('\n', 1)[0]! : '';
  return shorten(text, MAX_CHARS);
};

/** "open pane · codex · medium". Ids stay whole, so that names can take their place. */
export const stepText = (tool: string, input: unknown): string => {
  const verb = tool in VERBS ? verbOf(tool as keyof typeof VERBS) : tool.replaceAll('_', ' ');
  if (SPEAKS.includes(tool)) return verb;
  const args = isObject(input) ? input : (parseObject(textOf(input) ?? '') ?? {});
  const details = Object.entries(args).flatMap(([name, value]) => (name === 'missionId' ? [] : tell(value) || []));
  return [verb, ...details.slice(0, MAX_DETAILS)].join(' · ');
};

/** Nothing of a plain success; the reason of a refusal. null: no answer of our tools. */
export const outcomeText = (body: string): string | null => {
  const [answer] = body.split('\n\n', 1); // Claude Code adds advice for the agent
  const { ok, message, code, warning } = parseObject(answer!) ?? {};
  if (ok === true) return textOf(warning) ?? '';
  return ok === false ? (textOf(message) ?? textOf(code) ?? '') : null;
};

const ID = /\b[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}\b/g;

export const nameIds = (text: string, nameOf: (id: string) => string | undefined): string =>
  text.replace(ID, (id) => nameOf(id) ?? id.slice(0, 8));
