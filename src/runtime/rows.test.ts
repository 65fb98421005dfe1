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

test('of a list whose changes are told, only those rows are sent, also after a deletion', () => {
  const [sent, received] = [new SentRows(['cards']), new ReceivedRows()];
  let cards = Array.from('abcdef', (id) => ({ id, title: '' }));
  const sentIds = () => {
    const packed = JSON.parse(JSON.stringify(sent.pack({ cards })));
    expect(received.unpack(packed)).toEqual({ cards });
    return packed.cards.map((row: { id?: string }) => row.id ?? '-').join('');
  };
  expect(sentIds()).toBe('abcdef');
  cards[2]!.title = 'changed in place';
  sent.changed('cards', 'c');
  expect(sentIds()).toBe('-c-');
  cards = [...cards.filter(({ id }) => id !== 'b'), { id: 'g', title: '' }];
  expect(sentIds()).toBe('--g');
  sent.changed('cards');
  expect(sentIds()).toBe('acdefg');
});
