import type { BoardCard } from '@halvek/shared/domain/board';
import { cutText } from '@halvek/shared/values';

/** A card as a task on which two versions of an agent can be compared. */
export interface BenchmarkTask {
  title: string;
  description: string;
  /** What went wrong on it. */
  notes: string[];
}

const MAX_DESCRIPTION = 8000;
const MAX_NOTE = 500;

/** null: the card doesn't say what to do. */
export const benchmarkTask = ({
  title,
  description,
  activity,
}: Pick<BoardCard, 'title' | 'description' | 'activity'>): BenchmarkTask | null => {
  if (!description.trim()) return null;
  return {
    title,
    description: cutText(description, MAX_DESCRIPTION),
    notes: activity
      .filter(({ message }) => /\b(bug|qa|fail|reject|rework|security)\b/i.test(message))
      .map(({ message }) => cutText(message, MAX_NOTE)),
  };
};
