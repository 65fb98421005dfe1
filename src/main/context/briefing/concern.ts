/** What a task is about, found out from its text: the files that it will touch, and the earlier cards that are like it. */
import type { BriefingRequest } from '@halvek/shared/domain/contextEngine/briefing';
import type { ContextEpisode, ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { likenessTo } from '../search/likeness.ts';
import type { ContextStoreRead } from '../store/contract.ts';

/** An earlier card has to share this much with the text; most of those are then about the same files. */
const ALIKE = 0.3;
const MOST_ALIKE = 6;
/** What was learned with a card like this one, counts this much of the card's own likeness. */
const LEARNED_WEIGHT = 0.5;
const MOST_LEARNED_WITH = 10;
const MOST_LEARNED = 50;
/** More are no sign: a card that renames something goes through half of the project. */
const MOST_FILES_OF_CARD = 12;
const LIKELY_FILES = 8;

export interface Concern {
  /** Named by the maestro or in the text. */
  named: string[];
  /** Written by cards like this one, and how much these are like it. */
  likely: Map<string, number>;
  cards: { card: ContextEpisode; likeness: number }[];
  /** How near each fact is to the task, by what it says and by the card that it was learned with. */
  facts: { fact: ContextFact; likeness: number }[];
}

/** Words that may be a file's name: with a slash, a dot, an underscore or a capital, such as "CartView" or "Tooltip". */
const namesIn = (text: string): string[] => {
  const words = text.match(/[\p{L}\p{N}_$][\p{L}\p{N}_$./-]*[\p{L}\p{N}_$]/gu) ?? [];
  return [...new Set(words)].filter((word) => word.length > 3 && /[/._\p{Lu}]/u.test(word)).slice(0, 100);
};

export const concernOf = (
  store: ContextStoreRead,
  { workspaceId, missionId, cardId, task }: BriefingRequest,
): Concern => {
  const text = `${task.title}\n${task.description}\n${task.acceptance.join('\n')}`;
  const names = namesIn(text);
  const named = [...new Set([...task.files, ...store.filesNamed({ workspaceId, missionId }, names)])];
  // The words of a path are in those of many others. Those of a name in the code, such as "RETRY_LIMIT", tell what it is about.
  const isPath = (name: string) =>
    /\/|\.[a-z\d]{1,6}$/.test(name) || (name.includes('_') && named.some((path) => path.includes(name)));
  const words = names.filter(isPath).reduce((rest, name) => rest.replaceAll(name, ' '), text);
  const alike = likenessTo(store, workspaceId, words);
  const earlier = alike.cards().filter(({ card }) => card.missionId !== missionId || card.cardId !== cardId);
  const cards = earlier.filter(({ likeness }) => likeness >= ALIKE).slice(0, MOST_ALIKE);

  const nearest = earlier.slice(0, MOST_LEARNED_WITH).toReversed(); // of a pane's cards, the nearest counts
  const panes = new Map(
    nearest.flatMap(({ card, likeness }) => (card.assigneePaneId ? [[card.assigneePaneId, likeness]] : [])),
  );
  const learned = store.findFacts({ workspaceId, paneIds: [...panes.keys()], limit: MOST_LEARNED });
  const facts = new Map(
    [...learned.map((fact) => ({ fact, likeness: 0 })), ...alike.facts()].map((one) => [one.fact.id, one]),
  );
  const near = [...facts.values()].map(({ fact, likeness }) => ({
    fact,
    likeness: likeness + LEARNED_WEIGHT * (panes.get(fact.paneId ?? '') ?? 0),
  }));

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
    facts: near.sort((a, b) => b.likeness - a.likeness),
  };
};
