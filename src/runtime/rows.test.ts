import { expect, test } from 'vitest';
import { ReceivedRows, SentRows } from './rows.ts';

test('lists arrive as they are, and rows that have not changed as the same objects without being sent again', () => {
  const [sent, received] = [new SentRows(), new ReceivedRows()];
  const cross = (value: unknown) => {
    const text = JSON.stringify(sent.pack(value));
    const arrived = received.unpack(JSON.parse(text)) as any;
    expect(arrived).toEqual(value);
    return { text, arrived };
  };
  const cards = ['a', 'b', 'c'].map((id) => ({ id, docs: 'd'.repeat(500) }));
  const first = cross({ ok: true, data: { cards, order: [2, 0, 1], models: { claude: [{ id: 'x' }] }, none: null } });
  cards[1]!.docs = 'changed in place';
  cards.reverse();
  const second = cross({ cards, order: [0] });
  expect(second.text).not.toContain('ddd');
  expect(second.arrived.cards[0]).toBe(first.arrived.data.cards[2]);
  cross({ cards: [] });
  cross({ cards: [...cards, ...cards] });
});
