/** The lines by which the chat tells how a mission and its tasks stand. */
import { type Mission, shownSummary } from '@halvek/shared/domain/mission';
import type { Task } from '@halvek/shared/domain/task';
import { currentLanguage, sentences } from '../common/sentences.ts';

const say = sentences({
  draft: { en: 'draft', pt: 'rascunho' },
  planning: { en: 'planning', pt: 'planejando' },
  pending: { en: 'pending', pt: 'pendente' },
  running: { en: 'running', pt: 'em execução' },
  paused: { en: 'paused', pt: 'pausada' },
  blocked: { en: 'blocked', pt: 'bloqueada' },
  merging: { en: 'merging', pt: 'mesclando' },
  done: { en: 'done', pt: 'concluída' },
  aborted: { en: 'aborted', pt: 'abortada' },
  failed: { en: 'failed', pt: 'com falha' },
  task: { en: 'Task "{{title}}" is {{status}}', pt: 'Tarefa "{{title}}" está {{status}}' },
  finished: { en: 'Mission finished.', pt: 'Missão concluída.' },
  ended: { en: 'Mission {{status}}: {{summary}}', pt: 'Missão {{status}}: {{summary}}' },
  changed: { en: 'Mission is now {{status}}.', pt: 'A missão agora está {{status}}.' },
});

export const taskLine = ({ title, status, result }: Task): string =>
  say('task', { title, status: say(status) }) + (result ? ` — ${result}` : '');

export const missionLine = ({ status, summary }: Mission): string => {
  if (status === 'done') return summary?.trim() ? summary : say('finished');
  if (summary && (status === 'failed' || status === 'aborted'))
    return say('ended', { status: say(status), summary: shownSummary(summary, currentLanguage()) });
  return say('changed', { status: say(status) });
};
