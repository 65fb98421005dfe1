import { expect, test } from 'vitest';
import { narrateToolCall } from './narration.ts';
import { followLanguage } from '../common/sentences.ts';

followLanguage(() => 'pt-BR');

const spoken = (tool: string, args: unknown, result: unknown = { ok: true }, maestroVoiceEnabled = true) => {
  const said: unknown[] = [];
  const state = {
    get: () => ({
      settings: { maestroVoiceEnabled },
      tasks: [
        { id: 'done', title: 'Página', status: 'done' },
        { id: 'failed', title: 'Teste', status: 'failed' },
        { id: 'running', title: 'x', status: 'running' },
      ],
      boardColumns: [
        { id: 'bugs', title: 'Bugs done' },
        { id: 'end', title: 'Concluído' },
        { id: 'gate', title: 'Waiting for Security' },
        { id: 'open', title: 'A concluir' },
      ],
      boardCards: ['bugs', 'end', 'gate', 'open'].map((columnId) => ({
        id: `in ${columnId}`,
        title: 'Login',
        columnId,
      })),
    }),
    announceVoice: (...announcement: unknown[]) => void said.push(announcement),
  };
  narrateToolCall(state, 'm', tool, args, result);
  return said;
};

test.each([
  ['mission_task_update', { taskId: 'done', result: ' ok ' }, 'Tarefa concluída: Página. ok', 'info'],
  ['mission_task_update', { taskId: 'failed' }, 'Tarefa falhou: Teste.', 'warn'],
  ['mission_task_update', { taskId: 'running' }],
  ['mission_finish', { summary: ' Pronto ' }, 'Pronto', 'final'],
  ['user_notify', { message: 'Oi', level: 'error' }, 'Oi', 'error'],
  ['user_notify', { message: 'Oi', level: 'loud' }, 'Oi', 'info'],
  ['board_card_move', { cardId: 'in bugs', columnId: 'bugs' }, "Encontrei um problema no card 'Login'.", 'warn'],
  ['board_card_move', { cardId: 'in end', columnId: 'end' }, "Card 'Login' concluído.", 'info'],
  ['board_card_move', { cardId: 'in gate', columnId: 'end' }], // the gate has kept it
  ['board_card_move', { cardId: 'in open', columnId: 'open' }], // it is only to be done
  ['pane_list', {}],
])('%s %j says %j', (tool, args, text?, level?) => {
  expect(spoken(tool, args)).toEqual(text ? [['m', text, level]] : []);
});

test('a refusal is not spoken, nor anything while the voice is off', () => {
  const done = { summary: 'Pronto' };
  expect(spoken('mission_finish', done, { ok: false })).toEqual([]);
  expect(spoken('mission_finish', done, { ok: true }, false)).toEqual([]);
});
