/** The lines by which the chat tells how a mission and its tasks stand. */
import type { Mission, MissionStatus } from '@halvek/shared/domain/mission';
import type { Task, TaskStatus } from '@halvek/shared/domain/task';
import type { Locale } from '@halvek/shared/texts/locale';

const MISSION_STATUS_PT: Record<MissionStatus, string> = {
  draft: 'rascunho',
  planning: 'planejando',
  running: 'em execução',
  paused: 'pausada',
  merging: 'mesclando',
  done: 'concluída',
  aborted: 'abortada',
  failed: 'com falha',
};

const TASK_STATUS_PT: Record<TaskStatus, string> = {
  pending: 'pendente',
  running: 'em execução',
  blocked: 'bloqueada',
  done: 'concluída',
  failed: 'com falha',
};

export const taskLine = ({ title, status, result }: Task, locale: Locale): string => {
  const suffix = result ? ` — ${result}` : '';
  return locale === 'pt-BR'
    ? `Tarefa "${title}" está ${TASK_STATUS_PT[status]}${suffix}`
    : `Task "${title}" is ${status}${suffix}`;
};

export const missionLine = ({ status, summary }: Mission, locale: Locale): string => {
  const isPt = locale === 'pt-BR';
  const word = isPt ? MISSION_STATUS_PT[status] : status;
  if (status === 'done') return summary?.trim() ? summary : isPt ? 'Missão concluída.' : 'Mission finished.';
  if (summary && (status === 'failed' || status === 'aborted'))
    return `${isPt ? 'Missão' : 'Mission'} ${word}: ${summary}`;
  return isPt ? `A missão agora está ${word}.` : `Mission is now ${word}.`;
};
