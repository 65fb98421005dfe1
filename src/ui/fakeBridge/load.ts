/** Heavy traffic, to see whether the UI keeps up: record five seconds of it; no frame may take more than 50 ms. */
import type { BoardCard } from '@halvek/shared/domain/board';
import type { FakeBridge } from './fakeBridge.ts';
import { sampleSnapshot } from './sample.ts';

const words = 'reading the session lookup ✓ 31 passed ⠋ writing docs/sign-in.md +14 −3 node_modules'.split(' ');
const randomLine = () =>
  Array.from(
    { length: 12 },
    () => `\x1b[3${1 + Math.floor(Math.random() * 7)}m${words[Math.floor(Math.random() * words.length)]}`,
  ).join(' ');

/** Panes that all print and report at once. */
export const streamPanes = ({ push, print }: FakeBridge, count = 9): void => {
  const [first] = sampleSnapshot.panes.filter(({ engine }) => engine === 'real');
  const panes = Array.from({ length: count }, (_, index) => ({
    ...first!,
    id: `stream-${index + 1}`,
    label: `stream-${index + 1}`,
    index: index + 1,
  }));
  push('state:patch', { panes });
  let ticks = 0;
  setInterval(() => {
    ticks += 1;
    for (const { id, metrics } of panes) {
      print(id, `${randomLine()}\x1b[0m\r\n`);
      push('pane:event', { type: 'metrics', paneId: id, metrics: { ...metrics, inputTokens: ticks * 1_000 } });
      push('pane:event', { type: 'status', paneId: id, status: ticks % 20 < 10 ? 'thinking' : 'tool_use' });
    }
  }, 16);
};

/** A large board on which agents move a card ten times a second; each change brings the whole list, as in the app. */
export const moveCards = ({ push }: FakeBridge, count = 300): void => {
  const [first] = sampleSnapshot.boardCards;
  const columns = sampleSnapshot.boardColumns;
  let cards = Array.from({ length: count }, (_, index): BoardCard => ({
    ...first!,
    id: `load-${index}`,
    columnId: columns[index % columns.length]!.id,
    type: 'task',
    title: `${words.slice(index % 5).join(' ')} ${index}`,
    description: 'A card with some text. '.repeat(40),
    order: index,
  }));
  setInterval(() => {
    const moved = Math.floor(Math.random() * count);
    const columnId = columns[Math.floor(Math.random() * columns.length)]!.id;
    cards = cards.map((card, index) => (index === moved ? { ...card, columnId, updatedAt: Date.now() } : card));
    push('state:patch', structuredClone({ boardCards: cards }));
  }, 100);
};
