import type { Task, TaskStatus } from '@halvek/shared/domain/task';
import { useShallow } from 'zustand/react/shallow';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';

const TASK_MARK: Readonly<Record<TaskStatus, { glyph: string; colour: string }>> = {
  pending: { glyph: '○', colour: 'faint' },
  running: { glyph: '◐', colour: 'accent' },
  blocked: { glyph: '⏸', colour: 'warn' },
  done: { glyph: '✓', colour: 'online' },
  failed: { glyph: '✗', colour: 'error' },
};

/** The maestro's tasks, in their order. */
export function MissionPlan({ missionId }: { missionId: string }) {
  const t = useText();
  const tasks = useApp(useShallow((state) => state.tasks.filter((task) => task.missionId === missionId)));
  // The labels alone: the status of a pane changes many times a minute.
  const labels = useApp(useShallow((state) => Object.fromEntries(state.panes.map(({ id, label }) => [id, label]))));
  /** The pane of a finished task is often closed: nobody is missing there. */
  const holderOf = ({ assignedPaneId, status }: Task) =>
    (assignedPaneId !== null && labels[assignedPaneId]) || (status !== 'done' && t('tasks.unassigned'));
  if (tasks.length === 0) return <p className="dim">{t('missions.noTasks')}</p>;
  return (
    <ul className="plan">
      {tasks
        .toSorted((a, b) => a.order - b.order)
        .map((task) => (
          <li key={task.id} className={task.status === 'done' ? 'is-done' : ''}>
            <span className={TASK_MARK[task.status].colour} aria-hidden>
              {TASK_MARK[task.status].glyph}
            </span>
            <span>{task.title}</span>
            <small>{[holderOf(task), t(`tasks.${task.status}`)].filter(Boolean).join(' · ')}</small>
          </li>
        ))}
    </ul>
  );
}
