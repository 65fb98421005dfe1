import type { TaskStatus } from '@halvek/shared/domain/task';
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
  if (tasks.length === 0) return <p className="dim">{t('missions.noTasks')}</p>;
  return (
    <ul className="plan">
      {tasks
        .toSorted((a, b) => a.order - b.order)
        .map(({ id, title, status, assignedPaneId }) => (
          <li key={id} className={status === 'done' ? 'is-done' : ''}>
            <span className={TASK_MARK[status].colour} aria-hidden>
              {TASK_MARK[status].glyph}
            </span>
            <span>{title}</span>
            <small>
              {(assignedPaneId !== null && labels[assignedPaneId]) || t('tasks.unassigned')} · {t(`tasks.${status}`)}
            </small>
          </li>
        ))}
    </ul>
  );
}
