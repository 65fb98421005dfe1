/** What a task is about, found out from its text: the files that it will touch, and the earlier cards that are like it. */
import type { BriefingRequest } from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextEpisode } from '@halvek/shared/domain/contextEngine/knowledge';
import { likeText } from '../search/likeness.ts';
import type { ContextStoreRead } from '../store/contract.ts';

/** An earlier card has to share this much with the text; half of those are then about the same files. */
const ALIKE = 0.25;
const MOST_ALIKE = 6;
/** More are no sign: a card that renames something goes through half of the project. */
const MOST_FILES_OF_CARD = 12;
const LIKELY_FILES = 8;

export interface Concern {
  /** Named by the maestro or in the text. */
  named: string[];
  /** Written by cards like this one, and how much these are like it. */
  likely: Map<string, number>;
  cards: { card: ContextEpisode; likeness: number }[];
  /** How much of what the task says each fact holds, by its id. */
  facts: Map<string, number>;
}

/** Words that look like a file's name: with a slash, a dot, an underscore or a capital inside. */
const namesIn = (text: string): string[] => {
  const words = text.match(/[\p{L}\p{N}_$][\p{L}\p{N}_$./-]*[\p{L}\p{N}_$]/gu) ?? [];
  return [...new Set(words)].filter((word) => word.length > 3 && /[/._]|[\p{Ll}\p{N}]\p{Lu}/u.test(word)).slice(0, 40);
};

export const concernOf = (
  store: ContextStoreRead,
  { workspaceId, missionId, cardId, task }: BriefingRequest,
): Concern => {
  const text = `${task.title}\n${task.description}\n${task.acceptance.join('\n')}`;
  const names = namesIn(text);
  const named = [...new Set([...task.files, ...store.filesNamed(workspaceId, names)])];
  // The words of a path are in those of many others.
  const words = names.reduce((rest, name) => rest.replaceAll(name, ' '), text);
  const alike = likeText(store, workspaceId, words);
  const cards = alike('episodes')
    .filter(({ likeness }) => likeness >= ALIKE)
    .flatMap(({ id, likeness }) => {
      const card = store.getEpisode(id);
      const isOwn = card?.missionId === missionId && card.cardId === cardId;
      return card && card.kind === 'card' && card.outcome !== 'open' && !isOwn ? [{ card, likeness }] : [];
    })
    .slice(0, MOST_ALIKE);

  const likely = new Map<string, number>();
  for (const { card, likeness } of cards) {
    const written = card.filesTouched.filter(({ path, mode }) => mode === 'write' && !named.includes(path));
    if (written.length > MOST_FILES_OF_CARD) continue;
    for (const { path } of written) likely.set(path, (likely.get(path) ?? 0) + likeness);
  }
  return {
    named,
    likely: new Map([...likely].sort(([, a], [, b]) => b - a).slice(0, LIKELY_FILES)),
    cards,
    facts: new Map(alike('facts').map(({ id, likeness }) => [id, likeness])),
  };
};
