/** What the app says aloud after a call of the maestro. */
import { columnRole } from '@halvek/shared/domain/columnRole';
import { say } from './texts.ts';

type NarrationLevel = 'info' | 'warn' | 'error' | 'final';

export type NarrationState = {
  get(): {
    settings: { maestroVoiceEnabled: boolean };
    tasks: readonly { id: string; title: string; status: string }[];
    boardCards: readonly { id: string; title: string; columnId: string }[];
    boardColumns: readonly ({ id: string } & Parameters<typeof columnRole>[0])[];
  };
  /** Shortens the text where speech needs it. */
  announceVoice(missionId: string | null, text: string, level: NarrationLevel): void;
};

export const narrateToolCall = (
  state: NarrationState,
  missionId: string | null,
  tool: string,
  args: unknown,
  result: unknown,
): void => {
  if (!state.get().settings.maestroVoiceEnabled || (result as { ok?: unknown } | null)?.ok !== true) return;
  const spoken = describe(state, tool, args as Record<string, unknown>);
  if (spoken) state.announceVoice(missionId, ...spoken);
};

/** Reads the state as the call has left it. */
const describe = (
  state: NarrationState,
  tool: string,
  args: Record<string, unknown>,
): [string, NarrationLevel] | undefined => {
  const text = (name: string): string => (typeof args[name] === 'string' ? args[name].trim() : '');
  const { tasks, boardCards, boardColumns } = state.get();

  switch (tool) {
    case 'mission_task_update': {
      const task = tasks.find(({ id }) => id === args['taskId']);
      const detail = text('result') && ` ${text('result')}`;
      if (task?.status === 'done') return [say('taskDone', { title: task.title, detail }), 'info'];
      if (task?.status === 'failed') return [say('taskFailed', { title: task.title, detail }), 'warn'];
      return;
    }
    case 'mission_finish':
      return text('summary') ? [text('summary'), 'final'] : undefined;
    case 'user_notify': {
      const level = args['level'] === 'warn' || args['level'] === 'error' ? args['level'] : 'info';
      return text('message') ? [text('message'), level] : undefined;
    }
    case 'board_card_move': {
      // Not the column that was asked for: a gate may have sent the card elsewhere.
      const card = boardCards.find(({ id }) => id === args['cardId']);
      const column = boardColumns.find(({ id }) => id === card?.columnId);
      if (!card || !column) return;
      const role = columnRole(column);
      if (role === 'bug') return [say('cardProblem', { title: card.title }), 'warn'];
      if (role === 'done') return [say('cardDone', { title: card.title }), 'info'];
      return;
    }
  }
  return;
};
