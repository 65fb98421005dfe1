import path from 'node:path';
import type { BoardCard } from '@halvek/shared/domain/board';
import type { Pane } from '@halvek/shared/domain/pane';
import { dropFolder } from '../state/board/evidence.ts';

type Maker = Pick<Pane, 'id' | 'label' | 'missionId'>;
type Owner = { cards: Readonly<BoardCard>[]; actor: string } | { missionId: string };

/** An agent can call its folder as it likes, and must not speak for the user or the maestro. */
const PANE_LABEL = /^pane-\w+$/;

/**
 * Whose a file is that lies in the evidence folder, at `name`. `panes` are those that work beside it. null: nobody had a
 * card yet, or it may belong to several missions.
 */
export const evidenceOwner = (
  name: string,
  panes: readonly Maker[],
  boardCards: readonly Readonly<BoardCard>[],
): Owner | null => {
  const missions = new Set(panes.map(({ missionId }) => missionId));
  const cards = boardCards.filter((card) => missions.has(card.missionId));
  const [folder = ''] = name.split(path.sep);
  for (const card of cards) {
    const mark = path.basename(dropFolder('', card.id));
    const actor = folder.slice(0, -mark.length);
    if (folder.endsWith(mark) && PANE_LABEL.test(actor)) return { cards: [card], actor }; // its pane may have closed
  }

  // A developer whose card is being checked may have made it, too.
  const makers = panes.filter(({ id }) =>
    cards.some(({ assigneePaneId, previousAssigneePaneId }) => assigneePaneId === id || previousAssigneePaneId === id),
  );
  const [maker] = makers;
  const held = cards.filter(({ assigneePaneId }) => assigneePaneId === maker?.id);
  if (maker && makers.length === 1 && held.length > 0) return { cards: held, actor: maker.label || maker.id };
  const [missionId, ...others] = new Set(makers.map((pane) => pane.missionId));
  return missionId && others.length === 0 ? { missionId } : null;
};
